// What the demo's services show of the site: map tiles, terrain, views along the street, symbols and a model.
#pragma once

#include "DemoSite.h"
#include "TileId.h"

namespace plom {

class SitePictures {
 public:
  explicit SitePictures(const DemoSite& site) : _site(site) {}

  // PNG; of an overlay only roads.
  std::string MapTile(int x, int y, int zoom, bool isOverlay, int pixels) const;
  // Heights above the ellipsoid, compressed, the northernmost row first.
  std::string TerrainTile(const TileId& tile) const;
  // JPG of what a camera at a man's height sees.
  std::string StreetView(SitePoint place, double headingDegrees, double pitchDegrees, int size) const;

 private:
  Colour SurfaceAt(SitePoint point) const;
  Colour SeenAlong(const glm::dvec3& eye, const glm::dvec3& ray) const;

  const DemoSite& _site;
};

// PNG of a disc.
std::string SymbolPicture(Colour colour, int size);

// A house of one room as a binary glTF model. Metres, y up.
std::string HouseModel(double width, double height, double depth);

}  // namespace plom
