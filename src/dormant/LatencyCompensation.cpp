#include "LatencyCompensation.h"

#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "ThrowIfEmpty.h"

namespace plom {

LatencyCompensation::LatencyCompensation(std::shared_ptr<const ITimeMachine> timeMachine, const ISceneRootPose* scene)
    : _timeMachine(std::move(timeMachine)), _sceneRootPose(scene) {
  ThrowIfEmpty(_timeMachine, "timeMachine");
  ThrowIfEmpty(scene, "scene");
}

GeoCoordinate LatencyCompensation::CalculateCoordinateNow(const GeoCoordinate& coordinateAtSpecifiedTime, UtcTime time,
                                                          const Vector3& cameraPosition) const {
  const auto poseThen = _timeMachine->GetPositionAndRotationAtTime(time);
  if (!poseThen) return coordinateAtSpecifiedTime;
  const float rootYaw = ToEuler(_sceneRootPose->GetSceneRootGlobalRotation()).y;
  const Vector3 movement = FromEuler({0, -rootYaw, 0}) * (cameraPosition - poseThen->Position);
  return coordinateAtSpecifiedTime +
         GpsUtils::ConvertMetersToGeodetic(movement.z, movement.x, movement.y, coordinateAtSpecifiedTime.Latitude);
}

GeoCoordinate LatencyCompensation::CalculateCoordinateNow(const GnssData& fix, UtcTime networkTime,
                                                          const Vector3& cameraPosition) const {
  const auto& fixTime = fix.MetaInfo.Gga.FixTime;
  if (!fixTime) return ToGeoCoordinate(fix);
  return CalculateCoordinateNow(ToGeoCoordinate(fix), FormFixTime(networkTime, *fixTime), cameraPosition);
}

}  // namespace plom
