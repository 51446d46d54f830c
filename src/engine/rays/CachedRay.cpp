#include "CachedRay.h"

#include "ColliderTree.h"

namespace plom {
namespace {

struct CachedCast {
  Ray WorldRay;
  ClipPlane Plane;
  std::uint32_t LayerMask;
  float MaximumMetres;
  bool HasHit;
  RayHit Hit;

  bool IsValidFor(const Ray& ray, float maximumMetres, std::uint32_t layerMask) const {
    // True if the hit collider was destroyed in this frame, or is now on a layer outside the mask.
    // HasChangeOnWatchedRay() does not notice these two changes.
    const bool isTargetLost = HasHit && !(Hit.HitCollider && layerMask >> Hit.HitCollider->Object().Layer() & 1);
    return WorldRay.Origin == ray.Origin && WorldRay.Direction == ray.Direction && Plane == RayClipPlane() &&
           LayerMask == layerMask && MaximumMetres >= maximumMetres && !isTargetLost &&
           !ColliderTree::OfScene().HasChangeOnWatchedRay();
  }
};

// Finds the nearest hit. If the hit collider is transparent, prefers a hit on another layer up to 5 m behind it.
bool CastThroughTransparent(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit) {
  constexpr float MAX_METRES_BEHIND = 5;
  if (!CastRay(ray, maximumMetres, layerMask, hit)) return false;
  const std::uint32_t transparentLayerMask = LayerMask(TRANSPARENT_LAYER);
  RayHit hitBehind;
  if (transparentLayerMask >> hit.HitCollider->Object().Layer() & 1 &&
      CastRay(ray, hit.DistanceMetres + MAX_METRES_BEHIND, layerMask & ~transparentLayerMask, hitBehind))
    hit = hitBehind;
  return true;
}

}  // namespace

bool CastCachedRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit) {
  // Casts at least this far, so that later calls with a larger maximum can use the result.
  constexpr float MIN_CACHED_METRES = 1000;
  static std::optional<CachedCast> cachedCast;
  if (!cachedCast || !cachedCast->IsValidFor(ray, maximumMetres, layerMask)) {
    cachedCast = {ray, RayClipPlane(), layerMask, std::max(maximumMetres, MIN_CACHED_METRES), false, {}};
    cachedCast->HasHit = CastThroughTransparent(ray, cachedCast->MaximumMetres, layerMask, cachedCast->Hit);
    ColliderTree::OfScene().WatchRay(ray, layerMask);
  }
  const bool isHitInRange = cachedCast->HasHit && cachedCast->Hit.DistanceMetres <= maximumMetres;
  hit = isHitInRange ? cachedCast->Hit : RayHit();
  return isHitInRange;
}

}  // namespace plom
