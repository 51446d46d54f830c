/*
 * Brings an earlier position up to date by adding the camera's movement since then. The overload
 * for GNSS data finds the time of the fix and calls the other one, which looks up the camera's
 * pose at that time. Without a fix time or a pose, the position stays uncorrected.
 */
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
  const auto cameraPoseAtTime = _timeMachine->GetPositionAndRotationAtTime(time);
  if (!cameraPoseAtTime) return coordinateAtSpecifiedTime;
  const float sceneYaw = ToEuler(_sceneRootPose->GetSceneRootGlobalRotation()).y;
  // Undoes the scene's turn about the vertical axis: with a yaw of 30 degrees, the movement is
  // rotated by -30.
  const Vector3 cameraMovement = FromEuler({0, -sceneYaw, 0}) * (cameraPosition - cameraPoseAtTime->Position);
  // The latitude is needed because a degree of longitude covers fewer metres towards the poles.
  return coordinateAtSpecifiedTime + GpsUtils::ConvertMetersToGeodetic(cameraMovement.z, cameraMovement.x,
                                                                       cameraMovement.y,
                                                                       coordinateAtSpecifiedTime.Latitude);
}

GeoCoordinate LatencyCompensation::CalculateCoordinateNow(const GnssData& fix, UtcTime networkTime,
                                                          const Vector3& cameraPosition) const {
  const auto& fixTime = fix.MetaInfo.Gga.FixTime;
  if (!fixTime) return ToGeoCoordinate(fix);
  return CalculateCoordinateNow(ToGeoCoordinate(fix), FormFixTime(networkTime, *fixTime), cameraPosition);
}

}  // namespace plom
