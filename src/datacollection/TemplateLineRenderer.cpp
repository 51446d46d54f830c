#include "TemplateLineRenderer.h"

#include "Camera.h"
#include "Rays.h"
#include "SceneExtensions.h"
#include "SphereCollider.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

constexpr Colour EDITED_LINE_COLOUR{0, 0.67f, 1, 1}, ACTIVE_VERTEX_COLOUR{1, 0.75f, 0.1f, 1};
constexpr float LINE_WIDTH = 0.04f, MARKER_SIZE = 0.12f;  // metres
constexpr Vector3 GHOST_OFFSET{0, 0.01f, 0};
constexpr const char* MARKER_LAYER = "LineMarkers";

LineRenderer* AddLine(SceneObject& root, const char* name, Colour colour) {
  auto& line = SceneObject::Create(name, &root)->Add<LineRenderer>();
  line.StartWidth = line.EndWidth = LINE_WIDTH;
  const auto material = std::make_shared<Material>("VertexColour");
  material->SetMainColour(colour);
  line.SetSharedMaterial(material);
  return &line;
}

void AddMarker(SceneObject& container, const Vector3& position, bool isActive) {
  const auto marker = SceneObject::Create("Vertex", &container);
  marker->SetLayer(LayerByName(MARKER_LAYER));
  marker->SetLocalPosition(position);
  marker->SetLocalScale(Vector3(MARKER_SIZE));
  auto& renderer = marker->Add<MeshRenderer>();
  renderer.SetSharedMesh(SphereMesh());
  const auto material = std::make_shared<Material>("VertexColour");
  material->SetMainColour(isActive ? ACTIVE_VERTEX_COLOUR : EDITED_LINE_COLOUR);
  renderer.SetSharedMaterial(material);
  marker->Add<SphereCollider>().Radius = 1;  // larger than the marker, so that it is easy to tap
}

}  // namespace

void TemplateLineRenderer::Init(Ref<TemplatePointer> pointer, PointerGesture& touches, bool isExistingObject) {
  _pointer = std::move(pointer);
  _isExistingObject = isExistingObject;
  touches.Pressed.AddListener(this, &TemplateLineRenderer::OnPressed);
}

void TemplateLineRenderer::Show(std::vector<Vector3> points, int activePointId) {
  _points = std::move(points);
  _activePointId = activePointId;
  DestroyChildren(*PointsContainer, true);
  for (std::size_t i = 0; i < _points.size(); ++i)
    AddMarker(*PointsContainer, _points[i], static_cast<int>(i) == activePointId);
}

int TemplateLineRenderer::InsertionIndex() const {
  const Vector3 pointerPosition = SkipY(Object().ToLocal(_pointer->Position()));
  const std::size_t pointCount = _points.size();
  const auto distanceTo = [&](std::size_t id) { return glm::distance(SkipY(_points[id]), pointerPosition); };
  const auto addedLength = [&](std::size_t id) {
    if (id == 0 || id == pointCount) return pointCount == 0 ? 0 : distanceTo(id == 0 ? 0 : pointCount - 1);
    return distanceTo(id - 1) + distanceTo(id) - glm::distance(SkipY(_points[id - 1]), SkipY(_points[id]));
  };
  std::size_t bestId = pointCount;
  const auto useIfShorter = [&](std::size_t id) {
    if (addedLength(id) < addedLength(bestId)) bestId = id;
  };
  if (!_isExistingObject) useIfShorter(static_cast<std::size_t>(_activePointId + 1));
  for (std::size_t id = 0; _isExistingObject && id < pointCount; ++id) useIfShorter(id);
  return static_cast<int>(bestId);
}

// The points are relative to this object, which moves when the scene's position is corrected. So the drawn lines are
// updated in each frame.
void TemplateLineRenderer::OnEveryFrame() {
  std::vector<Vector3> mainPoints, ghostPoints;
  for (const Vector3& point : _points) mainPoints.push_back(Object().ToWorld(point));
  if (!mainPoints.empty() && _pointer) {
    const auto next = static_cast<std::size_t>(InsertionIndex());
    if (next > 0) ghostPoints.push_back(mainPoints[next - 1] + GHOST_OFFSET);
    ghostPoints.push_back(_pointer->Position() + GHOST_OFFSET);
    if (next < mainPoints.size()) ghostPoints.push_back(mainPoints[next] + GHOST_OFFSET);
  }
  MainLine->Points = std::move(mainPoints);
  GhostLine->Points = std::move(ghostPoints);
}

void TemplateLineRenderer::OnPressed(const PointerEvent& pointerEvent) {
  constexpr float MAX_DISTANCE = 1000;  // metres
  RayHit hit;
  if (CastRay(Camera::Main()->ScreenRay(pointerEvent.Position), MAX_DISTANCE, LayerMask(MARKER_LAYER), hit))
    PointSelectedEvent.Invoke(hit.Target->Object().SiblingIndex());
}

void BuildTemplateLine(SceneObject& root) {
  auto& renderer = root.Add<TemplateLineRenderer>();
  renderer.MainLine = AddLine(root, "Line", EDITED_LINE_COLOUR);
  renderer.GhostLine = AddLine(root, "GhostLine", EDITED_LINE_COLOUR.WithAlpha(0.4f));
  renderer.PointsContainer = SceneObject::Create("Points", &root);
}

}  // namespace plom
