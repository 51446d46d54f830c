#include "Rays.h"

#include "ColliderTree.h"
#include "LocalFrame.h"

namespace plom {
namespace {

bool IsOn(const Collider& collider, std::uint32_t layerMask) { return layerMask >> collider.Object().Layer() & 1; }

}  // namespace

bool CastRay(const Collider& collider, const Ray& ray, float maximumMetres, RayHit& hit) {
  hit = {};
  const Ref<Collider> target = const_cast<Collider*>(&collider);  // none once it is destroyed
  if (!target || !collider.IsActiveAndEnabled()) return false;
  const LocalFrame frame(collider.Object());
  if (frame.IsFlat()) return false;
  // The local direction keeps the scale, so distances stay metres of the world. A mirrored object is met in its own
  // space, where its faces are not turned inside out.
  const auto local = collider.Hit(frame.Point(ray.Origin), frame.Direction(ray.Direction), maximumMetres);
  if (!local) return false;
  hit = {target, ray.At(local->Distance), frame.NormalToWorld(local->Normal), local->Distance, local->Triangle};
  return true;
}

bool CastRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit) {
  hit = {};
  float limit = maximumMetres;
  ColliderTree::OfScene().Along(ray, limit, [&](const Collider& collider) {
    RayHit candidate;
    if (!IsOn(collider, layerMask) || !CastRay(collider, ray, limit, candidate)) return;
    hit = candidate;
    limit = candidate.DistanceMetres;
  });
  return static_cast<bool>(hit.Target);
}

std::vector<RayHit> CastRayAll(const Ray& ray, float maximumMetres, std::uint32_t layerMask) {
  std::vector<RayHit> hits;
  ColliderTree::OfScene().Along(ray, maximumMetres, [&](const Collider& collider) {
    RayHit hit;
    if (IsOn(collider, layerMask) && CastRay(collider, ray, maximumMetres, hit)) hits.push_back(hit);
  });
  std::sort(hits.begin(), hits.end(),
            [](const RayHit& a, const RayHit& b) { return a.DistanceMetres < b.DistanceMetres; });
  return hits;
}

std::vector<Ref<Collider>> OverlapBox(const Vector3& centre, const Vector3& halfSize, const Quaternion& rotation,
                                      std::uint32_t layerMask) {
  Matrix4 place = glm::mat4_cast(rotation);
  place[3] = Vector4(centre, 1);
  std::vector<Ref<Collider>> found;
  ColliderTree::OfScene().Within(Bounds{-halfSize, halfSize}.Transformed(place), [&](Collider& collider) {
    const Ref<Collider> target(&collider);
    if (target && IsOn(collider, layerMask) && collider.Overlaps(place, halfSize)) found.push_back(target);
  });
  return found;
}

}  // namespace plom
