// What every map draws of the organisation's placemarks, and its own small signs.
#pragma once

#include "CanvasShapes.h"
#include "MapPositionController.h"
#include "PlacemarkData.h"
#include "TileId.h"

namespace plom {

inline constexpr float POINT_SCALE_MULTIPLIER = 1.75f;

// A point's marker, as large on the screen however far the map is zoomed: its symbol, else a disc of that colour.
SceneObject& AddPointMarker(SceneObject& parent, const TexturePtr& symbol, Colour colour, const Vector2& place,
                            SceneObject& scalingTransform);
// The parts of a line that lie in the tile. From any thread.
std::vector<MapLine> LinesInTile(const PlacemarkBaseDataViewModel& line, const TileId& tile,
                                 const IMapPositionController& map);
// The same picture, to be repeated along a band.
TexturePtr Repeated(const TexturePtr& picture);

inline constexpr Colour MARK_BLUE{0.1f, 0.45f, 0.9f, 1}, MARK_GREEN{0.16f, 0.65f, 0.3f, 1};  // the user, the receiver
// The user's own place.
SceneObject& AddUserDot(SceneObject& parent, std::string name);

// Pictures of strokes, in canvas units about the object's middle.
MeshGraphic& AddStrokes(SceneObject& parent, std::string name, const std::vector<MapLine>& strokes, float width,
                        Colour colour);
MapLine Arc(const Vector2& middle, float radius, float fromDegrees = 0, float toDegrees = 360);

}  // namespace plom
