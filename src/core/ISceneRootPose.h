// Position and rotation of the scene on Earth. The axes of the scene's root point east, up and north.
#pragma once

#include "GeoCoordinate.h"
#include "Placement.h"

namespace plom {

class ISceneRootPose {
 public:
  virtual ~ISceneRootPose() = default;
  virtual Vector3 GetSceneRootPosition() const = 0;           // in the world
  virtual Quaternion GetSceneRootGlobalRotation() const = 0;  // in the world
  virtual void RotateSceneRootAround(const Vector3& point, const Vector3& axis, float degrees) = 0;
  // The location on Earth at the scene root's position. SetOrigin() changes this location, but does not move the root.
  virtual GeoCoordinate GetOrigin() const = 0;
  virtual void SetOrigin(const GeoCoordinate& origin) = 0;

  float GetSceneRootRotation() const { return ToEuler(GetSceneRootGlobalRotation()).y; }  // yaw, degrees
  // Returns the location of a world position. Its altitude is always that of the origin.
  GeoCoordinate WorldToGeoCoordinate(const Vector3& worldPosition) const;
};

}  // namespace plom
