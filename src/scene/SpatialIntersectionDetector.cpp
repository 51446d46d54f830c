/*
 * Casts rays against the planes of the tracking session and draws its points as small squares. The
 * session works in the local space of this component's object, so rays and the camera's rotation
 * are converted to that space, and hits back to the world. While the visualization is on,
 * OnEveryFrame() gives the point renderer a new mesh, because both the points and the camera may
 * have moved.
 */
#include "SpatialIntersectionDetector.h"

#include "ArSession.h"
#include "Camera.h"

namespace plom {
namespace {

constexpr float POINT_SIZE = 0.012f;  // metres
constexpr Colour POINT_COLOUR{0.35f, 0.85f, 1, 1};

// Returns a mesh with a small square for each point, turned to the camera.
MeshData CreateCloudMesh(const std::vector<ArPointCloud>& clouds, const Quaternion& cameraRotation) {
  // Half the size in each direction centres the 12 mm square on its point.
  const Vector3 rightOffset = cameraRotation * RIGHT * (POINT_SIZE / 2),
                upOffset = cameraRotation * UP * (POINT_SIZE / 2);
  MeshData mesh;
  for (const ArPointCloud& cloud : clouds)
    for (const Vector3& point : cloud.Points) {
      const auto firstIndex = static_cast<std::uint32_t>(mesh.Positions.size());
      mesh.Positions.insert(mesh.Positions.end(), {point - rightOffset - upOffset, point - rightOffset + upOffset,
                                                   point + rightOffset + upOffset, point + rightOffset - upOffset});
      // Two triangles share a diagonal. The second square starts at index 4 and gets 4, 5, 6 and
      // 4, 6, 7.
      mesh.Indices().insert(mesh.Indices().end(),
                            {firstIndex, firstIndex + 1, firstIndex + 2, firstIndex, firstIndex + 2, firstIndex + 3});
    }
  return mesh;
}

}  // namespace

std::optional<Vector3> SpatialIntersectionDetector::GetIntersection(const Vector3& origin,
                                                                    const Vector3& direction) const {
  std::optional<Vector3> farthestPoint;
  // Each match overwrites the one before, so the result is the farthest hit provided that
  // CastRay() lists hits from near to far.
  for (const ArHit& hit : _arSession->CastRay(Object().ToLocal(origin), Object().DirectionToLocal(direction)))
    if (hit.Kind == ArHitKind::PlaneWithinBoundary) farthestPoint = Object().ToWorld(hit.HitPose.Position);
  return farthestPoint;
}

void SpatialIntersectionDetector::StopIntersectionVisualization() {
  if (_pointCloud) Destroy(Ref<SceneObject>(&_pointCloud->Object()));
}

void SpatialIntersectionDetector::StartIntersectionVisualization() {
  if (_pointCloud) return;
  _pointCloud = &SceneObject::Create("ArPointCloud", &Object())->Add<MeshRenderer>();
  const auto material = std::make_shared<Material>("VertexColour");
  material->SetMainColour(POINT_COLOUR);
  _pointCloud->SetSharedMaterial(material);
}

void SpatialIntersectionDetector::OnEveryFrame() {
  const Camera* camera = _pointCloud ? Camera::Main() : nullptr;
  if (!camera) return;
  const Quaternion localCameraRotation = glm::inverse(Object().Rotation()) * camera->Object().Rotation();
  _pointCloud->SetSharedMesh(std::make_shared<Mesh>(CreateCloudMesh(_arSession->PointClouds(), localCameraRotation)));
}

}  // namespace plom
