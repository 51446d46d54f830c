#include "CachedRay.h"

#include "ColliderTree.h"

namespace plom {
namespace {

struct CachedCast {
  Ray Line;
  ClipPlane Plane;
  std::uint32_t LayerMask;
  float MaximumMetres;
  bool IsHit;
  RayHit Hit;

  bool CanAnswer(const Ray& ray, float maximumMetres, std::uint32_t layerMask) const {
    // The target may be destroyed or on another layer now. Destroyed colliders stay in the tree until the frame ends.
    const bool isTargetLost = IsHit && !(Hit.Target && layerMask >> Hit.Target->Object().Layer() & 1);
    return Line.Origin == ray.Origin && Line.Direction == ray.Direction && Plane == RayClipPlane() &&
           LayerMask == layerMask && MaximumMetres >= maximumMetres && !isTargetLost &&
           !ColliderTree::OfScene().HasWatchedRayChanged();
  }
};

// Finds the nearest hit. If its collider is transparent, returns the hit up to 5 m behind it, if there is one.
bool CastThroughTransparent(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit) {
  constexpr float MAX_METRES_BEHIND = 5;
  if (!CastRay(ray, maximumMetres, layerMask, hit)) return false;
  const std::uint32_t transparent = LayerMask(TRANSPARENT_LAYER);
  RayHit behind;
  if (transparent >> hit.Target->Object().Layer() & 1 &&
      CastRay(ray, hit.DistanceMetres + MAX_METRES_BEHIND, layerMask & ~transparent, behind))
    hit = behind;
  return true;
}

}  // namespace

bool CastCachedRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit) {
  constexpr float MIN_CACHED_METRES = 1000;  // so that calls with a larger maximum can use the result
  static std::optional<CachedCast> cached;
  if (!cached || !cached->CanAnswer(ray, maximumMetres, layerMask)) {
    cached = {ray, RayClipPlane(), layerMask, std::max(maximumMetres, MIN_CACHED_METRES), false, {}};
    cached->IsHit = CastThroughTransparent(ray, cached->MaximumMetres, layerMask, cached->Hit);
    ColliderTree::OfScene().WatchRay(ray, layerMask);
  }
  const bool isInRange = cached->IsHit && cached->Hit.DistanceMetres <= maximumMetres;
  hit = isInRange ? cached->Hit : RayHit();
  return isInRange;
}

}  // namespace plom
