// Pose of the scene's root object in the world, and its location on Earth. The root's axes point east, up and north.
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
  // Converts a world position to a location on Earth. The altitude is always the origin's altitude.
  GeoCoordinate WorldToGeoCoordinate(const Vector3& worldPosition) const;
};

}  // namespace plom
