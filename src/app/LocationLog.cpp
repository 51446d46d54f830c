/*
 * Builds a snapshot of the user's location and the newest fix, and passes it on in two ways. A
 * repeating timer sends it to telemetry once the camera has moved far enough since the last
 * report, and a separate request writes it to the log. Both ways turn the snapshot into the same
 * keys and texts. The first frame must come first, because it stores the GNSS manager that each
 * snapshot reads.
 */
#include "LocationLog.h"

#include "Camera.h"
#include "Constants.h"
#include "GnssDataExtensions.h"
#include "GnssManager.h"
#include "LocationSensors.h"
#include "MobileMainSceneManager.h"
#include "Panorama.h"
#include "Positioning.h"
#include "Positions.h"
#include "Scene.h"
#include "Telemetry.h"
#include "UserLocationManager.h"

namespace plom {

void LocationLog::OnFirstFrame() {
  _gnssManager = &SingletonOf<GnssManager>();
  Start();
}

void LocationLog::Start() {
  StartTimer("LogUserLocation", _timeRepeatRateLogUserLocation, _timeRepeatRateLogUserLocation,
             [this] { LogUserLocation(); });
}

void LocationLog::LogUserLocation() {
  constexpr float USER_LOCATION_THROTTLE = 0.3f;                        // metres; ignores shorter movements
  if (Main().CurrentState() == MainSceneState::Authentication) return;  // no user is signed in
  const Vector3 cameraPosition = Camera::Main()->Object().Position();
  // Compares with the place of the last sent report, not of the last timer call, so slow steps add
  // up: after 0.2 m nothing is sent, but after another 0.2 m in the same direction the distance is
  // 0.4 m.
  const bool hasUserMoved = glm::distance(cameraPosition, _previousLoggedUserLocation) >= USER_LOCATION_THROTTLE;
  // With trace logging, reports are sent even while the user stands still.
  if (!hasUserMoved && !_log->IsTraceEnabled()) return;
  _previousLoggedUserLocation = cameraPosition;
  Telemetry::Instance().Send(Constants::TelemetryEvents::USER_LOCATION,
                             GetUserLocationInformation(CreateLocationReport()));
}

void LocationLog::ChangeTimeRate() {
  constexpr double NORMAL_REPORT_PERIOD = 1, SHORT_REPORT_PERIOD = 0.3;  // seconds between two reports of the location
  // The field holds only these two constants, so the exact comparison of doubles works: 1 becomes
  // 0.3, and 0.3 becomes 1.
  _timeRepeatRateLogUserLocation =
      _timeRepeatRateLogUserLocation == NORMAL_REPORT_PERIOD ? SHORT_REPORT_PERIOD : NORMAL_REPORT_PERIOD;
  // The timer was started with the old period, so it is started again under the same name.
  Start();
}

void LocationLog::WriteGnssDataToLog() {
  const LogPtr gnssLog = LogManager::GetLogger("GnssInfoLogController");
  const LocationReport report = CreateLocationReport();
  gnssLog->LogInfoFormat("Used gnss device '{0}' id '{1}' status '{2}'", report.Device.Name, report.Device.Id,
                         _gnssManager->GetStatus());
  std::vector<std::string> entries;
  for (const auto& [key, value] : GetUserLocationInformation(report)) entries.push_back(key + ": " + value);
  gnssLog->LogInfo("Gnss data meta info: " + Join(entries, "| "));
  const auto& locationService = CurrentPositioning().LocationService;
  // Without a location service, the log shows a default reading, not a measurement.
  const LocationReading phoneLocation = locationService ? locationService->LastReading() : LocationReading{};
  gnssLog->LogInfoFormat("Inner devise coordinates if any (for comparing): Lat: {0}; Lng: {1}; Alt: {2};",
                         phoneLocation.Latitude, phoneLocation.Longitude, phoneLocation.Altitude);
}

LocationReport LocationLog::CreateLocationReport() const {
  // Before the options are loaded, the report carries the default mode and antenna offset.
  const ApplicationOptionsViewModel options =
      Main().Options()->IsOptionsLoaded() ? Main().CurrentOptions() : ApplicationOptionsViewModel();
  const UserLocationManager& userLocationManager = SingletonOf<UserLocationManager>();
  // In a panorama, the scene is not at the user's real location.
  const bool isInPanorama = Main().Allows(Activity::ViewingRemotePlace);
  LocationReport report{.WorldPosition = Camera::Main()->Object().Position(),
                        .Heading = userLocationManager.GetUserRotation(),
                        .CompassHeading = _gnssManager->GetCurrentCompassTrueHeading(),
                        .UserLocation = isInPanorama ? SingletonOf<Panorama>().ActualUserLocation()
                                                     : userLocationManager.GetUserLocation(),
                        .Fix = _gnssManager->ReadGnss(),
                        .Device = _gnssManager->GetConnectedDevice(),
                        .GnssMode = options.GnssMode,
                        .AntennaPositionOffset = options.AntennaPositionOffset.value_or(AntennaPositionOffset{})};
  // Uses the fix and heading stored above instead of reading them again, so this location matches
  // the values sent beside it.
  report.PhoneLocationByFix =
      SingletonOf<Positions>().GetAntennaOffsetDetector()->ApplyOffset(ToGeoCoordinate(report.Fix), report.Heading);
  return report;
}

}  // namespace plom
