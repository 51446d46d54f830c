#include "CanvasMesh.h"

#include "LineBuildUtils.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

constexpr float SCALE_UPDATE_SECONDS = 0.1f;

Rectangle BoundsOf(const std::vector<MapLine>& lines) {
  Rectangle bounds{Vector2(std::numeric_limits<float>::max()), Vector2(std::numeric_limits<float>::lowest())};
  for (const MapLine& line : lines)
    for (const Vector2& point : line) bounds = {glm::min(bounds.Minimum, point), glm::max(bounds.Maximum, point)};
  return bounds;
}

template <class GraphicType>
void AddLines(SceneObject& parent, const std::vector<MapLine>& lines, const MaterialPtr& material,
              SceneObject& scalingTransform) {
  const Rectangle bounds = BoundsOf(lines);
  SceneObject& graphicObject = *SceneObject::Create("Line Mesh Segment", &parent);
  RectOf(graphicObject).SetSizeDelta(bounds.Size());
  graphicObject.SetLocalPosition(Vector3(bounds.Centre(), 0));
  std::vector<std::vector<Vector3>> localLines;
  for (const MapLine& line : lines)
    for (localLines.emplace_back(); const Vector2& point : line)
      localLines.back().emplace_back(point - bounds.Centre(), 0);
  graphicObject.Add<ScaleController>().Initialize(SCALE_UPDATE_SECONDS, scalingTransform, ScaleController::X, false,
                                                  CanvasMesh::LINE_SCALE_MULTIPLIER);
  graphicObject.Add<GraphicType>().Init(std::move(localLines), material);
}

}  // namespace

void BaseLineGraphic::Init(std::vector<std::vector<Vector3>> lines, MaterialPtr material) {
  _lines = std::move(lines);
  if (material) {
    _lineTexture = material->MainTexture();
    SetTint(material->MainColour());
  }
  auto& scaleController = *Object().Get<ScaleController>();
  scaleController.OnScaleChanged.AddListener(this, &BaseLineGraphic::Build);
  Build(scaleController.Scale());
}

float BaseLineGraphic::LineScale() const { return Object().Get<ScaleController>()->Scale().x; }

void BaseLineGraphic::Build(const Vector3& scale) {
  std::vector<CanvasVertex> vertices;
  std::vector<std::uint32_t> indices;
  for (const auto& line : _lines) {
    const auto corners = LineBuildUtils::CreateLineVertices(line, FORWARD, HalfBandWidth() * scale.x);
    const auto triangles = LineBuildUtils::CreateLineTriangles(line.size(), static_cast<std::uint32_t>(indices.size()));
    float lineLength = 0;
    const auto textureCoordinates = LineBuildUtils::CreateLineUvs(corners.size(), line, lineLength);
    const float textureRepeats =
        _lineTexture ? lineLength / (2 * static_cast<float>(_lineTexture->Height())) / scale.x : 1;
    for (std::size_t i = 0; i < corners.size(); ++i)
      vertices.push_back({corners[i], {textureCoordinates[i].x, textureCoordinates[i].y * textureRepeats}, WHITE});
    indices.insert(indices.end(), triangles.begin(), triangles.end());
  }
  SetTriangles(std::move(vertices), std::move(indices), _lineTexture);
}

float BaseLineGraphic::DistanceFromLines(const Vector2& localPoint) const {
  const Vector3 point(localPoint, 0);
  float leastDistance = std::numeric_limits<float>::max();
  for (const auto& line : _lines)
    for (std::size_t i = 1; i < line.size(); ++i)
      leastDistance =
          std::min(leastDistance, glm::distance(NearestPointOnFiniteLine(point, line[i - 1], line[i]), point));
  return leastDistance;
}

bool LineGraphic::IsHitAt(const Vector2& localPoint) const {
  return LineTexture() ? DistanceFromLines(localPoint) <= HalfBandWidth() * 0.5f : Graphic::IsHitAt(localPoint);
}

bool MultiPointsLineGraphic::IsHitAt(const Vector2& localPoint) const {
  const float drawnHalfWidth = HalfBandWidth() * 0.5f * RAYCAST_APPROXIMATION;
  const float maxTouchDistance =
      std::max(drawnHalfWidth, TOUCH_TOLERANCE * CanvasMesh::LINE_SCALE_MULTIPLIER) * LineScale();
  const Rectangle bounds = RectOf(Object()).LocalRectangle();
  return Rectangle{bounds.Minimum - maxTouchDistance, bounds.Maximum + maxTouchDistance}.Contains(localPoint) &&
         DistanceFromLines(localPoint) <= maxTouchDistance;
}

SceneObject& CanvasMesh::CreateLineMesh(SceneObject& parent, const std::vector<MapLine>& segments,
                                        const MaterialPtr& material, SceneObject& scalingTransform) {
  SceneObject& lineObject = *SceneObject::Create("CanvasLineMesh", &parent);
  for (const MapLine& segment : segments) AddSegment(segment, lineObject, material, scalingTransform);
  return lineObject;
}

void CanvasMesh::AddSegment(const MapLine& linePoints, SceneObject& lineObject, const MaterialPtr& material,
                            SceneObject& scalingTransform) {
  AddLines<LineGraphic>(lineObject, {linePoints}, material, scalingTransform);
}

SceneObject& CanvasMesh::CreateAllInOneLineMesh(SceneObject& parent, const std::vector<MapLine>& segments,
                                                const MaterialPtr& material, SceneObject& scalingTransform) {
  SceneObject& lineObject = *SceneObject::Create("CanvasLineMesh", &parent);
  AddLines<MultiPointsLineGraphic>(lineObject, segments, material, scalingTransform);
  return lineObject;
}

}  // namespace plom
