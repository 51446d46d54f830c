// How the scene lies on the Earth: the axes of its root are east, up and north of its origin.
#pragma once

#include "GeoCoordinate.h"
#include "Placement.h"

namespace plom {

class ISceneRootPose {
 public:
  virtual ~ISceneRootPose() = default;
  virtual Vector3 GetSceneRootPosition() const = 0;           // world
  virtual Quaternion GetSceneRootGlobalRotation() const = 0;  // world
  virtual void RotateSceneRootAround(const Vector3& point, const Vector3& axis, float degrees) = 0;
  // The place that the root stands for. To change it does not move the root.
  virtual GeoCoordinate GetOrigin() const = 0;
  virtual void SetOrigin(const GeoCoordinate& origin) = 0;

  float GetSceneRootRotation() const { return ToEuler(GetSceneRootGlobalRotation()).y; }  // yaw, degrees
  // The place of a world position; the altitude is the origin's, whatever the position's height.
  GeoCoordinate WorldToGeoCoordinate(const Vector3& worldPosition) const;
};

}  // namespace plom
