/*
 * Planes found by tracking are drawn as dotted surfaces, and heights are measured down to what
 * lies below a point. OnCreated() prepares a shared material and a hidden parent object, then
 * listens for changes. While the parent is inactive, changes are ignored; VizualizePlanes()
 * catches up by drawing everything from the session's current list. Drawn objects are kept by
 * plane id, so a known plane is updated in place and one that has gone is destroyed. Height and
 * nearest-plane queries work whether or not the planes are shown.
 */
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
  constexpr int TEXTURE_PIXELS = 32;
  constexpr float DOT_RADIUS_PIXELS = 2.5f, BACKGROUND_OPACITY = 0.06f;
  Image image(TEXTURE_PIXELS, TEXTURE_PIXELS);
  for (int y = 0; y < TEXTURE_PIXELS; ++y)
    for (int x = 0; x < TEXTURE_PIXELS; ++x) {
      // Pixel (16, 16) counts as the centre, where the opacity is 2.5, limited to 1. At 2 pixels
      // it is 0.5 and at 3 pixels the background's 0.06, which gives the dot a soft edge.
      const float distanceFromCentre = glm::length(Vector2(x - TEXTURE_PIXELS / 2, y - TEXTURE_PIXELS / 2));
      image.SetPixel(x, y,
                     WHITE.WithAlpha(std::clamp(DOT_RADIUS_PIXELS - distanceFromCentre, BACKGROUND_OPACITY, 1.0f)));
    }
  return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
}

// Returns a triangle fan from the plane's centre to its boundary.
MeshData CreatePlaneMesh(const std::vector<glm::vec2>& boundary) {
  MeshData mesh;
  const auto addVertex = [&](const glm::vec2& vertex) {
    mesh.Positions.emplace_back(vertex.x, 0, vertex.y);
    // Texture coordinates grow by 1 every 0.1 m: a vertex at 0.35 m gets 3.5. They exceed 1 on
    // purpose, so the texture must use Wrap::Repeat.
    mesh.Uv0.emplace_back(vertex / METRES_BETWEEN_DOTS, 0, 0);
  };
  // The centre must be vertex 0, as the indices below count the boundary from 1. The fan is
  // correct only if every boundary point can be seen from the centre, as in a convex plane.
  addVertex(glm::vec2(0));
  for (const glm::vec2& vertex : boundary) addVertex(vertex);
  const auto cornerCount = static_cast<std::uint32_t>(boundary.size());
  // The remainder closes the fan: with four corners the last triangle is 0, 4, 1. An empty
  // boundary gives no triangles.
  for (std::uint32_t i = 0; i < cornerCount; ++i)
    mesh.Indices().insert(mesh.Indices().end(), {0, i + 1, (i + 1) % cornerCount + 1});
  return mesh;
}

}  // namespace

ArPlaneDetector::ArPlaneDetector(std::shared_ptr<IArSession> session)
    : _arSession(std::move(session)), _log(LogManager::GetLogger<ArPlaneDetector>()) {
  // Tests the member, since the parameter was moved from and is null by now.
  if (!_arSession) throw std::invalid_argument("[ARPlaneDetector]: ARPlaneManager can`t be null");
}

void ArPlaneDetector::OnCreated() {
  _log->LogInfo("Start");
  _planeMaterial = std::make_shared<Material>("VertexColour");
  _planeMaterial->SetMainColour(PLANE_COLOUR);
  _planeMaterial->SetMainTexture(CreateDotTexture());
  // Must exist before HidePlanes(), which uses it without a check. As a child of this object it
  // shares the coordinates in which tracking reports planes.
  _planesRoot = SceneObject::Create("ArPlanes", &Object());
  HidePlanes();
  _arSession->SetPlaneDetectionEnabled(true);
  _arSession->PlanesChanged.AddListener(this, &ArPlaneDetector::RedrawPlanes);
}

void ArPlaneDetector::HidePlanes() { _planesRoot->SetActive(false); }

void ArPlaneDetector::VizualizePlanes() {
  // Comes first, because RedrawPlanes() returns at once while the parent is inactive.
  _planesRoot->SetActive(true);
  RedrawPlanes();
}

