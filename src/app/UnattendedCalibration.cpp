#include "UnattendedCalibration.h"

#include "Camera.h"
#include "Clock.h"
#include "Constants.h"
#include "IArPlaneDetector.h"
#include "IGnssManager.h"
#include "LocateUser.h"
#include "LocationSensors.h"
#include "LogManager.h"
#include "PhoneLocator.h"
#include "Positioning.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Task.h"
#include "Telemetry.h"
#include "TrackingWatch.h"

namespace plom {

void UnattendedCalibration::OnFirstFrame() { StartRoutine(Calibrate()); }

Routine UnattendedCalibration::WaitForGround() {
  const auto measureCameraHeight = [] {
    return SingletonOf<IArPlaneDetector>().GetSpatialHeightInPoint(Camera::Main()->Object().Position());
  };
  const double stopWaitingAt = CurrentClock().MonotonicSeconds() + GROUND_TIMEOUT_SECONDS;
  while (measureCameraHeight() == 0 && CurrentClock().MonotonicSeconds() < stopWaitingAt) co_yield NextFrame{};
}

// Yields the compass heading. The first request only switches the compass on. The second one needs the location
// service.
RoutineOf<float> UnattendedCalibration::ReadCompassHeading() {
  auto& compass = SingletonOf<ICompassManager>();
  compass.GetCurrentCompassTrueHeading();
  const auto& locationService = CurrentPositioning().LocationService;
  const double stopWaitingAt = CurrentClock().MonotonicSeconds() + COMPASS_TIMEOUT_SECONDS;
  const auto isServiceStarting = [&] {
    return locationService && locationService->Status() == LocationServiceStatus::Initializing;
  };
  while (isServiceStarting() && CurrentClock().MonotonicSeconds() < stopWaitingAt) co_yield NextFrame{};
  co_yield compass.GetCurrentCompassTrueHeading();
}

Routine UnattendedCalibration::Calibrate() {
  const LogPtr log = LogManager::GetLogger<UnattendedCalibration>();
  Telemetry::Instance().Send(Constants::TelemetryEvents::CALIBRATION_START);
  CalibrationResult calibrationResult;
  GnssData fix;
  do {  // reads fix and heading again if tracking is lost at the end
    while (SingletonOf<TrackingWatch>().IsTrackingPending()) co_yield NextFrame{};
    const auto fixTask = AsTask(SingletonOf<IGnssManager>().ReadGnssWithTimeout(FIX_TIMEOUT_SECONDS));
    co_yield fixTask.Run();
    fix = fixTask.IsFaulted() ? GnssData() : fixTask.Result();
    const double nextFixDeadline = CurrentClock().MonotonicSeconds() + NEXT_FIX_TIMEOUT_SECONDS;
    while (fix.IsValid() && fix.MeasuredAt < SingletonOf<TrackingWatch>().TrackedSince() &&
           CurrentClock().MonotonicSeconds() < nextFixDeadline) {
      co_yield NextFrame{};
      fix = SingletonOf<IGnssManager>().ReadGnss();
    }
    const auto headingTask = AsTask(ReadCompassHeading());
    co_yield headingTask.Run();
    calibrationResult.GnssData.Azimuth = headingTask.Result();
  } while (SingletonOf<TrackingWatch>().IsTrackingPending());
  // Stores the camera's pose now, because the user may walk on until the ground is found.
  const SceneObject& camera = Camera::Main()->Object();
  calibrationResult.UserPosition = camera.Position();
  calibrationResult.UserRotation = camera.Euler();
  if (fix.IsValid()) {
    calibrationResult.GnssData.Location =
        SingletonOf<PhoneLocator>().LocatePhone(fix, calibrationResult.GnssData.Azimuth).IgnoreAltitude();
    calibrationResult.GnssData.Accuracy = fix.MetaInfo.HorizontalAccuracyOrStub();
  } else {
    const LocationEstimate locationEstimate = LocateUser();
    calibrationResult.GnssData.Location = locationEstimate.Position.IgnoreAltitude();
    calibrationResult.IsPositionReliable = locationEstimate.Source != LocationSource::None;
    log->LogWarningFormat("There is no valid fix. Source of the position: {0}.", locationEstimate.Source);
  }
  co_yield WaitForGround();
  log->LogInfoFormat("Calibrated by {0}.", calibrationResult.GnssData);
  Telemetry::Instance().Send(Constants::TelemetryEvents::CALIBRATION_END);
  OnCalibrationFinished.Invoke(calibrationResult);
}

}  // namespace plom
