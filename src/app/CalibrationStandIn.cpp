#include "CalibrationStandIn.h"

#include "Camera.h"
#include "ExecutionContext.h"
#if __has_include("IGnssManager.h")
#include "IGnssManager.h"
#endif
#include "LogManager.h"
#include "Scene.h"
#include "Task.h"
#include "Telemetry.h"

namespace plom {

void CalibrationStandIn::OnFirstFrame() { StartRoutine(Calibrate()); }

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
  co_yield NextFrame{};
  const SceneObject& camera = Camera::Main()->Object();
  result.UserPosition = camera.Position();
  result.UserRotation = camera.Euler();
  log->LogInfoFormat("Calibrated by {0}.", result.GnssData);
  Telemetry::Instance().Send("calibration_ended");
  OnCalibrationFinished.Invoke(result);
}

}  // namespace plom
