// Lines of rectangles and filled areas on the map, in its local coordinates.
#pragma once

#include "CanvasMesh.h"

namespace plom {

struct CanvasLine {
  // "CanvasLine" below the parent, with a "Line Segment" for each stretch: a rectangle that stands on its start and
  // reaches its end. What is seen of it, the caller adds.
  static SceneObject& CreateLine(SceneObject& parent, const std::vector<MapLine>& segments, float lineWidth);
  static void AddSegments(const MapLine& lineVertices, SceneObject& line, float lineWidth);
  // Degrees about z that turn up to that way, in [0, 360).
  static float CalculateAngle(const Vector3& from, const Vector3& to);
};

class CanvasPolygon : public MeshGraphic {
 public:
  // "CanvasPolygon" below the parent. The ring is not closed by a repeated point.
  static SceneObject& CreatePolygon(SceneObject& parent, const std::vector<Vector2>& polygonVertices, Colour color);
};

}  // namespace plom
