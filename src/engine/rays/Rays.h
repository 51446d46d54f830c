// What a ray or a box meets in the scene. A change of a collider is seen at once. Inactive and destroyed ones are not
// hit, nor are those that a scale of 0 has flattened.
#pragma once

#include <vector>

#include "BoxCollider.h"
#include "Camera.h"
#include "MeshCollider.h"
#include "SphereCollider.h"

namespace plom {

struct RayHit {
  Ref<Collider> Target;
  Vector3 Point{0};
  Vector3 Normal{0};
  float DistanceMetres = 0;
  int Triangle = -1;  // of a mesh collider
};

// Of what is drawn by a shader that cuts, rays meet nothing before this plane. Without a normal nothing is cut away.
struct ClipPlane {
  Vector3 Point{0}, Normal{0};
  bool operator==(const ClipPlane&) const = default;
};
void SetRayClipPlane(const ClipPlane& plane);
const ClipPlane& RayClipPlane();

// The nearest hit on the layers of the mask. A miss is false and leaves a zeroed record.
bool CastRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit);
std::vector<RayHit> CastRayAll(const Ray& ray, float maximumMetres, std::uint32_t layerMask);  // near to far
// Against one collider, whatever its layer.
bool CastRay(const Collider& collider, const Ray& ray, float maximumMetres, RayHit& hit);

std::vector<Ref<Collider>> OverlapBox(const Vector3& centre, const Vector3& halfSize, const Quaternion& rotation,
                                      std::uint32_t layerMask);

}  // namespace plom
