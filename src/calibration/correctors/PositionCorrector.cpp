/*
 * Decides if a fix may change the user's position, and then makes the change. Correct() lets a fix
 * pass only if a correction is due, if the fix is good enough compared with the scene, and if the
 * error is large enough. AllignPlacemarksRoot() then moves the scene or the camera, or listeners
 * are asked to reload the scene. StoreLastCorrection() has to come last, after a change or a
 * request to reload.
 */
#include "PositionCorrector.h"

#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "LogManager.h"

namespace plom {

PositionCorrector::PositionCorrector(std::shared_ptr<ITimeMachine> timeMachine,
                                     IUserLocationManager* userLocationManager, ISceneManager* sceneManager,
                                     INtpProvider* ntpProvider)
    : GnssCorrector(std::move(timeMachine), userLocationManager, sceneManager, ntpProvider,
                    LogManager::GetLogger<PositionCorrector>()) {}

void PositionCorrector::Correct(const GnssData& gnssData, float timing, bool isDistanceThresholdEnabled,
                                PositionCorrectionMode mode) {
  constexpr float MOVEMENT_POSITION_ERROR_THRESHOLD_METERS = 0.1f, STAY_POSITION_ERROR_THRESHOLD_METERS = 0.04f;
  if (!gnssData.IsValid() || !IsCorrectionDue(gnssData, timing, isDistanceThresholdEnabled, mode)) return;

  // The checks below use this location, which includes the time and antenna offsets, and not the
  // raw position of the fix.
  const GeoCoordinate userLocationByFix = FindUserLocation(gnssData);
  const double positionError = GpsUtils::GetDistance(_userLocationManager->GetUserLocation(), userLocationByFix);
  const bool isSceneFarAway = positionError > _sceneManager->GetPlacemarksLoadingRadius();
  if (!isSceneFarAway || _trackingWatch->IsTrackingLost()) PositionMeasured.Invoke();
  // The last argument names the two horizontal axes, because this corrector leaves heights alone.
  // After a fix accurate to 0.02 m, one accurate to 0.3 m is refused if it differs from the scene
  // by 0.9 m, but accepted at 1.3 m.
  if (!TryAcceptFix(gnssData, userLocationByFix, gnssData.MetaInfo.HorizontalAccuracyOrStub(), RIGHT + FORWARD))
    return _log->LogTrace("Update position skipped as the scene is more exact");
  const bool isUserStaying = IsUserStay(gnssData);
  // Returns without StoreLastCorrection(), so an ignored error does not count as a correction.
  if (positionError < (isUserStaying ? STAY_POSITION_ERROR_THRESHOLD_METERS : MOVEMENT_POSITION_ERROR_THRESHOLD_METERS))
    return _log->LogTraceFormat("Update position skipped due to {0} threshold", isUserStaying ? "stay" : "move");

  BeforeStartCorrection.Invoke();
  LogCorrectionStart("Position", gnssData);
  _log->LogTraceFormat("Location from gnss {0} after time offset {1}, after antenna offset {2}",
                       ToGeoCoordinate(gnssData), FindAntennaLocation(gnssData), userLocationByFix);
  // If tracking is lost and the user is far away, both steps run: the camera is moved first, and
  // then the reload is requested.
  if (!isSceneFarAway || _trackingWatch->IsTrackingLost()) AllignPlacemarksRoot(userLocationByFix);
  if (isSceneFarAway) ReloadSceneRequested.Invoke(userLocationByFix);
  PositionCorrected.Invoke();
  StoreLastCorrection();
}

// Moves the scene so that the camera is at these coordinates. While tracking is lost, moves the camera instead.
void PositionCorrector::AllignPlacemarksRoot(const GeoCoordinate& currentUserGeoCoordinate) {
  _log->LogTraceFormat("Start AllignPlacemarksRoot with parameters: currentUserGeoCoordinate = {0}",
                       currentUserGeoCoordinate);
  const GeoCoordinate originLocation = _userLocationManager->GetOriginLocation();
  const Enu originToUser =
      GpsUtils::GeodeticToEnu(currentUserGeoCoordinate.Latitude, currentUserGeoCoordinate.Longitude, 0,
                              originLocation.Latitude, originLocation.Longitude, 0);
  // With an unrotated scene, a user 3 m east and 4 m north of the origin, and the camera at x = 10
  // and z = 20, the root belongs at x = 7 and z = 16.
  const Vector3 userToOrigin =
      _sceneManager->GetSceneRootGlobalRotation() * Vector3(-originToUser.East, 0, -originToUser.North);
  const Vector3 newRootPosition = _camera->Position() + userToOrigin;
  // The camera moves by the opposite of the root's shift, which gives the same position relative
  // to the scene. If the root would have to move by +7 m along x, the camera moves by -7 m.
  if (_trackingWatch->IsTrackingLost())
    MoveCameraAlongGround(_sceneManager->GetSceneRootPosition() - newRootPosition);
  else
    _sceneManager->MoveAlongGround([&] { _sceneManager->SetSceneRootHorizontalPosition(newRootPosition); });

  constexpr double TOLERANCE_METERS = 0.1;
  const GeoCoordinate expectedLocation = currentUserGeoCoordinate.IgnoreAltitude();
  // Read back after the move, only for the log. A difference changes nothing.
  const GeoCoordinate calculatedLocation = _userLocationManager->GetUserLocation().IgnoreAltitude();
  _log->LogTraceFormat("Current user location from source {0}, calculated {1}, is equal {2}", expectedLocation,
                       calculatedLocation, expectedLocation.Equals(calculatedLocation, TOLERANCE_METERS));
  _log->LogTraceFormat("Set root to ({0:F2}, {1:F2})", newRootPosition.x, newRootPosition.z);
}

// Moves the camera horizontally by this vector, and keeps the camera's height above the ground.
void PositionCorrector::MoveCameraAlongGround(const Vector3& shift) {
  // Must be read before the shift, because the terrain may have another height at the new place.
  // If the camera was 1.5 m above the terrain and is 1.2 m above it after the shift, it is raised
  // by 0.3 m.
  const float heightAboveGround = _sceneManager->HeightAboveTerrain(_camera->Position());
  _trackingWatch->ShiftCamera({shift.x, 0, shift.z});
  _trackingWatch->ShiftCamera(UP * (heightAboveGround - _sceneManager->HeightAboveTerrain(_camera->Position())));
}

}  // namespace plom
