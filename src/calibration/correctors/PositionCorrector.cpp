#include "PositionCorrector.h"

#include "GpsUtils.h"
#include "LogManager.h"

namespace plom {

PositionCorrector::PositionCorrector(std::shared_ptr<ITimeMachine> timeMachine,
                                     std::shared_ptr<IAntennaOffsetDetector> antennaOffsetDetector,
                                     IUserLocationManager* userLocationManager, ISceneManager* sceneManager,
                                     INtpProvider* ntpProvider)
    : GnssCorrector(std::move(timeMachine), std::move(antennaOffsetDetector), userLocationManager, sceneManager,
                    ntpProvider, LogManager::GetLogger<PositionCorrector>()) {}

void PositionCorrector::Correct(const GnssData& gnssData, float timing, bool isDistanceThresholdEnabled,
                                PositionCorrectionMode mode) {
  constexpr float MOVEMENT_POSITION_ERROR_THRESHOLD_METERS = 0.1f, STAY_POSITION_ERROR_THRESHOLD_METERS = 0.04f;
  if (!gnssData.IsValid() || !IsDue(gnssData, timing, isDistanceThresholdEnabled, mode)) return;

  const GeoCoordinate newUserLocation = FindUser(gnssData);
  const double error = GpsUtils::GetDistance(_userLocationManager->GetUserLocation(), newUserLocation);
  const bool isStaying = IsUserStay(gnssData);
  if (error < (isStaying ? STAY_POSITION_ERROR_THRESHOLD_METERS : MOVEMENT_POSITION_ERROR_THRESHOLD_METERS))
    return _log->LogTraceFormat("Update position skipped due to {0} threshold", isStaying ? "stay" : "move");

  BeforeStartCorrection.Invoke();
  LogStart("Position", gnssData);
  if (error > _sceneManager->GetPlacemarksLoadingRadius())
    ReloadSceneRequested.Invoke(newUserLocation);
  else
    AllignPlacemarksRoot(newUserLocation);
  PositionCorrected.Invoke();
  NoteCorrection();
}

// The camera comes to stand as far east and north of the scene's origin as the user does on the Earth.
void PositionCorrector::AllignPlacemarksRoot(const GeoCoordinate& currentUserGeoCoordinate) {
  const GeoCoordinate origin = _userLocationManager->GetOriginLocation();
  const Enu user = GpsUtils::GeodeticToEnu(currentUserGeoCoordinate.Latitude, currentUserGeoCoordinate.Longitude, 0,
                                           origin.Latitude, origin.Longitude, 0);
  const Vector3 toOrigin = _sceneManager->GetSceneRootGlobalRotation() * Vector3(-user.East, 0, -user.North);
  _sceneManager->SetSceneRootHorizontalPosition(_camera->Position() + toOrigin);
  _log->LogTraceFormat("Current user location from source {0}, calculated {1}",
                       currentUserGeoCoordinate.IgnoreAltitude(), _userLocationManager->GetUserLocation());
}

}  // namespace plom
