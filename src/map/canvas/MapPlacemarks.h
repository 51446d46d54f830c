// What every map asks the organisation for, tile by tile, and how it draws a placemark.
#pragma once

#include "CanvasShapes.h"
#include "MapPositionController.h"
#include "PlacemarkSearch.h"
#include "SymbolsCache.h"
#include "TileId.h"

namespace plom {

// For what lies in the tile, with its symbols.
PlacemarkSearchInBboxRequest SearchInTile(const TileId& tile, std::vector<ObjectType> types, std::vector<Guid> layers);

// The placemarks' own pictures.
class MapSymbols {
 public:
  void Add(const PlacemarksSearchResult& found) { _pictures.AddSymbols(found.Symbols); }
  // None for a placemark without one.
  TexturePtr Find(const PlacemarkBaseDataViewModel& placemark) const;
  TexturePtr FindLineTexture(const PlacemarkBaseDataViewModel& line);  // the same, to be repeated along it

 private:
  SymbolsCache _pictures;
  std::unordered_map<std::string, TexturePtr> _bands;
};

// A point's marker, as large on the screen however far the map is zoomed: its symbol, else a disc of that colour.
SceneObject& AddPointMarker(SceneObject& parent, const TexturePtr& symbol, Colour colour, const Vector2& place,
                            SceneObject& scalingTransform);
// The parts of a line that lie in the tile. From any thread.
std::vector<MapLine> LinesInTile(const PlacemarkBaseDataViewModel& line, const TileId& tile,
                                 const IMapPositionController& map);

}  // namespace plom
