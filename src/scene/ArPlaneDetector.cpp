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

// One repeat: a round dot on a thin haze, so that the floor below stays in sight.
TexturePtr MakeDots() {
  constexpr int SIDE = 32;
  constexpr float RADIUS = 2.5f, HAZE = 0.06f;  // pixels; opacity
  Image image(SIDE, SIDE);
  for (int y = 0; y < SIDE; ++y)
    for (int x = 0; x < SIDE; ++x) {
      const float fromMiddle = glm::length(Vector2(x - SIDE / 2, y - SIDE / 2));
      image.Set(x, y, WHITE.WithAlpha(std::clamp(RADIUS - fromMiddle, HAZE, 1.0f)));
    }
  return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
}

// A fan about the plane's centre.
MeshData MakePlane(const std::vector<glm::vec2>& boundary) {
  MeshData mesh;
  const auto add = [&](const glm::vec2& place) {
    mesh.Positions.emplace_back(place.x, 0, place.y);
    mesh.Uv0.emplace_back(place / METRES_BETWEEN_DOTS, 0, 0);
  };
  add(glm::vec2(0));
  for (const glm::vec2& corner : boundary) add(corner);
  const auto corners = static_cast<std::uint32_t>(boundary.size());
  for (std::uint32_t i = 0; i < corners; ++i)
    mesh.Indices().insert(mesh.Indices().end(), {0, i + 1, (i + 1) % corners + 1});
  return mesh;
}

}  // namespace

ArPlaneDetector::ArPlaneDetector(std::shared_ptr<IArSession> session)
    : _session(std::move(session)), _log(LogManager::GetLogger<ArPlaneDetector>()) {
  if (!_session) throw std::invalid_argument("[ARPlaneDetector]: ARPlaneManager can`t be null");
}

void ArPlaneDetector::OnCreated() {
  _log->LogInfo("Start");
  _material = std::make_shared<Material>("VertexColour");
  _material->SetMainColour(PLANE_COLOUR);
  _material->SetMainTexture(MakeDots());
  _planes = SceneObject::Create("ArPlanes", &Object());
  HidePlanes();
  _session->SetPlaneDetection(true);
  _session->PlanesChanged.AddListener(this, &ArPlaneDetector::Redraw);
}

void ArPlaneDetector::HidePlanes() { _planes->SetActive(false); }

void ArPlaneDetector::VizualizePlanes() {
  _planes->SetActive(true);
  Redraw();
}

void ArPlaneDetector::ShowVertical(bool isShown) {
  _showsVertical = isShown;
  for (const auto& [id, plane] : _drawn)
    if (plane.IsVertical) plane.Object->SetActive(isShown);
}

// The session does not say what has changed.
void ArPlaneDetector::Redraw() {
  if (!IsPlanesVisible()) return;
  const std::vector<ArPlane> planes = _session->Planes();
  std::erase_if(_drawn, [&](const auto& drawn) {
    const bool isGone = std::ranges::find(planes, drawn.first, &ArPlane::Id) == planes.end();
    if (isGone) Destroy(drawn.second.Object);
    return isGone;
  });
  for (const ArPlane& plane : planes) Draw(plane);
}

void ArPlaneDetector::Draw(const ArPlane& plane) {
  DrawnPlane& drawn = _drawn[plane.Id];
  if (!drawn.Object) {
    drawn.Object = SceneObject::Create("ArPlane", &*_planes);
    drawn.Object->Add<MeshRenderer>().SetSharedMaterial(_material);
  }
  drawn.IsVertical = plane.Alignment == ArPlaneAlignment::Vertical;
  drawn.Object->SetActive(_showsVertical || !drawn.IsVertical);
  drawn.Object->SetLocalPosition(plane.Centre.Position);
  drawn.Object->SetLocalRotation(plane.Centre.Rotation);
  drawn.Object->Get<MeshRenderer>()->SetSharedMesh(std::make_shared<Mesh>(MakePlane(plane.Boundary)));
}

float ArPlaneDetector::GetSpatialHeightInPoint(const Vector3& point) const {
  const auto below = Object().Get<ISpatialIntersectionDetector>()->GetIntersection(point, -UP);
  if (!below) return 0;
  const float height = glm::distance(point, *below);
  if (_loggedHeight.ShouldLog(height)) _log->LogInfoFormat("Autodetected height: {0}", height);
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
