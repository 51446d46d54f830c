// A shape on a scene object for ray casts and box overlaps. Costs almost no time while there are no such queries.
#pragma once

#include <optional>

#include "Component.h"
#include "Placement.h"
#include "SceneObject.h"

namespace plom {

class Collider : public Component {
 public:
  // Returns the collider's bounding box along the axes of another frame of reference. localToFrame transforms from the
  // collider's local space to that frame.
  virtual Bounds TransformedBounds(const Matrix4& localToFrame) const = 0;
  Bounds WorldBounds() const { return TransformedBounds(Object().LocalToWorld()); }
  // True if the collider overlaps a box with this half size. boxToWorld moves and rotates the box, without a scale.
  virtual bool Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const = 0;

  // FindHit returns the nearest hit up to the maximum distance. All values are in local space, and distances are
  // multiples of the direction's length.
  struct LocalHit {
    float Distance;
    Vector3 Normal;  // of any length
    int Triangle = -1;
  };
  virtual std::optional<LocalHit> FindHit(const Vector3& origin, const Vector3& direction, float maximum) const = 0;

  void OnEnabled() override;
  void OnDisabled() override;
  void OnBoundsChanged() override;

 protected:
  // True if the shape has changed since the last call of this function.
  virtual bool DetectShapeChange() const = 0;
  // True if the shape has public fields. Their changes raise no event, so each query calls DetectShapeChange.
  virtual bool HasPublicShapeFields() const { return true; }

 private:
  friend class ColliderTree;
  friend class ColliderSet;
  static constexpr std::size_t NO_INDEX = SIZE_MAX;
  bool _isInTree = false;                     // true while active and enabled
  class ColliderSet* _colliderSet = nullptr;  // null until the first query after OnEnabled()
  std::size_t _indexInSet = NO_INDEX;
  std::size_t _indexInChangedColliders = NO_INDEX;  // in ColliderTree::_changedColliders
};

}  // namespace plom
