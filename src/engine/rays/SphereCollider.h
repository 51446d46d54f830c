// A sphere. An uneven scale of its object stretches it to an ellipsoid. Rays that start inside do not hit it.
#pragma once

#include "Collider.h"

namespace plom {

class SphereCollider : public Collider {
 public:
  Vector3 Centre{0};
  float Radius = 0.5f;
  Bounds TransformedBounds(const Matrix4& localToFrame) const override;
  bool Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const override;
  std::optional<LocalHit> FindHit(const Vector3& origin, const Vector3& direction, float maximum) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  bool DetectShapeChange() const override;

 private:
  mutable Vector3 _lastCheckedCentre{0};
  mutable float _lastCheckedRadius = 0;
};

}  // namespace plom
