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
constexpr Vector3 PREVIEW_LINE_OFFSET{0, 0.01f, 0};
constexpr const char* VERTEX_MARKER_LAYER = "LineMarkers";

LineRenderer* AddLineRenderer(SceneObject& root, const char* name, Colour colour) {
  auto& lineRenderer = SceneObject::Create(name, &root)->Add<LineRenderer>();
  lineRenderer.StartWidth = lineRenderer.EndWidth = LINE_WIDTH;
  const auto material = std::make_shared<Material>("VertexColour");
  material->SetMainColour(colour);
  lineRenderer.SetSharedMaterial(material);
  return &lineRenderer;
}

void AddVertexMarker(SceneObject& container, const Vector3& position, bool isActive) {
  const auto vertexMarker = SceneObject::Create("Vertex", &container);
  vertexMarker->SetLayer(LayerByName(VERTEX_MARKER_LAYER));
  vertexMarker->SetLocalPosition(position);
  vertexMarker->SetLocalScale(Vector3(MARKER_SIZE));
  auto& renderer = vertexMarker->Add<MeshRenderer>();
  renderer.SetSharedMesh(SphereMesh());
  const auto material = std::make_shared<Material>("VertexColour");
  material->SetMainColour(isActive ? ACTIVE_VERTEX_COLOUR : EDITED_LINE_COLOUR);
  renderer.SetSharedMaterial(material);
  vertexMarker->Add<SphereCollider>().Radius = 1;  // larger than the marker, so that it is easy to tap
}

}  // namespace

void TemplateLineRenderer::Init(Ref<TemplatePointer> pointer, PointerGesture& touches, bool isExistingObject) {
  _placementPointer = std::move(pointer);
  _isExistingObject = isExistingObject;
  touches.Pressed.AddListener(this, &TemplateLineRenderer::OnPressed);
}

void TemplateLineRenderer::Show(std::vector<Vector3> points, int activePointId) {
  _points = std::move(points);
  _activePointId = activePointId;
  DestroyChildren(*PointsContainer, true);
  for (std::size_t i = 0; i < _points.size(); ++i)
    AddVertexMarker(*PointsContainer, _points[i], static_cast<int>(i) == activePointId);
}

int TemplateLineRenderer::FindInsertionIndex() const {
  const Vector3 pointerPosition = SkipY(Object().ToLocal(_placementPointer->Position()));
  const std::size_t pointCount = _points.size();
  const auto distanceToPointer = [&](std::size_t index) {
    return glm::distance(SkipY(_points[index]), pointerPosition);
  };
  const auto addedLengthAt = [&](std::size_t index) {
    if (index == 0 || index == pointCount)
      return pointCount == 0 ? 0 : distanceToPointer(index == 0 ? 0 : pointCount - 1);
    return distanceToPointer(index - 1) + distanceToPointer(index) -
           glm::distance(SkipY(_points[index - 1]), SkipY(_points[index]));
  };
  std::size_t bestIndex = pointCount;
  const auto useIndexIfShorter = [&](std::size_t index) {
    if (addedLengthAt(index) < addedLengthAt(bestIndex)) bestIndex = index;
  };
  if (!_isExistingObject) useIndexIfShorter(static_cast<std::size_t>(_activePointId + 1));
  for (std::size_t index = 0; _isExistingObject && index < pointCount; ++index) useIndexIfShorter(index);
  return static_cast<int>(bestIndex);
}

// The points are relative to this object, which moves when the scene's position is corrected. So the drawn lines are
// updated in each frame.
void TemplateLineRenderer::OnEveryFrame() {
  std::vector<Vector3> mainPoints, previewPoints;
  for (const Vector3& point : _points) mainPoints.push_back(Object().ToWorld(point));
  if (!mainPoints.empty() && _placementPointer) {
    const auto insertionIndex = static_cast<std::size_t>(FindInsertionIndex());
    if (insertionIndex > 0) previewPoints.push_back(mainPoints[insertionIndex - 1] + PREVIEW_LINE_OFFSET);
    previewPoints.push_back(_placementPointer->Position() + PREVIEW_LINE_OFFSET);
    if (insertionIndex < mainPoints.size()) previewPoints.push_back(mainPoints[insertionIndex] + PREVIEW_LINE_OFFSET);
  }
  MainLine->Points = std::move(mainPoints);
  PreviewLine->Points = std::move(previewPoints);
}

void TemplateLineRenderer::OnPressed(const PointerEvent& pointerEvent) {
  constexpr float MAX_TAP_DISTANCE = 1000;  // metres
  RayHit hit;
  if (CastRay(Camera::Main()->ScreenRay(pointerEvent.Position), MAX_TAP_DISTANCE, LayerMask(VERTEX_MARKER_LAYER), hit))
    PointSelectedEvent.Invoke(hit.HitCollider->Object().SiblingIndex());
}

void BuildTemplateLine(SceneObject& root) {
  auto& templateLine = root.Add<TemplateLineRenderer>();
  templateLine.MainLine = AddLineRenderer(root, "Line", EDITED_LINE_COLOUR);
  templateLine.PreviewLine = AddLineRenderer(root, "GhostLine", EDITED_LINE_COLOUR.WithAlpha(0.4f));
  templateLine.PointsContainer = SceneObject::Create("Points", &root);
}

}  // namespace plom
