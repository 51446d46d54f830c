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
  const auto object = SceneObject::Create("Positioning");
  _networkTime = &object->Add<NtpProvider>();
  _gnssManager = &object->Add<GnssManager>();
  _gnssManager->WaitForGnssMode();  // the mode comes from the options, which are loaded later
  _positionAccuracyManager = &object->Add<PositionAccuracyManager>();
  _antennaOffsetDetector = std::make_shared<AntennaOffsetDetector>();
  _userPositionAndRotationBuffer = std::make_shared<UserPositionAndRotationBuffer>(_networkTime.Get());
  _timeMachine = std::make_shared<TimeMachine>(_userPositionAndRotationBuffer);
  object->Add<PhoneLocator>().Init(_networkTime.Get(), _timeMachine, _antennaOffsetDetector);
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
}

// False in the mode ExternalOnly: there, the receiver always corrects the scene, so the accuracy is not rated.
bool Positions::IsAccuracyRated() const { return Main().CurrentOptions().GnssMode != GnssMode::ExternalOnly; }

void Positions::GnssModeChanged() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  TriggerEvent(IsAccuracyRated() ? MainSceneEvent::ExternalWithPrecissionGnssModeEnabled
                                 : MainSceneEvent::ExternalWithPrecissionGnssModeDisabled);
  _gnssManager->ChangeGnssMode(options.GnssMode, options.ExternalGnssProviderDetails);
  UpdateAntennaOffsetDetectorSettings();
}

// The antenna's offset depends on the source that is in use now, not on the name of its device. After the user has
// chosen another source, the old one stays in use for some seconds.
void Positions::UpdateAntennaOffsetDetectorSettings() {
  _log->LogInfo("FSM ACTION update antenna offset detector settings");
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  const auto antenna = options.AntennaPositionOffset.value_or(AntennaPositionOffset{});
  const bool isConnected = _gnssManager->GetStatus() != GnssStatus::Disconnected;
  const bool isInPhone = (isConnected ? _gnssManager->GetGnssMode() : options.GnssMode) == GnssMode::Internal;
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

// Stops rating the accuracy: in the street view, the scene is not at the user's position.
void Positions::StopGnssPositionUpdateInStreetViewMode() {
  if (IsAccuracyRated()) TriggerEvent(MainSceneEvent::ExternalWithPrecissionGnssModeDisabled);
}

void Positions::StartGnssPositionUpdateInStreetViewMode() {
  if (IsAccuracyRated()) TriggerEvent(MainSceneEvent::ExternalWithPrecissionGnssModeEnabled);
}

}  // namespace plom
