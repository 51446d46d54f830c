/*
 * Converts world positions to locations on Earth by undoing the scene root's position and yaw,
 * then applying the remaining offset to the origin.
 */
#include "ISceneRootPose.h"

#include "GpsUtils.h"

namespace plom {

GeoCoordinate ISceneRootPose::WorldToGeoCoordinate(const Vector3& worldPosition) const {
  // The position must be subtracted before rotating back. With the root at x = 10 and no yaw, the
  // world position (13, 0, 4) lies 3 m east and 4 m north.
  const Vector3 positionFromOrigin =
      FromEuler({0, -GetSceneRootRotation(), 0}) * (worldPosition - GetSceneRootPosition());
  const GeoCoordinate origin = GetOrigin();
  const Geodetic location =
      GpsUtils::EnuToGeodetic({positionFromOrigin.x, positionFromOrigin.z, 0}, origin.Latitude, origin.Longitude, 0);
  return {location.Latitude, location.Longitude, origin.Altitude};
}

}  // namespace plom
