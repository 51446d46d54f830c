// A box along the axes of its object's local space. Rays that start inside do not hit it.
#pragma once

#include "Collider.h"

namespace plom {

class BoxCollider : public Collider {
 public:
  Vector3 Centre{0};
  Vector3 Size{1};
  Bounds TransformedBounds(const Matrix4& localToFrame) const override;
  bool Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const override;
  std::optional<LocalHit> FindHit(const Vector3& origin, const Vector3& direction, float maximum) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  bool DetectShapeChange() const override;

 private:
  Bounds LocalBounds() const { return Bounds::FromCentre(Centre, glm::abs(Size)); }
  mutable Vector3 _lastCheckedCentre{0};
  mutable Vector3 _lastCheckedSize{0};
};

}  // namespace plom
