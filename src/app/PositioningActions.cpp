// Where the user is: the sources of positions and what corrects them.
#include "AppSettings.h"
#include "Camera.h"
#include "Constants.h"
#include "FirstActiveGnssDeviceSelectionStrategy.h"
#include "GnssBridgeMessagesDispatcher.h"
#include "LandscapeApiFacade.h"
#include "LocationSensors.h"
#include "MainGnssProviderFactory.h"
#include "MobileMainSceneManager.h"
#include "NtpProvider.h"
#include "PlomGeoidUndulationDetector.h"
#include "Positioning.h"
#include "SpareGnssProviderFactory.h"
#include "Telemetry.h"
#include "UserLocationManager.h"

namespace plom {

// Builds the objects in the order in which they need each other: the network clock comes before
// the provider factory and the pose buffer, which receive its address, and the buffer before the
// time machine that reads from it. The deep link receiver is dereferenced here, so it must be set
// before this call.
void MobileMainSceneManager::BuildPositioning() {
  const AppSettings& settings = AppSettings::Instance();
  const auto object = SceneObject::Create("Positioning");
  auto& networkTime = object->Add<NtpProvider>();
  _gnssManager = &object->Add<GnssManager>();
  _positionAccuracyManager = &object->Add<PositionAccuracyManager>();

  const auto geoid = std::make_shared<PlomGeoidUndulationDetector>(
      std::make_shared<LandscapeApiFacade>(settings.BingApiKey, settings.BackendServerUrl, SessionProperties()), this);
  _gnssManager->Init(_notificationManager.Get(), std::make_shared<FirstActiveGnssDeviceSelectionStrategy>(),
                     std::make_shared<MainGnssProviderFactory>(geoid, &_deepLinkReceiver->GnssDirectMessageReceived,
                                                               _applicationOptionsManager, &networkTime,
                                                               std::make_shared<GnssBridgeMessagesDispatcher>()),
                     std::make_shared<SpareGnssProviderFactory>());

  _antennaOffsetDetector = std::make_shared<AntennaOffsetDetector>();
  _userPositionAndRotationBuffer = std::make_shared<UserPositionAndRotationBuffer>(&networkTime);
  // Buffering begins during the setup, so poses are collected before anything asks the time
  // machine for them.
  _userPositionAndRotationBuffer->StartBuffering();
  _timeMachine = std::make_shared<TimeMachine>(_userPositionAndRotationBuffer, _sceneManager.Get());
}

void MobileMainSceneManager::GnssModeChanged() {
  const ApplicationOptionsViewModel options = CurrentOptions();
  // Only ExternalWithPrecissionDetection sends the enabling event; every other mode sends the
  // disabling one. The event is triggered before the manager is told to change its source.
  TriggerEvent(options.GnssMode == GnssMode::ExternalWithPrecissionDetection
                   ? Event::ExternalWithPrecissionGnssModeEnabled
                   : Event::ExternalWithPrecissionGnssModeDisabled);
  _gnssManager->ChangeGnssMode(options.GnssMode, options.ExternalGnssProviderDetails);
}

void MobileMainSceneManager::UpdateAntennaOffsetDetectorSettings() {
  _log->LogInfo("FSM ACTION update antenna offset detector settings");
  // Without stored antenna settings a default AntennaPositionOffset is applied, so that values
  // from earlier settings do not stay in the detector.
  const auto antenna = CurrentOptions().AntennaPositionOffset.value_or(AntennaPositionOffset{});
  _antennaOffsetDetector->UpdateAntennaConfiguration(antenna.AntennaPlacement, antenna.Offset);
}

void MobileMainSceneManager::ResumeAccuracyDetection() {
  _log->LogInfo("FSM ACTION Resume accuracy detection.");
  // Resets before starting, so that the new detection does not build on the accuracy from before
  // the pause.
  _positionAccuracyManager->ResetAccuracy();
  _positionAccuracyManager->StartAccuracyDetection();
}

void MobileMainSceneManager::PauseAccuracyDetection() {
  _log->LogInfo("FSM ACTION Pause accuracy detection.");
  // Resets here as well, so that an old accuracy does not remain in use while detection is
  // stopped.
  _positionAccuracyManager->ResetAccuracy();
  _positionAccuracyManager->StopAccuracyDetection();
}

// Inside a panorama the user is not where he stands.
void MobileMainSceneManager::StopGnssPositionUpdateInStreetViewMode() {
  // The other modes need no event, because GnssModeChanged() has sent the disabling one for them.
  // The mode of the GNSS manager itself is left as it is.
  if (CurrentOptions().GnssMode == GnssMode::ExternalWithPrecissionDetection)
    TriggerEvent(Event::ExternalWithPrecissionGnssModeDisabled);
}

void MobileMainSceneManager::StartGnssPositionUpdateInStreetViewMode() {
  // Uses the same condition as the stop method, so leaving the panorama enables only what entering
  // it disabled.
  if (CurrentOptions().GnssMode == GnssMode::ExternalWithPrecissionDetection)
    TriggerEvent(Event::ExternalWithPrecissionGnssModeEnabled);
}

// ---- what the organisation and the log learn of the user's place ----

void MobileMainSceneManager::StartLocationLog() {
  // The rate serves both as the first delay and as the interval, so the first entry comes one full
  // interval after the start.
  StartTimer("LogUserLocation", _timeRepeatRateLogUserLocation, _timeRepeatRateLogUserLocation,
             [this] { LogUserLocation(); });
}

void MobileMainSceneManager::LogUserLocation() {
  constexpr float USER_LOCATION_THROTTLE = 0.3f;  // metres
  if (CurrentState() == State::Authentication) return;  // nobody to follow
  const Vector3 position = Camera::Main()->Object().Position();
  // Measures from the last place that was sent, not from the last tick, so slow movement adds up.
  // Two steps of 0.2 m in one direction give 0.2 m, which is skipped, and then 0.4 m, which is
  // sent.
  const bool hasMoved = glm::distance(position, _previousLoggedUserLocation) >= USER_LOCATION_THROTTLE;
  // With tracing enabled the place is sent at every tick, even if the user stands still.
  if (!hasMoved && !_log->IsTraceEnabled()) return;
  _previousLoggedUserLocation = position;
  Telemetry::Instance().Send(Constants::TelemetryEvents::USER_LOCATION, GetUserLocationInformation(DescribeLocation()));
}

void MobileMainSceneManager::ChangeTimeRate() {
  constexpr double USUAL = 1, OFTEN = 0.3;  // seconds
  // Switches between the two rates: 1 becomes 0.3, and anything else becomes 1. The exact
  // comparison works because 1 has an exact floating-point form.
  _timeRepeatRateLogUserLocation = _timeRepeatRateLogUserLocation == USUAL ? OFTEN : USUAL;
  // The interval is handed over when the timer is started, so a new rate needs a new start.
  StartLocationLog();
}

void MobileMainSceneManager::WriteGnssDataToLog() {
  const LogPtr log = LogManager::GetLogger("GnssInfoLogController");
  // Both the device line and the meta info below come from this one report, so they describe the
  // same moment.
  const LocationReport report = DescribeLocation();
  log->LogInfoFormat("Used gnss device '{0}' id '{1}' status '{2}'", report.Device.Name, report.Device.Id,
                     _gnssManager->GetStatus());
  std::vector<std::string> entries;
  for (const auto& [key, value] : GetUserLocationInformation(report)) entries.push_back(key + ": " + value);
  log->LogInfo("Gnss data meta info: " + Join(entries, "| "));
  const auto& service = CurrentPositioning().LocationService;
  // Takes the last known reading instead of waiting for a new one. Without a location service, the
  // values of a default LocationReading are logged.
  const LocationReading inner = service ? service->LastReading() : LocationReading{};
  log->LogInfoFormat("Inner devise coordinates if any (for comparing): Lat: {0}; Lng: {1}; Alt: {2};", inner.Latitude,
                     inner.Longitude, inner.Altitude);
}

LocationReport MobileMainSceneManager::DescribeLocation() const {
  // Reads the options only once they are loaded and uses defaults until then, so a report can be
  // made during startup.
  const ApplicationOptionsViewModel options =
      _applicationOptionsManager->IsOptionsLoaded() ? CurrentOptions() : ApplicationOptionsViewModel();
  LocationReport report{.WorldPosition = Camera::Main()->Object().Position(),
                        .Heading = _userLocationManager->GetUserRotation(),
                        .CompassHeading = _gnssManager->GetCurrentCompassTrueHeading(),
                        .UserLocation = _userLocationManager->GetUserLocation(),
                        .Fix = _gnssManager->ReadGnss(),
                        .Device = _gnssManager->GetConnectedDevice(),
                        .GnssMode = options.GnssMode,
                        .AntennaPositionOffset = options.AntennaPositionOffset.value_or(AntennaPositionOffset{})};
  // The fix belongs to the antenna, not to the user. The offset between them turns with the user,
  // so the detector needs the heading of the same report to find the user's own coordinate.
  const GeoCoordinate antenna(report.Fix.Latitude, report.Fix.Longitude, report.Fix.Altitude);
  report.FixAtTheUser = _antennaOffsetDetector->ApplyOffset(antenna, report.Heading);
  return report;
}

}  // namespace plom
