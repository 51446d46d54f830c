/*
 * Builds scene objects for lines and polygons from plain lists of points. A line becomes an object
 * with one rotated rectangle for each pair of neighbouring points. A polygon is split into rings
 * where its outline crosses itself, and the rings are triangulated into a single mesh.
 */
#include "CanvasShapes.h"

#include "EarClipper.h"
#include "OutlineCrossings.h"

namespace plom {

SceneObject& CanvasLine::CreateLine(SceneObject& parent, const std::vector<MapLine>& segments, float lineWidth) {
  SceneObject& lineObject = *SceneObject::Create("CanvasLine", &parent);
  for (const MapLine& segment : segments) AddSegments(segment, lineObject, lineWidth);
  return lineObject;
}

void CanvasLine::AddSegments(const MapLine& lineVertices, SceneObject& lineObject, float lineWidth) {
  for (std::size_t i = 1; i < lineVertices.size(); ++i) {
    const Vector3 from(lineVertices[i - 1], 0), to(lineVertices[i], 0);
    SceneObject& segment = *SceneObject::Create("Line Segment", &lineObject);
    // The pivot is the middle of the lower edge, so the rectangle turns about "from" and its upper
    // edge ends at "to". A line of fewer than two points gets no rectangle.
    RectOf(segment).SetPivot({0.5f, 0}).SetSizeDelta({lineWidth, glm::distance(from, to)});
    segment.SetLocalEuler({0, 0, CalculateAngle(from, to)});
    segment.SetLocalPosition(from);
  }
}

float CanvasLine::CalculateAngle(const Vector3& from, const Vector3& to) {
  // The x difference is reversed because positive angles turn to the left: from (0, 0) to (1, 0),
  // atan2(-1, 0) gives -90, which is returned as 270.
  const float degrees = glm::degrees(std::atan2(from.x - to.x, to.y - from.y));
  return degrees < 0 ? degrees + 360 : degrees;
}

SceneObject& CanvasPolygon::CreatePolygon(SceneObject& parent, const std::vector<Vector2>& polygonVertices,
                                          Colour color) {
  SceneObject& polygonObject = *SceneObject::Create("CanvasPolygon", &parent);
  RectOf(polygonObject).SetSizeDelta(Vector2(0));
  auto& polygonGraphic = polygonObject.Add<CanvasPolygon>();
  polygonGraphic.IsHittable = false;
  polygonGraphic.SetTint(color);
  std::vector<Vector3> outline;
  for (const Vector2& vertex : polygonVertices) outline.emplace_back(vertex.x, 0, vertex.y);
  std::vector<CanvasVertex> corners;
  std::vector<std::uint32_t> triangles;
  for (const std::vector<Vector3>& outlinePart : CutRingAtCrossings(outline)) {
    // Triangulate() numbers the corners of each ring from 0, so its indices are shifted by the
    // corners already stored: after a ring of 4, index 2 becomes 6.
    const auto firstVertex = static_cast<std::uint32_t>(corners.size());
    std::vector<Vector2> ring;
    for (const Vector3& corner : outlinePart) ring.emplace_back(corner.x, corner.z);
    for (const Vector2& corner : ring) corners.push_back({Vector3(corner, 0), {}, WHITE});
    for (const std::uint32_t index : Triangulate(ring)) triangles.push_back(firstVertex + index);
  }
  polygonGraphic.SetTriangles(std::move(corners), std::move(triangles));
  return polygonObject;
}

}  // namespace plom
