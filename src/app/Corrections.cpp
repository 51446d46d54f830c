#include "Corrections.h"

#include "Clock.h"
#include "DebugTools.h"
#include "MobileMainSceneManager.h"
#include "NtpProvider.h"
#include "Positions.h"
#include "Scene.h"
#include "UserLocationManager.h"

namespace plom {

void Corrections::OnCreated() {
  const Positions& positions = *Object().Get<Positions>();
  _orchestrator = CorrectorsOrchestratorFactory::Create(
      &SingletonOf<IGnssManager>(), positions.Machine(), positions.Antenna(), &SingletonOf<UserLocationManager>(),
      &SingletonOf<SceneManager>(), &SingletonOf<NtpProvider>(), &SingletonOf<ISpatialIntersectionDetector>());
  _wrapper = std::make_unique<LocationCorrectorsOrchestratorWrapper>(_orchestrator);
  _bubbleState = std::make_shared<GnssBubbleStateController>(positions.Undulation());
}

void Corrections::OnFirstFrame() {
  _orchestrator->OnReloadSceneRequested.AddListener(
      this, [this](const GeoCoordinate& user) { Main().UpdateSceneLocation(user); });
  ApplicationOptionsManager& options = *Main().Options();
  options.OnIsAutoVerticalDriftAdjustmentEnabledChanged.AddListener(
      this, [this](bool isEnabled) { _orchestrator->OnAutoVerticalDriftAdjustmentEnabledChanged(isEnabled); });
  options.OnIsGnssElevationEnabledChanged.AddListener(this, [this](bool isEnabled) {
    _orchestrator->OnIsGnssElevationEnabledChanged(isEnabled);
    ChooseHeights();
  });
  StartTimer("ChooseHeights", 1, 1, [this] { ChooseHeights(); });
  DebugInfoPanelController* panel = &Object().Get<DebugTools>()->InfoPanel();
  _wrapper->OnPositionCorrected.AddListener(panel, &DebugInfoPanelController::UserGeoPositionChangedIndicator);
  _wrapper->OnDirectionCorrected.AddListener(
      panel, [panel](double, const GnssData&) { panel->UserRotationChangedIndicator(); });
  _wrapper->OnArHeightCorrected.AddListener(panel, [panel](float) { panel->UserHeightChangedFromArIndicator(); });
  _wrapper->OnGnssHeightCorrected.AddListener(panel, &DebugInfoPanelController::UserHeightChangedFromGnssIndicator);
  _orchestrator->Start();
}

void Corrections::ChooseHeights() {
  constexpr double LONGEST_SILENCE = 10;  // seconds
  if (!Main().Options()->IsOptionsLoaded()) return;
  const GnssData fix = SingletonOf<IGnssManager>().ReadGnss();
  if (fix.IsValid() && fix.Altitude) _lastReceiverHeight = fix.CreationTimeUtc;
  const bool hasHeights = SecondsBetween(_lastReceiverHeight, CurrentClock().UtcNow()) < LONGEST_SILENCE;
  SingletonOf<SceneManager>().OnIsGnssElevationEnabledChanged(Main().CurrentOptions().IsGnssElevationEnabled &&
                                                              hasHeights);
}

void Corrections::InitHeightCorrectionState() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  _orchestrator->InitHeightCorrectionState(options.IsAutoVerticalDriftAdjustmentEnabled,
                                           options.IsGnssElevationEnabled);
}

}  // namespace plom
