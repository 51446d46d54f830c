// Lines that consist of rectangles, and filled polygons, in the map's local coordinates.
#pragma once

#include "CanvasMesh.h"

namespace plom {

struct CanvasLine {
  // Creates an object "CanvasLine" below the parent. For each pair of consecutive vertices, it has a child "Line
  // Segment": an invisible rectangle between them. The caller adds a graphic to make the rectangle visible.
  static SceneObject& CreateLine(SceneObject& parent, const std::vector<MapLine>& segments, float lineWidth);
  static void AddSegments(const MapLine& lineVertices, SceneObject& lineObject, float lineWidth);
  // Returns the direction from one point to the other in degrees, counterclockwise from the up direction. The result is
  // at least 0 and less than 360.
  static float CalculateAngle(const Vector3& from, const Vector3& to);
};

class CanvasPolygon : public MeshGraphic {
 public:
  // Creates "CanvasPolygon" as a child of the parent. The last vertex must not repeat the first.
  static SceneObject& CreatePolygon(SceneObject& parent, const std::vector<Vector2>& polygonVertices, Colour color);
};

}  // namespace plom
