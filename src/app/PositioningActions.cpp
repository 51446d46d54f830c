// Where the user is: the sources of positions and what corrects them.
#include "AppSettings.h"
#include "FirstActiveGnssDeviceSelectionStrategy.h"
#include "GnssBridgeMessagesDispatcher.h"
#include "LandscapeApiFacade.h"
#include "MainGnssProviderFactory.h"
#include "MobileMainSceneManager.h"
#include "NtpProvider.h"
#include "PlomGeoidUndulationDetector.h"
#include "SpareGnssProviderFactory.h"

namespace plom {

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
  _userPositionAndRotationBuffer->StartBuffering();
  _timeMachine = std::make_shared<TimeMachine>(_userPositionAndRotationBuffer, _sceneManager.Get());
}

void MobileMainSceneManager::GnssModeChanged() {
  const ApplicationOptionsViewModel options = CurrentOptions();
  TriggerEvent(options.GnssMode == GnssMode::ExternalWithPrecissionDetection
                   ? Event::ExternalWithPrecissionGnssModeEnabled
                   : Event::ExternalWithPrecissionGnssModeDisabled);
  _gnssManager->ChangeGnssMode(options.GnssMode, options.ExternalGnssProviderDetails);
}

void MobileMainSceneManager::UpdateAntennaOffsetDetectorSettings() {
  _log->LogInfo("FSM ACTION update antenna offset detector settings");
  const auto antenna = CurrentOptions().AntennaPositionOffset.value_or(AntennaPositionOffset{});
  _antennaOffsetDetector->UpdateAntennaConfiguration(antenna.AntennaPlacement, antenna.Offset);
}

void MobileMainSceneManager::ResumeAccuracyDetection() {
  _log->LogInfo("FSM ACTION Resume accuracy detection.");
  _positionAccuracyManager->ResetAccuracy();
  _positionAccuracyManager->StartAccuracyDetection();
}

void MobileMainSceneManager::PauseAccuracyDetection() {
  _log->LogInfo("FSM ACTION Pause accuracy detection.");
  _positionAccuracyManager->ResetAccuracy();
  _positionAccuracyManager->StopAccuracyDetection();
}

// Inside a panorama the user is not where he stands.
void MobileMainSceneManager::StopGnssPositionUpdateInStreetViewMode() {
  if (CurrentOptions().GnssMode == GnssMode::ExternalWithPrecissionDetection)
    TriggerEvent(Event::ExternalWithPrecissionGnssModeDisabled);
}

void MobileMainSceneManager::StartGnssPositionUpdateInStreetViewMode() {
  if (CurrentOptions().GnssMode == GnssMode::ExternalWithPrecissionDetection)
    TriggerEvent(Event::ExternalWithPrecissionGnssModeEnabled);
}

}  // namespace plom
