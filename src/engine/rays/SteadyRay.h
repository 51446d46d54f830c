// The ray through the centre of the screen, or another that several ask for, frame after frame.
#pragma once

#include "Rays.h"

namespace plom {

// As CastRay, but the last answer serves until the ray is another one or a collider along it has changed.
bool CastSteadyRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit);

}  // namespace plom
