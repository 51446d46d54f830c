// What rays and boxes can meet on a scene object. It costs nothing in a frame without them.
#pragma once

#include <optional>

#include "Component.h"
#include "Placement.h"
#include "SceneObject.h"

namespace plom {

class Collider : public Component {
 public:
  virtual Bounds WorldBounds() const = 0;
  // Against a box of that half size at the origin of its own, unscaled frame.
  virtual bool Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const = 0;

  // Local space; the nearest hit up to the given distance along the not normalised direction.
  struct LocalHit {
    float Distance;
    Vector3 Normal;  // of any length
    int Triangle = -1;
  };
  virtual std::optional<LocalHit> Hit(const Vector3& origin, const Vector3& direction, float maximum) const = 0;

  void OnEnabled() override;
  void OnDisabled() override;

 protected:
  // Whether the shape differs from the one at the last call.
  virtual bool HasNewShape() const = 0;
  // Whether the shape may change without a mesh changing.
  virtual bool HasPlainFields() const { return true; }

 private:
  friend class ColliderTree;
  // Shape or placement, since the last call. Asked of every collider for each ray.
  bool HasChanged() const {
    const std::uint32_t version = Object().PlacementVersion();
    if (version == _placementVersion) return HasNewShape();
    _placementVersion = version;
    HasNewShape();
    return true;
  }

  mutable std::uint32_t _placementVersion = 0;
  std::size_t _place = 0;  // in the tree of colliders
};

}  // namespace plom
