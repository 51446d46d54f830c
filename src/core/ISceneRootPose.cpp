#include "ISceneRootPose.h"

#include "GpsUtils.h"

namespace plom {

GeoCoordinate ISceneRootPose::WorldToGeoCoordinate(const Vector3& worldPosition) const {
  const Vector3 offset = FromEuler({0, -GetSceneRootRotation(), 0}) * (worldPosition - GetSceneRootPosition());
  const GeoCoordinate origin = GetOrigin();
  const Geodetic location = GpsUtils::EnuToGeodetic({offset.x, offset.z, 0}, origin.Latitude, origin.Longitude, 0);
  return {location.Latitude, location.Longitude, origin.Altitude};
}

}  // namespace plom