void ArPlaneDetector::SetVerticalPlanesVisible(bool isVisible) {
  // Remembered for planes drawn later; the loop only reaches those that already exist.
  _areVerticalPlanesVisible = isVisible;
  for (const auto& [id, plane] : _drawnPlanes)
    if (plane.IsVertical) plane.Object->SetActive(isVisible);
}

// Draws all planes again if they are visible, because tracking does not report which planes have changed.
void ArPlaneDetector::RedrawPlanes() {
  if (!IsPlanesVisible()) return;
  const std::vector<ArPlane> planes = _arSession->Planes();
  // Objects of planes that are gone are destroyed before their entries are erased, as the entry
  // holds the reference needed to do so.
  std::erase_if(_drawnPlanes, [&](const auto& entry) {
    const bool isPlaneGone = std::ranges::find(planes, entry.first, &ArPlane::Id) == planes.end();
    if (isPlaneGone) Destroy(entry.second.Object);
    return isPlaneGone;
  });
  for (const ArPlane& plane : planes) DrawPlane(plane);
}

void ArPlaneDetector::DrawPlane(const ArPlane& plane) {
  // For a new id this inserts an entry without an object, which is how the next line recognises a
  // plane not drawn before.
  DrawnPlane& drawnPlane = _drawnPlanes[plane.Id];
  if (!drawnPlane.Object) {
    drawnPlane.Object = SceneObject::Create("ArPlane", &*_planesRoot);
    drawnPlane.Object->Add<MeshRenderer>().SetSharedMaterial(_planeMaterial);
  }
  // Set again on each redraw, so that the visibility below follows the plane's current alignment.
  drawnPlane.IsVertical = plane.Alignment == ArPlaneAlignment::Vertical;
  drawnPlane.Object->SetActive(_areVerticalPlanesVisible || !drawnPlane.IsVertical);
  drawnPlane.Object->SetLocalPosition(plane.Centre.Position);
  drawnPlane.Object->SetLocalRotation(plane.Centre.Rotation);
  drawnPlane.Object->Get<MeshRenderer>()->SetSharedMesh(std::make_shared<Mesh>(CreatePlaneMesh(plane.Boundary)));
}

// Needs an ISpatialIntersectionDetector on the same object. A result of 0 means either that
// nothing lies below or that the point is on the surface; callers cannot tell these apart.
float ArPlaneDetector::GetSpatialHeightInPoint(const Vector3& point) const {
  const auto pointBelow = Object().Get<ISpatialIntersectionDetector>()->GetIntersection(point, -UP);
  if (!pointBelow) return 0;
  const float height = glm::distance(point, *pointBelow);
  // The filter keeps state between calls, hence it is mutable in this const method; it decides
  // only about logging, not about the result.
  if (_heightLogFilter.ShouldLog(height)) _log->LogInfoFormat("Autodetected height: {0}", height);
  return height;
}

std::optional<ArPlane> ArPlaneDetector::GetClosestToUserTrackedPlane() const {
  const std::vector<ArPlane> planes = _arSession->Planes();
  const Vector3 cameraPosition = MainCamera().Position();
  // Plane centres are converted to world coordinates to match the camera's. Distance is measured
  // to the centre, not the edge, so a small plane nearby can win over a large floor on which the
  // user stands. Without planes the search returns end().
  const auto nearestPlane = std::ranges::min_element(planes, {}, [&](const ArPlane& plane) {
    return glm::distance(cameraPosition, Object().ToWorld(plane.Centre.Position));
  });
  return nearestPlane == planes.end() ? std::nullopt : std::optional(*nearestPlane);
}

void BuildArPlanes(SceneObject& sessionOrigin, std::shared_ptr<IArSession> session) {
  // The session is copied here and moved only in the next call; the other way round, this detector
  // would receive a null session.
  sessionOrigin.Add<SpatialIntersectionDetector>(session);
  sessionOrigin.Add<ArPlaneDetector>(std::move(session));
}

}  // namespace plom
