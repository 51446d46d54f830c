// Small markers that belong to the map itself, such as the user's position.
#pragma once

#include "CanvasShapes.h"

namespace plom {

// Colours of the user's position and of the receiver's fix.
inline constexpr Colour USER_MARKER_COLOUR{0.1f, 0.45f, 0.9f, 1}, FIX_MARKER_COLOUR{0.16f, 0.65f, 0.3f, 1};
// Adds the dot that marks the user's position.
SceneObject& AddUserDot(SceneObject& parent, std::string name);

// Draws an icon that consists of lines. Points are in canvas units, relative to the object's centre.
MeshGraphic& AddStrokes(SceneObject& parent, std::string name, const std::vector<MapLine>& strokes, float width,
                        Colour colour);
// Returns points on an arc. Angles are counterclockwise from the right.
MapLine PointsOnArc(const Vector2& centre, float radius, float fromDegrees = 0, float toDegrees = 360);

}  // namespace plom
