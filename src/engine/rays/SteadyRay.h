// The ray through the centre of the screen, or another that several ask for, frame after frame.
#pragma once

#include "Rays.h"

namespace plom {

// The layer of what one sees through: the ray below passes it if it meets something else within 5 m behind it.
inline constexpr const char* TRANSPARENT_LAYER = "Seen Through";

// As CastRay, but the last answer serves until the ray is another one or a collider along it has changed.
bool CastCachedRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit);

}  // namespace plom
