#include "Positions.h"

#include "AppSettings.h"
#include "Camera.h"
#include "Constants.h"
#include "DeepLinkReceiver.h"
#include "FirstActiveGnssDeviceSelectionStrategy.h"
#include "GnssBridgeMessagesDispatcher.h"
#include "GnssDataExtensions.h"
#include "GnssProviderStub.h"
#include "LandscapeApiFacade.h"
#include "LocationSensors.h"
#include "MainGnssProviderFactory.h"
#include "MobileMainSceneManager.h"
#include "NtpProvider.h"
#include "PlomGeoidUndulationDetector.h"
#include "Positioning.h"
#include "Scene.h"
#include "SpareGnssProviderFactory.h"
#include "Telemetry.h"
#include "UserLocationManager.h"

namespace plom {

void Positions::OnCreated() {
  const auto object = SceneObject::Create("Positioning");
  _networkTime = &object->Add<NtpProvider>();
  _gnssManager = &object->Add<GnssManager>();
  _gnssManager->WaitForGnssMode();  // the options tell it
  _positionAccuracyManager = &object->Add<PositionAccuracyManager>();
  _antennaOffsetDetector = std::make_shared<AntennaOffsetDetector>();
  _userPositionAndRotationBuffer = std::make_shared<UserPositionAndRotationBuffer>(_networkTime.Get());
  _timeMachine = std::make_shared<TimeMachine>(_userPositionAndRotationBuffer, &SingletonOf<SceneManager>());
  _positionAccuracyManager->Init(_timeMachine, _antennaOffsetDetector);
  const AppSettings& settings = AppSettings::Instance();
  _undulationDetector = std::make_shared<PlomGeoidUndulationDetector>(
      std::make_shared<LandscapeApiFacade>(settings.BingApiKey, settings.BackendServerUrl, SessionProperties()), this);
}

void Positions::OnFirstFrame() {
  _gnssManager->Init(&SingletonOf<INotificationManager>(), std::make_shared<FirstActiveGnssDeviceSelectionStrategy>(),
                     std::make_shared<MainGnssProviderFactory>(
                         _undulationDetector, &SingletonOf<DeepLinkReceiver>().GnssDirectMessageReceived,
                         Main().Options(), _networkTime.Get(), std::make_shared<GnssBridgeMessagesDispatcher>()),
                     std::make_shared<SpareGnssProviderFactory>());
  _gnssManager->SetNetworkTime(_networkTime.Get());
  _gnssManager->OnStatusChanged.AddListener(this, [this](GnssStatus) {
    if (Main().Options()->IsOptionsLoaded()) UpdateAntennaOffsetDetectorSettings();
  });
  _gnssManager->Object().Add<GnssProviderStub>().Init(Main().Options(), _networkTime.Get());
  _userPositionAndRotationBuffer->StartBuffering();
  StartLocationLog();
}

void Positions::GnssModeChanged() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  TriggerEvent(options.GnssMode == GnssMode::ExternalWithPrecissionDetection
                   ? MainSceneEvent::ExternalWithPrecissionGnssModeEnabled
                   : MainSceneEvent::ExternalWithPrecissionGnssModeDisabled);
  _gnssManager->ChangeGnssMode(options.GnssMode, options.ExternalGnssProviderDetails);
  UpdateAntennaOffsetDetectorSettings();
}

// The former source is heard for some seconds after another one was chosen.
void Positions::UpdateAntennaOffsetDetectorSettings() {
  _log->LogInfo("FSM ACTION update antenna offset detector settings");
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  const auto antenna = options.AntennaPositionOffset.value_or(AntennaPositionOffset{});
  const GnssStatus status = _gnssManager->GetStatus();
  const bool isInPhone = status == GnssStatus::Disconnected ? options.GnssMode == GnssMode::Internal
                                                            : status == GnssStatus::ConnectedInternal;
  _antennaOffsetDetector->UpdateAntennaConfiguration(antenna.AntennaPlacement, isInPhone ? Vector3(0) : antenna.Offset);
}

void Positions::ResumeAccuracyDetection() {
  _log->LogInfo("FSM ACTION Resume accuracy detection.");
  _positionAccuracyManager->ResetAccuracy();
  _positionAccuracyManager->StartAccuracyDetection();
}

