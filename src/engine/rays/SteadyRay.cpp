#include "SteadyRay.h"

#include "ColliderTree.h"

namespace plom {
namespace {

struct Answer {
  Ray Way;
  ClipPlane Cut;
  std::uint32_t LayerMask;
  float MaximumMetres;
  bool IsHit;
  RayHit Hit;

  bool Serves(const Ray& ray, float maximumMetres, std::uint32_t layerMask) const {
    // What is destroyed stays in the tree until the frame ends.
    const bool isGone = IsHit && !(Hit.Target && layerMask >> Hit.Target->Object().Layer() & 1);
    return Way.Origin == ray.Origin && Way.Direction == ray.Direction && Cut == RayClipPlane() &&
           LayerMask == layerMask && MaximumMetres >= maximumMetres && !isGone &&
           !ColliderTree::OfScene().HasWatchedChanged();
  }
};

// The nearest hit, or what is seen through it.
bool CastThrough(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit) {
  constexpr float SIGHT_METRES = 5;
  if (!CastRay(ray, maximumMetres, layerMask, hit)) return false;
  const std::uint32_t seenThrough = LayerMask(TRANSPARENT_LAYER);
  RayHit behind;
  if (seenThrough >> hit.Target->Object().Layer() & 1 &&
      CastRay(ray, hit.DistanceMetres + SIGHT_METRES, layerMask & ~seenThrough, behind))
    hit = behind;
  return true;
}

}  // namespace

bool CastCachedRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit) {
  constexpr float FAR_METRES = 1000;  // so that who looks farther can share it
  static std::optional<Answer> last;
  if (!last || !last->Serves(ray, maximumMetres, layerMask)) {
    last = {ray, RayClipPlane(), layerMask, std::max(maximumMetres, FAR_METRES), false, {}};
    last->IsHit = CastThrough(ray, last->MaximumMetres, layerMask, last->Hit);
    ColliderTree::OfScene().Watch(ray, layerMask);
  }
  const bool isNear = last->IsHit && last->Hit.DistanceMetres <= maximumMetres;
  hit = isNear ? last->Hit : RayHit();
  return isNear;
}

}  // namespace plom
