#include "CalibrationStandIn.h"

#include "ArSession.h"
#include "Camera.h"
#include "Clock.h"
#include "ExecutionContext.h"
#if __has_include("IGnssManager.h")
#include "IGnssManager.h"
#endif
#include "INotificationManager.h"
#include "Localisation.h"
#include "LogManager.h"
#include "Phone.h"
#include "Scene.h"
#include "Task.h"
#include "Telemetry.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

// Metres of the camera above the floor that tracking has found below it.
std::optional<float> HeightAboveFloor() {
  constexpr float LOWEST = 0.05f, HIGHEST = 2.5f;  // no one holds a phone beyond
  const Vector3 camera = Camera::Main()->Object().Position();
  for (const ArHit& hit : CurrentPhone().Ar->CastRay(camera, -UP))
    if (hit.Kind == ArHitKind::PlaneWithinBoundary && hit.DistanceMetres > LOWEST && hit.DistanceMetres < HIGHEST)
      return hit.DistanceMetres;
  return std::nullopt;
}

}  // namespace

void CalibrationStandIn::OnFirstFrame() { StartRoutine(Calibrate()); }

Routine CalibrationStandIn::FindUserHeight() {
  CurrentPhone().Ar->SetPlaneDetection(true);
  const double limit = CurrentClock().MonotonicSeconds() + GROUND_TIMEOUT_SECONDS;
  while (!HeightAboveFloor() && CurrentClock().MonotonicSeconds() < limit) co_yield NextFrame{};
  if (const auto height = HeightAboveFloor()) {
    SingletonOf<UserLocationManager>().SetUserHeight(*height);
    SingletonOf<INotificationManager>().ShowNotification(NotificationType::Success,
                                                         Localise("SystemMessages/autodetect_height_success"));
  }
}

Routine CalibrationStandIn::Calibrate() {
  const LogPtr log = LogManager::GetLogger<CalibrationStandIn>();
  Telemetry::Instance().Send("calibration_started");
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  CalibrationResult result;
  result.GnssData.Location = GeoCoordinate(company->DefaultLatitude, company->DefaultLongitude);
#if __has_include("IGnssManager.h")
  if (auto* gnss = FindComponent<IGnssManager>()) {
    const auto reading = AsTask<GnssData>(gnss->ReadGnssWithTimeout(FIX_TIMEOUT_SECONDS));
    co_yield reading.Run();
    if (!reading.IsFaulted() && reading.Result().IsValid()) {
      const GnssData fix = reading.Result();
      result.GnssData.Location = GeoCoordinate(fix.Latitude, fix.Longitude);
      result.GnssData.Accuracy = fix.MetaInfo.HorizontalAccuracyOrStub();
    } else {
      log->LogWarning("There is no valid position: the company's default place is used.");
    }
  }
  if (auto* compass = FindComponent<ICompassManager>()) result.GnssData.Azimuth = compass->GetCurrentCompassTrueHeading();
#endif
  co_yield FindUserHeight();
  const SceneObject& camera = Camera::Main()->Object();
  result.UserPosition = camera.Position();
  result.UserRotation = camera.Euler();
  log->LogInfoFormat("Calibrated by {0}.", result.GnssData);
  Telemetry::Instance().Send("calibration_ended");
  OnCalibrationFinished.Invoke(result);
}

}  // namespace plom