void Positions::PauseAccuracyDetection() {
  _log->LogInfo("FSM ACTION Pause accuracy detection.");
  _positionAccuracyManager->ResetAccuracy();
  _positionAccuracyManager->StopAccuracyDetection();
}

// Inside a panorama the user is not where he stands.
void Positions::StopGnssPositionUpdateInStreetViewMode() {
  if (Main().CurrentOptions().GnssMode == GnssMode::ExternalWithPrecissionDetection)
    TriggerEvent(MainSceneEvent::ExternalWithPrecissionGnssModeDisabled);
}

void Positions::StartGnssPositionUpdateInStreetViewMode() {
  if (Main().CurrentOptions().GnssMode == GnssMode::ExternalWithPrecissionDetection)
    TriggerEvent(MainSceneEvent::ExternalWithPrecissionGnssModeEnabled);
}

// ---- what the organisation and the log learn of the user's place ----

void Positions::StartLocationLog() {
  StartTimer("LogUserLocation", _timeRepeatRateLogUserLocation, _timeRepeatRateLogUserLocation,
             [this] { LogUserLocation(); });
}

void Positions::LogUserLocation() {
  constexpr float USER_LOCATION_THROTTLE = 0.3f;                        // metres
  if (Main().CurrentState() == MainSceneState::Authentication) return;  // nobody to follow
  const Vector3 position = Camera::Main()->Object().Position();
  const bool hasMoved = glm::distance(position, _previousLoggedUserLocation) >= USER_LOCATION_THROTTLE;
  if (!hasMoved && !_log->IsTraceEnabled()) return;
  _previousLoggedUserLocation = position;
  Telemetry::Instance().Send(Constants::TelemetryEvents::USER_LOCATION, GetUserLocationInformation(DescribeLocation()));
}

void Positions::ChangeTimeRate() {
  constexpr double USUAL = 1, OFTEN = 0.3;  // seconds
  _timeRepeatRateLogUserLocation = _timeRepeatRateLogUserLocation == USUAL ? OFTEN : USUAL;
  StartLocationLog();
}

void Positions::WriteGnssDataToLog() {
  const LogPtr log = LogManager::GetLogger("GnssInfoLogController");
  const LocationReport report = DescribeLocation();
  log->LogInfoFormat("Used gnss device '{0}' id '{1}' status '{2}'", report.Device.Name, report.Device.Id,
                     _gnssManager->GetStatus());
  std::vector<std::string> entries;
  for (const auto& [key, value] : GetUserLocationInformation(report)) entries.push_back(key + ": " + value);
  log->LogInfo("Gnss data meta info: " + Join(entries, "| "));
  const auto& service = CurrentPositioning().LocationService;
  const LocationReading inner = service ? service->LastReading() : LocationReading{};
  log->LogInfoFormat("Inner devise coordinates if any (for comparing): Lat: {0}; Lng: {1}; Alt: {2};", inner.Latitude,
                     inner.Longitude, inner.Altitude);
}

LocationReport Positions::DescribeLocation() const {
  const ApplicationOptionsViewModel options =
      Main().Options()->IsOptionsLoaded() ? Main().CurrentOptions() : ApplicationOptionsViewModel();
  const UserLocationManager& user = SingletonOf<UserLocationManager>();
  LocationReport report{.WorldPosition = Camera::Main()->Object().Position(),
                        .Heading = user.GetUserRotation(),
                        .CompassHeading = _gnssManager->GetCurrentCompassTrueHeading(),
                        .UserLocation = user.GetUserLocation(),
                        .Fix = _gnssManager->ReadGnss(),
                        .Device = _gnssManager->GetConnectedDevice(),
                        .GnssMode = options.GnssMode,
                        .AntennaPositionOffset = options.AntennaPositionOffset.value_or(AntennaPositionOffset{})};
  report.FixAtTheUser =
      CalculatePhoneNow(report.Fix, *_timeMachine, *_antennaOffsetDetector, Camera::Main()->Object(), report.Heading);
  return report;
}

}  // namespace plom
