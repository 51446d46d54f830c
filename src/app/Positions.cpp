#include "Positions.h"

#include "AppSettings.h"
#include "DeepLinkReceiver.h"
#include "FirstActiveGnssDeviceSelectionStrategy.h"
#include "GnssBridgeMessagesDispatcher.h"
#include "GnssProviderStub.h"
#include "LandscapeApiFacade.h"
#include "MainGnssProviderFactory.h"
#include "MobileMainSceneManager.h"
#include "NtpProvider.h"
#include "PlomGeoidUndulationDetector.h"
#include "Scene.h"
#include "SpareGnssProviderFactory.h"

namespace plom {

void Positions::OnCreated() {
  const auto positioningObject = SceneObject::Create("Positioning");
  _ntpProvider = &positioningObject->Add<NtpProvider>();
  _gnssManager = &positioningObject->Add<GnssManager>();
  _gnssManager->RequireModeBeforeConnection();  // connects to no source until the options with the mode are loaded
  _positionAccuracyManager = &positioningObject->Add<PositionAccuracyManager>();
  _antennaOffsetDetector = std::make_shared<AntennaOffsetDetector>();
  _userPositionAndRotationBuffer = std::make_shared<UserPositionAndRotationBuffer>(_ntpProvider.Get());
  _timeMachine = std::make_shared<TimeMachine>(_userPositionAndRotationBuffer);
  positioningObject->Add<PhoneLocator>().Init(_ntpProvider.Get(), _timeMachine, _antennaOffsetDetector);
  const AppSettings& settings = AppSettings::Instance();
  _undulationDetector = std::make_shared<PlomGeoidUndulationDetector>(
      std::make_shared<LandscapeApiFacade>(settings.BingApiKey, settings.BackendServerUrl, SessionProperties()), this);
}

void Positions::OnFirstFrame() {
  _gnssManager->Init(&SingletonOf<INotificationManager>(), std::make_shared<FirstActiveGnssDeviceSelectionStrategy>(),
                     std::make_shared<MainGnssProviderFactory>(
                         _undulationDetector, &SingletonOf<DeepLinkReceiver>().GnssDirectMessageReceived,
                         Main().Options(), _ntpProvider.Get(), std::make_shared<GnssBridgeMessagesDispatcher>()),
                     std::make_shared<SpareGnssProviderFactory>());
  _gnssManager->SetNtpProvider(_ntpProvider.Get());
  _gnssManager->OnStatusChanged.AddListener(this, [this](GnssStatus) {
    if (Main().Options()->IsOptionsLoaded()) UpdateAntennaOffsetDetectorSettings();
  });
  _gnssManager->Object().Add<GnssProviderStub>().Init(Main().Options(), _ntpProvider.Get());
  _userPositionAndRotationBuffer->StartBuffering();
}

// False in the mode ExternalOnly, because the receiver then corrects the scene all the time.
bool Positions::IsAccuracyRatingNeeded() const { return Main().CurrentOptions().GnssMode != GnssMode::ExternalOnly; }

void Positions::GnssModeChanged() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  TriggerEvent(IsAccuracyRatingNeeded() ? MainSceneEvent::ExternalWithPrecissionGnssModeEnabled
                                        : MainSceneEvent::ExternalWithPrecissionGnssModeDisabled);
  _gnssManager->ChangeGnssMode(options.GnssMode, options.ExternalGnssProviderDetails);
  UpdateAntennaOffsetDetectorSettings();
}

// Sets the antenna's offset from the phone: 0 for the phone's own antenna, otherwise the offset from the options.
// If a source is connected, uses its mode instead of the chosen one, because a newly chosen source takes some seconds
// to start.
void Positions::UpdateAntennaOffsetDetectorSettings() {
  _log->LogInfo("FSM ACTION update antenna offset detector settings");
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  const auto antennaSettings = options.AntennaPositionOffset.value_or(AntennaPositionOffset{});
  const bool isPositionSourceConnected = _gnssManager->GetStatus() != GnssStatus::Disconnected;
  const bool isAntennaInPhone =
      (isPositionSourceConnected ? _gnssManager->GetGnssMode() : options.GnssMode) == GnssMode::Internal;
  _antennaOffsetDetector->UpdateAntennaConfiguration(antennaSettings.AntennaPlacement,
                                                     isAntennaInPhone ? Vector3(0) : antennaSettings.Offset);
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

// Stops rating the accuracy, because the scene is not at the user's position while the street view is open.
void Positions::StopGnssPositionUpdateInStreetViewMode() {
  if (IsAccuracyRatingNeeded()) TriggerEvent(MainSceneEvent::ExternalWithPrecissionGnssModeDisabled);
}

void Positions::StartGnssPositionUpdateInStreetViewMode() {
  if (IsAccuracyRatingNeeded()) TriggerEvent(MainSceneEvent::ExternalWithPrecissionGnssModeEnabled);
}

}  // namespace plom
