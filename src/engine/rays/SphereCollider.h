// A sphere; an uneven scale stretches it, as it does the drawn one. A ray from inside does not meet it.
#pragma once

#include "Collider.h"

namespace plom {

class SphereCollider : public Collider {
 public:
  Vector3 Centre{0};
  float Radius = 0.5f;
  Bounds BoundsAt(const Matrix4& place) const override;
  bool Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const override;
  std::optional<LocalHit> Hit(const Vector3& origin, const Vector3& direction, float maximum) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  bool HasNewShape() const override;

 private:
  mutable Vector3 _knownCentre{0};
  mutable float _knownRadius = 0;
};

}  // namespace plom
