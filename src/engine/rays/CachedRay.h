// A ray cast for rays that several callers use in each frame, such as the one through the centre of the screen.
#pragma once

#include "Rays.h"

namespace plom {

// The layer of transparent colliders. If CastCachedRay hits a transparent collider, it prefers a hit on another layer
// up to 5 m behind this collider.
inline constexpr const char* TRANSPARENT_LAYER = "Seen Through";

// Like CastRay, but sees through TRANSPARENT_LAYER. Caches the last result until the ray, the mask, the clip plane or a
// collider along the ray has changed.
bool CastCachedRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit);

}  // namespace plom
