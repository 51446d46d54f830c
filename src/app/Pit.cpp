#include "Pit.h"

#include "LocationCorrections.h"
#include "MobileMainSceneManager.h"
#include "Panels.h"
#include "PitViewBubbleController.h"
#include "PitViewConfigurationMenu.h"
#include "PitViewMovementScreen.h"
#include "PitViewTypeConfigurator.h"
#include "Scene.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr std::string_view HEIGHT_CORRECTION = "CorrectPitViewHeightByVDrift";
constexpr float INITIAL_DIAMETER = 2, INITIAL_DEPTH = 3;  // metres

}  // namespace

void Pit::OnFirstFrame() {
  _pitViewTypeConfigurator = &Object().Add<PitViewTypeConfigurator>();
  InfoBubbleController& bubbles = InfoBubble();
  const auto bubble = Instantiate(&BuildPitViewBubble, "Bubble", &bubbles.PitViewBubbleAdapter->Object());
  RectTransform& place = RectOf(*bubble);
  place.Place({0.5f, 0}, place.SizeDelta(), {0, SCREEN_MARGIN});
  bubbles.AddPitViewBubble(*bubble->Get<PitViewBubbleController>());
}

InfoBubbleController& Pit::InfoBubble() const { return SingletonOf<Panels>().InfoBubble(); }
void Pit::ShowPitBubble() { InfoBubble().SetDefaultState(InfoBubbleState::PitViewInfoBubble); }

void Pit::SetCorrectSceneModeForPitView() {
  auto& scene = SingletonOf<ISceneManager>();
  const SceneMode mode = scene.GetCurrentProjectionsMode();
  _previousSceneMode.reset();
  if (mode == SceneMode::SmartProjections) return;
  _previousSceneMode = mode;
  scene.ChangeProjectionMode(SceneMode::SmartProjections);
}

void Pit::ReturnSceneModeToConfigured() {
  if (_previousSceneMode)
    SingletonOf<ISceneManager>().ChangeProjectionMode(*std::exchange(_previousSceneMode, std::nullopt));
}

void Pit::CreatePitView() {
  _log->LogInfo("FSM ACTION Create pit view.");
  _reliefHold = SingletonOf<ISceneReferenceFrame>().KeepReliefShown();
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  SetPitViewType(options.PitViewType);
  PitViewConfiguration& pit = _pitViewTypeConfigurator->Configuration();
  pit.Diameter = INITIAL_DIAMETER;
  pit.Height = INITIAL_DEPTH;
  _pitViewTypeConfigurator->SetMeasurementSystem(options.MeasurementSystem);
}

void Pit::SetPitViewType(PitViewType pitViewType) {
  _pitViewTypeConfigurator->SetPitViewType(pitViewType);
  Main().Options()->ChangePitViewType(pitViewType);
  SingletonOf<ISceneManager>().SetRenderMode(
      pitViewType == PitViewType::Portal ? RenderMode::PortalMode : RenderMode::PitViewClippingMode, true);
}

void Pit::DestroyPitView() {
  _log->LogInfo("FSM ACTION Destroy pit view.");
  StopPitHeightCorrection();
  SingletonOf<ISceneManager>().SetRenderMode(RenderMode::TransparentMode, true);
  _pitViewTypeConfigurator->DestroyPitView();
  _reliefHold = nullptr;
}

void Pit::CreatePitViewConfigurationMenu() {
  _log->LogInfo("FSM ACTION Create pit view configuration menu.");
  CloseScreen(_pitViewConfigurationMenuDispatcher);  // the menu may be open already
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  auto& menu =
      OpenScreen<PitViewConfigurationMenuDispatcher>(&BuildPitViewConfigurationMenu, "PitViewConfigurationMenu");
  _pitViewConfigurationMenuDispatcher = &menu;
  menu.Initialize(options.PitViewType);
  menu.SetMeasurementSystem(options.MeasurementSystem);
  TriggerOn(menu.OnConfigurationFinished, MainSceneEvent::PitViewConfigurationFinished);
  TriggerOn(menu.OnPitViewMovementRequested, MainSceneEvent::PitViewMovementRequested);
  menu.PitViewTypeChanged.AddListener(this, &Pit::SetPitViewType);
}

void Pit::DestroyPitViewConfigurationMenu() {
  _log->LogInfo("FSM ACTION Destroy pit view configuration menu.");
  CloseScreen(_pitViewConfigurationMenuDispatcher);
}

void Pit::CreatePitViewMovementScreen() {
  _log->LogInfo("FSM ACTION Create pit view movement screen.");
  CloseScreen(_pitViewMovementScreen);
  auto& screen = OpenScreen<PitViewMovementScreen>(&BuildPitViewMovementScreen, "PitViewMovementScreen");
  _pitViewMovementScreen = &screen;
  TriggerOn(screen.OnPitViewMovementFinished, MainSceneEvent::PitViewMovementFinished);
  TriggerOn(screen.OnCloseButtonClicked, MainSceneEvent::DestroyPitViewRequested);
}

void Pit::DestroyPitViewMovementScreen() {
  _log->LogInfo("FSM ACTION Destroy pit view movement screen.");
  CloseScreen(_pitViewMovementScreen);
}

// Keeps the pit on the terrain when the scene's height is corrected.
void Pit::StartPitHeightCorrection() {
  StartTimer(std::string(HEIGHT_CORRECTION), 0, 0.1, [this] { CorrectPitViewHeightByVDrift(); });
}
void Pit::StopPitHeightCorrection() { CancelTimer(HEIGHT_CORRECTION); }

void Pit::CorrectPitViewHeightByVDrift() {
  if (!SingletonOf<LocationCorrections>().Orchestrator().IsArHeightCorrectionEnabled()) return;
  Vector3& position = _pitViewTypeConfigurator->Configuration().Position;
  position.y = SingletonOf<ISceneReferenceFrame>().GetLandscape().GetSurfacePoint(position).y;
}

}  // namespace plom
