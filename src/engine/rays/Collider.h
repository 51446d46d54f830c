// What rays and boxes can meet on a scene object. It costs nothing in a frame without them.
#pragma once

#include <optional>

#include "Component.h"
#include "Placement.h"
#include "SceneObject.h"

namespace plom {

class Collider : public Component {
 public:
  // The box around it if its object had that place.
  virtual Bounds BoundsAt(const Matrix4& place) const = 0;
  Bounds WorldBounds() const { return BoundsAt(Object().LocalToWorld()); }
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
  void OnBoundsChanged() override;

 protected:
  // Whether the shape differs from the one at the last call.
  virtual bool HasNewShape() const = 0;
  // Whether the shape is made of plain fields, which change unseen: it is asked before each ray.
  virtual bool HasUntrackedFields() const { return true; }

 private:
  friend class ColliderTree;
  friend class ColliderSet;
  static constexpr std::size_t NOWHERE = SIZE_MAX;
  bool _takesPart = false;             // in the scene
  class ColliderSet* _home = nullptr;  // with which others; none until a ray asks
  std::size_t _place = NOWHERE;        // there
  std::size_t _change = NOWHERE;       // in the list of changed ones
};

}  // namespace plom
