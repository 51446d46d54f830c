#include "Rays.h"

#include "ColliderTree.h"
#include "LocalFrame.h"
#include "Renderer.h"
#include "ShaderLibrary.h"

namespace plom {
namespace {

bool IsOnLayers(const Collider& collider, std::uint32_t layerMask) {
  return layerMask >> collider.Object().Layer() & 1;
}

ClipPlane& CurrentClipPlane() {
  static ClipPlane plane;
  return plane;
}

// Returns how far the ray runs on the hidden side of the clip plane. 0 if the ray starts on the visible side, infinite
// if it starts on the hidden side and never reaches the plane.
float ClippedMetres(const Ray& ray) {
  const ClipPlane& plane = CurrentClipPlane();
  const float hiddenDepth = glm::dot(plane.Point - ray.Origin, plane.Normal),
              depthPerMetre = glm::dot(ray.Direction, plane.Normal);
  if (hiddenDepth <= 0) return 0;
  return depthPerMetre > 0 ? hiddenDepth / depthPerMetre : std::numeric_limits<float>::infinity();
}

bool UsesClipPlane(const Collider& collider) {
  const auto* renderer = collider.Object().Get<Renderer>();
  if (!renderer || renderer->SharedMaterials().empty()) return false;
  const MaterialPtr& material = renderer->SharedMaterials().front();
  return material && material->CurrentRenderState().Shader->UsesClipPlane;
}

// Casts a ray at one collider after another. Transforms the ray to the local space of each collider. Uses the
// transformed ray again if the next collider has the same transform, as most pipes and cables do.
class RayCaster {
 public:
  explicit RayCaster(const Ray& ray) : _ray(ray), _clippedMetres(ClippedMetres(ray)) {}

  bool Cast(const Collider& collider, float maximumMetres, RayHit& hit) {
    hit = {};
    TransformRayTo(collider.Object());
    if (_localFrame->HasZeroScale()) return false;
    const float startMetres = _clippedMetres > 0 && UsesClipPlane(collider) ? _clippedMetres : 0;
    if (startMetres >= maximumMetres) return false;
    const auto localHit =
        collider.FindHit(_localOrigin + _localDirection * startMetres, _localDirection, maximumMetres - startMetres);
    if (!localHit) return false;  // the most frequent case, so the slower checks come later
    const float distanceMetres = startMetres + localHit->Distance;
    const Ref<Collider> hitCollider = const_cast<Collider*>(&collider);  // empty if destroyed
    if (!hitCollider || !collider.IsActiveAndEnabled()) return false;
    hit = {hitCollider, _ray.PointAt(distanceMetres), _localFrame->NormalToWorld(localHit->Normal), distanceMetres,
           localHit->Triangle};
    return true;
  }

 private:
  // The local direction is not normalised, so that distances are in world metres. Mirrored objects need no special
  // case, because the mirroring does not change the front faces in local space.
  void TransformRayTo(const SceneObject& object) {
    const Matrix4& localToWorld = object.LocalToWorld();
    if (_localFrame && localToWorld == _localToWorld) return;
    _localToWorld = localToWorld;
    _localFrame.emplace(object);
    _localOrigin = _localFrame->PointToLocal(_ray.Origin);
    _localDirection = _localFrame->DirectionToLocal(_ray.Direction);
  }

  const Ray& _ray;
  const float _clippedMetres;
  Matrix4 _localToWorld{0};
  std::optional<LocalFrame> _localFrame;
  Vector3 _localOrigin{0}, _localDirection{0};
};

}  // namespace

void SetRayClipPlane(const ClipPlane& plane) { CurrentClipPlane() = plane; }
const ClipPlane& RayClipPlane() { return CurrentClipPlane(); }

bool CastRay(const Collider& collider, const Ray& ray, float maximumMetres, RayHit& hit) {
  return RayCaster(ray).Cast(collider, maximumMetres, hit);
}

bool CastRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit) {
  hit = {};
  float distanceLimit = maximumMetres;
  RayCaster rayCaster(ray);
  ColliderTree::OfScene().VisitAlongRay(ray, distanceLimit, [&](const Collider& collider) {
    RayHit candidateHit;
    if (!IsOnLayers(collider, layerMask) || !rayCaster.Cast(collider, distanceLimit, candidateHit)) return;
    hit = candidateHit;
    distanceLimit = candidateHit.DistanceMetres;
  });
  return static_cast<bool>(hit.HitCollider);
}

std::vector<RayHit> CastRayAll(const Ray& ray, float maximumMetres, std::uint32_t layerMask) {
  std::vector<RayHit> hits;
  RayCaster rayCaster(ray);
  ColliderTree::OfScene().VisitAlongRay(ray, maximumMetres, [&](const Collider& collider) {
    RayHit hit;
    if (IsOnLayers(collider, layerMask) && rayCaster.Cast(collider, maximumMetres, hit)) hits.push_back(hit);
  });
  std::sort(hits.begin(), hits.end(),
            [](const RayHit& a, const RayHit& b) { return a.DistanceMetres < b.DistanceMetres; });
  return hits;
}

std::vector<Ref<Collider>> OverlapBox(const Vector3& centre, const Vector3& halfSize, const Quaternion& rotation,
                                      std::uint32_t layerMask) {
  Matrix4 boxToWorld = glm::mat4_cast(rotation);
  boxToWorld[3] = Vector4(centre, 1);
  std::vector<Ref<Collider>> foundColliders;
  ColliderTree::OfScene().VisitInArea(Bounds{-halfSize, halfSize}.Transformed(boxToWorld), [&](Collider& collider) {
    const Ref<Collider> candidateCollider(&collider);
    if (candidateCollider && IsOnLayers(collider, layerMask) && collider.Overlaps(boxToWorld, halfSize))
      foundColliders.push_back(candidateCollider);
  });
  return foundColliders;
}

}  // namespace plom
