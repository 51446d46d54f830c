#include "CanvasMesh.h"

#include "LineBuildUtils.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

constexpr float UPDATE_SECONDS = 0.1f;

Rectangle BoundsOf(const std::vector<MapLine>& lines) {
  Rectangle area{Vector2(std::numeric_limits<float>::max()), Vector2(std::numeric_limits<float>::lowest())};
  for (const MapLine& line : lines)
    for (const Vector2& point : line) area = {glm::min(area.Minimum, point), glm::max(area.Maximum, point)};
  return area;
}

template <class Band>
void AddLines(SceneObject& parent, const std::vector<MapLine>& lines, const MaterialPtr& material,
              SceneObject& scalingTransform) {
  const Rectangle area = BoundsOf(lines);
  SceneObject& object = *SceneObject::Create("Line Mesh Segment", &parent);
  RectOf(object).SetSizeDelta(area.Size());
  object.SetLocalPosition(Vector3(area.Centre(), 0));
  std::vector<std::vector<Vector3>> points;
  for (const MapLine& line : lines)
    for (points.emplace_back(); const Vector2& point : line) points.back().emplace_back(point - area.Centre(), 0);
  object.Add<ScaleController>().Initialize(UPDATE_SECONDS, scalingTransform, ScaleController::X, false,
                                           CanvasMesh::LINE_SCALE_MULTIPLIER);
  object.Add<Band>().Init(std::move(points), material);
}

}  // namespace

void BaseLineGraphic::Init(std::vector<std::vector<Vector3>> lines, MaterialPtr material) {
  _lines = std::move(lines);
  if (material) {
    _picture = material->MainTexture();
    SetTint(material->MainColour());
  }
  auto& scale = *Object().Get<ScaleController>();
  scale.OnScaleChanged.AddListener(this, &BaseLineGraphic::Build);
  Build(scale.Scale());
}

float BaseLineGraphic::LineScale() const { return Object().Get<ScaleController>()->Scale().x; }

void BaseLineGraphic::Build(const Vector3& scale) {
  std::vector<CanvasVertex> vertices;
  std::vector<std::uint32_t> indices;
  for (const auto& line : _lines) {
    const auto corners = LineBuildUtils::CreateLineVertices(line, FORWARD, HalfBandWidth() * scale.x);
    const auto triangles = LineBuildUtils::CreateLineTriangles(line.size(), static_cast<std::uint32_t>(indices.size()));
    float length = 0;
    const auto places = LineBuildUtils::CreateLineUvs(corners.size(), line, length);
    const float pictures = _picture ? length / (2 * static_cast<float>(_picture->Height())) / scale.x : 1;
    for (std::size_t i = 0; i < corners.size(); ++i)
      vertices.push_back({corners[i], {places[i].x, places[i].y * pictures}, WHITE});
    indices.insert(indices.end(), triangles.begin(), triangles.end());
  }
  SetTriangles(std::move(vertices), std::move(indices), _picture);
}

float BaseLineGraphic::DistanceTo(const Vector2& localPoint) const {
  const Vector3 point(localPoint, 0);
  float minimum = std::numeric_limits<float>::max();
  for (const auto& line : _lines)
    for (std::size_t i = 1; i < line.size(); ++i)
      minimum = std::min(minimum, glm::distance(NearestPointOnFiniteLine(point, line[i - 1], line[i]), point));
  return minimum;
}

bool LineGraphic::Hits(const Vector2& localPoint) const {
  return Picture() ? DistanceTo(localPoint) <= HalfBandWidth() * 0.5f : Graphic::Hits(localPoint);
}

bool MultiPointsLineGraphic::Hits(const Vector2& localPoint) const {
  const float drawn = HalfBandWidth() * 0.5f * RAYCAST_APPROXIMATION;
  const float reach = std::max(drawn, TOUCH_TOLERANCE * CanvasMesh::LINE_SCALE_MULTIPLIER) * LineScale();
  const Rectangle area = RectOf(Object()).LocalRectangle();
  return Rectangle{area.Minimum - reach, area.Maximum + reach}.Contains(localPoint) && DistanceTo(localPoint) <= reach;
}

SceneObject& CanvasMesh::CreateLineMesh(SceneObject& parent, const std::vector<MapLine>& segments,
                                        const MaterialPtr& material, SceneObject& scalingTransform) {
  SceneObject& line = *SceneObject::Create("CanvasLineMesh", &parent);
  for (const MapLine& segment : segments) AddSegment(segment, line, material, scalingTransform);
  return line;
}

void CanvasMesh::AddSegment(const MapLine& linePoints, SceneObject& line, const MaterialPtr& material,
                            SceneObject& scalingTransform) {
  AddLines<LineGraphic>(line, {linePoints}, material, scalingTransform);
}

SceneObject& CanvasMesh::CreateAllInOneLineMesh(SceneObject& parent, const std::vector<MapLine>& segments,
                                                const MaterialPtr& material, SceneObject& scalingTransform) {
  SceneObject& line = *SceneObject::Create("CanvasLineMesh", &parent);
  AddLines<MultiPointsLineGraphic>(line, segments, material, scalingTransform);
  return line;
}

}  // namespace plom
