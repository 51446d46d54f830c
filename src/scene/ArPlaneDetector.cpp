#include "ArPlaneDetector.h"

#include "LogManager.h"
#include "Renderer.h"
#include "SceneExtensions.h"
#include "SpatialIntersectionDetector.h"

namespace plom {
namespace {

constexpr float VISIBLE_PLANES_OPACITY = 0.9f;
constexpr float METRES_BETWEEN_DOTS = 0.1f;
constexpr Colour PLANE_COLOUR{1, 1, 1, VISIBLE_PLANES_OPACITY};

// Returns the texture of a single dot, which is repeated on the planes. Its background is nearly transparent, so that
// the floor stays visible.
TexturePtr CreateDotTexture() {
  constexpr int SIDE = 32;  // pixels; RADIUS is in pixels, too
  constexpr float RADIUS = 2.5f, BACKGROUND_OPACITY = 0.06f;
  Image image(SIDE, SIDE);
  for (int y = 0; y < SIDE; ++y)
    for (int x = 0; x < SIDE; ++x) {
      const float distanceFromCentre = glm::length(Vector2(x - SIDE / 2, y - SIDE / 2));
      image.Set(x, y, WHITE.WithAlpha(std::clamp(RADIUS - distanceFromCentre, BACKGROUND_OPACITY, 1.0f)));
    }
  return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
}

// Returns a triangle fan round the plane's centre.
MeshData CreatePlaneMesh(const std::vector<glm::vec2>& boundary) {
  MeshData mesh;
  const auto addVertex = [&](const glm::vec2& vertex) {
    mesh.Positions.emplace_back(vertex.x, 0, vertex.y);
    mesh.Uv0.emplace_back(vertex / METRES_BETWEEN_DOTS, 0, 0);
  };
  addVertex(glm::vec2(0));
  for (const glm::vec2& vertex : boundary) addVertex(vertex);
  const auto count = static_cast<std::uint32_t>(boundary.size());
  for (std::uint32_t i = 0; i < count; ++i)
    mesh.Indices().insert(mesh.Indices().end(), {0, i + 1, (i + 1) % count + 1});
  return mesh;
}

}  // namespace

ArPlaneDetector::ArPlaneDetector(std::shared_ptr<IArSession> session)
    : _session(std::move(session)), _log(LogManager::GetLogger<ArPlaneDetector>()) {
  if (!_session) throw std::invalid_argument("[ARPlaneDetector]: ARPlaneManager can`t be null");
}

void ArPlaneDetector::OnCreated() {
  _log->LogInfo("Start");
  _planeMaterial = std::make_shared<Material>("VertexColour");
  _planeMaterial->SetMainColour(PLANE_COLOUR);
  _planeMaterial->SetMainTexture(CreateDotTexture());
  _planesRoot = SceneObject::Create("ArPlanes", &Object());
  HidePlanes();
  _session->SetPlaneDetection(true);
  _session->PlanesChanged.AddListener(this, &ArPlaneDetector::RedrawPlanes);
}

void ArPlaneDetector::HidePlanes() { _planesRoot->SetActive(false); }

void ArPlaneDetector::VizualizePlanes() {
  _planesRoot->SetActive(true);
  RedrawPlanes();
}

void ArPlaneDetector::SetVerticalPlanesVisible(bool isVisible) {
  _areVerticalPlanesVisible = isVisible;
  for (const auto& [id, plane] : _drawnPlanes)
    if (plane.IsVertical) plane.Object->SetActive(isVisible);
}

// Draws all planes again if they are visible, because tracking does not report which ones have changed.
void ArPlaneDetector::RedrawPlanes() {
  if (!IsPlanesVisible()) return;
  const std::vector<ArPlane> planes = _session->Planes();
  std::erase_if(_drawnPlanes, [&](const auto& drawn) {
    const bool isGone = std::ranges::find(planes, drawn.first, &ArPlane::Id) == planes.end();
    if (isGone) Destroy(drawn.second.Object);
    return isGone;
  });
  for (const ArPlane& plane : planes) DrawPlane(plane);
}

void ArPlaneDetector::DrawPlane(const ArPlane& plane) {
  DrawnPlane& drawnPlane = _drawnPlanes[plane.Id];
  if (!drawnPlane.Object) {
    drawnPlane.Object = SceneObject::Create("ArPlane", &*_planesRoot);
    drawnPlane.Object->Add<MeshRenderer>().SetSharedMaterial(_planeMaterial);
  }
  drawnPlane.IsVertical = plane.Alignment == ArPlaneAlignment::Vertical;
  drawnPlane.Object->SetActive(_areVerticalPlanesVisible || !drawnPlane.IsVertical);
  drawnPlane.Object->SetLocalPosition(plane.Centre.Position);
  drawnPlane.Object->SetLocalRotation(plane.Centre.Rotation);
  drawnPlane.Object->Get<MeshRenderer>()->SetSharedMesh(std::make_shared<Mesh>(CreatePlaneMesh(plane.Boundary)));
}

float ArPlaneDetector::GetSpatialHeightInPoint(const Vector3& point) const {
  const auto below = Object().Get<ISpatialIntersectionDetector>()->GetIntersection(point, -UP);
  if (!below) return 0;
  const float height = glm::distance(point, *below);
  if (_heightLogFilter.ShouldLog(height)) _log->LogInfoFormat("Autodetected height: {0}", height);
  return height;
}

std::optional<ArPlane> ArPlaneDetector::GetClosestToUserTrackedPlane() const {
  const std::vector<ArPlane> planes = _session->Planes();
  const Vector3 user = MainCamera().Position();
  const auto nearest = std::ranges::min_element(
      planes, {}, [&](const ArPlane& plane) { return glm::distance(user, Object().ToWorld(plane.Centre.Position)); });
  return nearest == planes.end() ? std::nullopt : std::optional(*nearest);
}

void BuildArPlanes(SceneObject& sessionOrigin, std::shared_ptr<IArSession> session) {
  sessionOrigin.Add<SpatialIntersectionDetector>(session);
  sessionOrigin.Add<ArPlaneDetector>(std::move(session));
}

}  // namespace plom
