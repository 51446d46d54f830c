// A scene without managers. Its root is the object that has this component.
#pragma once

#include "Component.h"
#include "ISceneRootPose.h"

namespace plom {

struct TestRoot : Component, ISceneRootPose {
  GeoCoordinate Origin;
  Vector3 GetSceneRootPosition() const override { return Object().Position(); }
  Quaternion GetSceneRootGlobalRotation() const override { return Object().Rotation(); }
  void RotateSceneRootAround(const Vector3& point, const Vector3& axis, float degrees) override {
    Object().RotateAround(point, axis, degrees);
  }
  GeoCoordinate GetOrigin() const override { return Origin; }
  void SetOrigin(const GeoCoordinate& origin) override { Origin = origin; }
};

}  // namespace plom
