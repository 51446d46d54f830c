// What a ray or a box meets in the scene. Inactive colliders are not hit.
#pragma once

#include <vector>

#include "Camera.h"
#include "Component.h"
#include "Mesh.h"
#include "SceneObject.h"

namespace plom {

class Collider : public Component {
 public:
  Collider();
  ~Collider() override;
  virtual Bounds WorldBounds() const = 0;
  // The bounds, computed again only after a change.
  const Bounds& CachedBounds() const;
  virtual bool Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const = 0;

  void OnEnabled() override;
  void OnDisabled() override;

  // Local space; the nearest hit up to the given distance along the not normalised direction.
  struct LocalHit {
    float Distance;
    Vector3 Normal;
    int Triangle = -1;
  };
  virtual std::optional<LocalHit> Hit(const Vector3& origin, const Vector3& direction, float maximum) const = 0;

 protected:
  // Differs after each change of the shape.
  virtual std::uint64_t ShapeVersion() const = 0;

 private:
  mutable std::uint64_t _placementVersion = 0;
  mutable std::uint64_t _shapeVersion = 0;
  mutable Bounds _bounds;
};

struct RayHit {
  Ref<Collider> Target;
  Vector3 Point{0};
  Vector3 Normal{0};
  float DistanceMetres = 0;
  int Triangle = -1;  // of a mesh collider
};

class BoxCollider : public Collider {
 public:
  Vector3 Centre{0};
  Vector3 Size{1};
  Bounds WorldBounds() const override;
  bool Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const override;
  std::optional<LocalHit> Hit(const Vector3& origin, const Vector3& direction, float maximum) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  std::uint64_t ShapeVersion() const override;
};

class SphereCollider : public Collider {
 public:
  Vector3 Centre{0};
  float Radius = 0.5f;
  Bounds WorldBounds() const override;
  bool Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const override;
  std::optional<LocalHit> Hit(const Vector3& origin, const Vector3& direction, float maximum) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  std::uint64_t ShapeVersion() const override;
};

// Met on the front of its faces only. Takes the mesh that the same object draws, unless it is given one of its own.
class MeshCollider : public Collider {
 public:
  void SetMesh(MeshPtr mesh);
  MeshPtr ActiveMesh() const;
  Bounds WorldBounds() const override;
  bool Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const override;
  std::optional<LocalHit> Hit(const Vector3& origin, const Vector3& direction, float maximum) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  std::uint64_t ShapeVersion() const override;

 private:
  MeshPtr _mesh;
};

// The nearest hit on the layers of the mask. A miss is false and leaves a zeroed record.
bool CastRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit);
std::vector<RayHit> CastRayAll(const Ray& ray, float maximumMetres, std::uint32_t layerMask);  // near to far
// Against one collider, whatever its layer.
bool CastRay(const Collider& collider, const Ray& ray, float maximumMetres, RayHit& hit);

std::vector<Ref<Collider>> OverlapBox(const Vector3& centre, const Vector3& halfSize, const Quaternion& rotation,
                                      std::uint32_t layerMask);

}  // namespace plom
