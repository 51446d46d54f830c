// Shared by all maps: the search for the placemarks of a tile, and the graphics that draw them.
#pragma once

#include "CanvasShapes.h"
#include "MapPositionController.h"
#include "PlacemarkSearch.h"
#include "SymbolsCache.h"
#include "TileId.h"

namespace plom {

// Returns a request for the placemarks in the tile and their symbols.
PlacemarkSearchInBboxRequest CreateTileSearchRequest(const TileId& tile, std::vector<ObjectType> types,
                                                     std::vector<Guid> layers);

// Contains the symbols of the placemarks, and returns them as textures.
class MapSymbols {
 public:
  void Add(const PlacemarksSearchResult& found) { _symbols.AddSymbols(found.Symbols); }
  // Returns the placemark's symbol, or null if it has none.
  TexturePtr Find(const PlacemarkBaseDataViewModel& placemark) const;
  TexturePtr FindLineTexture(const PlacemarkBaseDataViewModel& line);  // the line's symbol as a repeating texture

 private:
  SymbolsCache _symbols;
  std::unordered_map<std::string, TexturePtr> _lineTextures;
};

// Adds a marker for a point. The marker's size on the screen stays the same when the map is zoomed. If symbol is null,
// the marker is a disc of this colour.
SceneObject& AddPointMarker(SceneObject& parent, const TexturePtr& symbol, Colour colour, const Vector2& position,
                            SceneObject& scalingTransform);
// Returns the parts of a line that are inside the tile. Can be called on any thread.
std::vector<MapLine> ClipLineToTile(const PlacemarkBaseDataViewModel& line, const TileId& tile,
                                    const IMapPositionController& map);

}  // namespace plom
