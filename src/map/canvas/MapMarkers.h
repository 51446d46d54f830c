// A map's own small signs.
#pragma once

#include "CanvasShapes.h"

namespace plom {

inline constexpr Colour MARK_BLUE{0.1f, 0.45f, 0.9f, 1}, MARK_GREEN{0.16f, 0.65f, 0.3f, 1};  // the user, the receiver
// The user's own place.
SceneObject& AddUserDot(SceneObject& parent, std::string name);

// Pictures of strokes, in canvas units about the object's middle.
MeshGraphic& AddStrokes(SceneObject& parent, std::string name, const std::vector<MapLine>& strokes, float width,
                        Colour colour);
MapLine Arc(const Vector2& middle, float radius, float fromDegrees = 0, float toDegrees = 360);

}  // namespace plom
