// Draws the images and models of the demo site: map tiles, terrain, street views, symbols and a house.
#pragma once

#include "DemoSite.h"
#include "TileId.h"

namespace plom {

class SitePictures {
 public:
  explicit SitePictures(const DemoSite& site) : _site(site) {}

  // Returns a PNG image. An overlay has only the roads.
  std::string DrawMapTile(int x, int y, int zoom, bool isOverlay, int pixels) const;
  // Returns compressed heights above the ellipsoid, the northernmost row first.
  std::string CreateTerrainTile(const TileId& tile) const;
  // Returns a JPG image as from a camera 2.5 m above the street.
  std::string DrawStreetView(SitePoint position, double headingDegrees, double pitchDegrees, int size) const;

 private:
  Colour SurfaceColourAt(SitePoint point) const;
  Colour TraceRay(const glm::dvec3& eye, const glm::dvec3& ray) const;

  const DemoSite& _site;
};

// Returns a PNG image of a disc with a white edge.
std::string DrawSymbol(Colour colour, int size);

// Returns a house with one room as a binary glTF model, in metres with y up.
std::string CreateHouseModel(double width, double height, double depth);

}  // namespace plom
