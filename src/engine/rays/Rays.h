// Ray casts and box overlaps against the colliders of the scene. Changes of colliders take effect at once. Inactive,
// disabled and destroyed colliders are ignored. Rays do not hit colliders that a scale of 0 flattens.
#pragma once

#include <vector>

#include "BoxCollider.h"
#include "Camera.h"
#include "MeshCollider.h"
#include "SphereCollider.h"

namespace plom {

struct RayHit {
  Ref<Collider> HitCollider;
  Vector3 Point{0};
  Vector3 Normal{0};
  float DistanceMetres = 0;
  int Triangle = -1;  // index of the hit triangle in the mesh; -1 if the collider is not a MeshCollider
};

// Some shaders hide everything on one side of this plane: the side that the normal points away from. If a ray starts on
// that side, it hits objects with such shaders only beyond the plane. A normal of 0 disables the plane.
struct ClipPlane {
  Vector3 Point{0}, Normal{0};
  bool operator==(const ClipPlane&) const = default;
};
void SetRayClipPlane(const ClipPlane& plane);
const ClipPlane& RayClipPlane();

// Finds the nearest hit on the layers of the mask. If there is none, returns false and resets `hit`.
bool CastRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit);
std::vector<RayHit> CastRayAll(const Ray& ray, float maximumMetres, std::uint32_t layerMask);  // nearest first
// Tests only this collider, on any layer.
bool CastRay(const Collider& collider, const Ray& ray, float maximumMetres, RayHit& hit);

std::vector<Ref<Collider>> OverlapBox(const Vector3& centre, const Vector3& halfSize, const Quaternion& rotation,
                                      std::uint32_t layerMask);

}  // namespace plom
