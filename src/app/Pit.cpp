/*
 * Carries out the steps of the pit view: it switches the projection mode, creates and removes the
 * pit, opens its menu and its movement screen, and keeps the pit at ground level. The screens
 * answer with events for the main scene, except that a new pit type is applied directly by
 * SetPitViewType(). The pit itself lives in the configurator, which OnFirstFrame() creates, so
 * that method must run before a pit is created or destroyed.
 */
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

// The timer is started and cancelled by this name, so both calls must use the same constant.
constexpr std::string_view HEIGHT_CORRECTION_TIMER = "CorrectPitViewHeightByVDrift";
constexpr float INITIAL_DIAMETER = 2, INITIAL_DEPTH = 3;  // metres

}  // namespace

void Pit::OnFirstFrame() {
  _pitViewTypeConfigurator = &Object().Add<PitViewTypeConfigurator>();
  InfoBubbleController& infoBubble = InfoBubble();
  const auto pitBubble = Instantiate(&BuildPitViewBubble, "Bubble", &infoBubble.PitViewBubbleAdapter->Object());
  RectTransform& bubbleRectangle = RectOf(*pitBubble);
  // Anchors the bubble at half the width of its parent, keeps its own size and shifts it by
  // SCREEN_MARGIN along y.
  bubbleRectangle.PlaceAtAnchor({0.5f, 0}, bubbleRectangle.SizeDelta(), {0, SCREEN_MARGIN});
  infoBubble.AddPitViewBubble(*pitBubble->Get<PitViewBubbleController>());
}

InfoBubbleController& Pit::InfoBubble() const { return SingletonOf<Panels>().InfoBubble(); }
void Pit::ShowPitBubble() { InfoBubble().SetDefaultState(InfoBubbleState::PitViewInfoBubble); }

void Pit::SetCorrectSceneModeForPitView() {
  auto& scene = SingletonOf<ISceneManager>();
  const SceneMode sceneMode = scene.GetCurrentProjectionsMode();
  // Forgets a mode left from an earlier pit. If the scene is in SmartProjections already, the
  // field stays empty and nothing is restored later.
  _sceneModeBeforePit.reset();
  if (sceneMode == SceneMode::SmartProjections) return;
  _sceneModeBeforePit = sceneMode;
  scene.ChangeProjectionMode(SceneMode::SmartProjections);
}

void Pit::ReturnSceneModeToConfigured() {
  // The exchange empties the field while reading it, so a second call changes nothing.
  if (_sceneModeBeforePit)
    SingletonOf<ISceneManager>().ChangeProjectionMode(*std::exchange(_sceneModeBeforePit, std::nullopt));
}

void Pit::CreatePitView() {
  _log->LogInfo("FSM ACTION Create pit view.");
  // The relief stays visible as long as this token is held; DestroyPitView() gives it up.
  _reliefVisibilityToken = SingletonOf<ISceneReferenceFrame>().KeepReliefShown();
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  SetPitViewType(options.PitViewType);
  PitViewConfiguration& pitConfiguration = _pitViewTypeConfigurator->Configuration();
  // Each new pit starts 2 m wide and 3 m deep, whatever size was set before.
  pitConfiguration.Diameter = INITIAL_DIAMETER;
  pitConfiguration.Height = INITIAL_DEPTH;
  _pitViewTypeConfigurator->SetMeasurementSystem(options.MeasurementSystem);
}

void Pit::SetPitViewType(PitViewType pitViewType) {
  _pitViewTypeConfigurator->SetPitViewType(pitViewType);
  // Stores the type in the options too, so that the next pit and the next menu start with it.
  Main().Options()->ChangePitViewType(pitViewType);
  // Portal is the only type with a render mode of its own; every other type is drawn by clipping.
  SingletonOf<ISceneManager>().SetRenderMode(
      pitViewType == PitViewType::Portal ? RenderMode::PortalMode : RenderMode::PitViewClippingMode, true);
}

void Pit::DestroyPitView() {
  _log->LogInfo("FSM ACTION Destroy pit view.");
  // The timer goes first, because its callback writes to the configuration of the pit that is
  // removed below.
  StopPitHeightCorrection();
  SingletonOf<ISceneManager>().SetRenderMode(RenderMode::TransparentMode, true);
  _pitViewTypeConfigurator->DestroyPitView();
  _reliefVisibilityToken = nullptr;
}

void Pit::CreatePitViewConfigurationMenu() {
  _log->LogInfo("FSM ACTION Create pit view configuration menu.");
  CloseScreen(_pitViewConfigurationMenuDispatcher);  // the menu may be open already
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  auto& configurationMenu =
      OpenScreen<PitViewConfigurationMenuDispatcher>(&BuildPitViewConfigurationMenu, "PitViewConfigurationMenu");
  _pitViewConfigurationMenuDispatcher = &configurationMenu;
  // Fills the menu before the listeners are attached, so that setting the stored type here does
  // not come back as a change by the user.
  configurationMenu.Initialize(options.PitViewType);
  configurationMenu.SetMeasurementSystem(options.MeasurementSystem);
  TriggerEventWhen(configurationMenu.OnConfigurationFinished, MainSceneEvent::PitViewConfigurationFinished);
  TriggerEventWhen(configurationMenu.OnPitViewMovementRequested, MainSceneEvent::PitViewMovementRequested);
  configurationMenu.PitViewTypeChanged.AddListener(this, &Pit::SetPitViewType);
}

void Pit::DestroyPitViewConfigurationMenu() {
  _log->LogInfo("FSM ACTION Destroy pit view configuration menu.");
  CloseScreen(_pitViewConfigurationMenuDispatcher);
}

void Pit::CreatePitViewMovementScreen() {
  _log->LogInfo("FSM ACTION Create pit view movement screen.");
  // Closes a screen that is still open, because the reference to it is overwritten below.
  CloseScreen(_pitViewMovementScreen);
  auto& movementScreen = OpenScreen<PitViewMovementScreen>(&BuildPitViewMovementScreen, "PitViewMovementScreen");
  _pitViewMovementScreen = &movementScreen;
  TriggerEventWhen(movementScreen.OnPitViewMovementFinished, MainSceneEvent::PitViewMovementFinished);
  TriggerEventWhen(movementScreen.OnCloseButtonClicked, MainSceneEvent::DestroyPitViewRequested);
}

void Pit::DestroyPitViewMovementScreen() {
  _log->LogInfo("FSM ACTION Destroy pit view movement screen.");
  CloseScreen(_pitViewMovementScreen);
}

// Keeps the pit on the terrain when the scene's height is corrected.
void Pit::StartPitHeightCorrection() {
  // The first run comes without delay, the next ones every 0.1 s, about ten times a second.
  StartTimer(std::string(HEIGHT_CORRECTION_TIMER), 0, 0.1, [this] { CorrectPitViewHeightByVDrift(); });
}
void Pit::StopPitHeightCorrection() { CancelTimer(HEIGHT_CORRECTION_TIMER); }

void Pit::CorrectPitViewHeightByVDrift() {
  // Asked at each tick, so switching the height correction on or off takes effect without
  // restarting the timer.
  if (!SingletonOf<LocationCorrections>().CorrectorsOrchestrator().IsArHeightCorrectionEnabled()) return;
  // This is a reference, so the assignment below moves the pit itself. Only y changes: a pit at
  // (4, 1.2, 7) over ground at 1.5 goes to (4, 1.5, 7).
  Vector3& pitPosition = _pitViewTypeConfigurator->Configuration().Position;
  pitPosition.y = SingletonOf<ISceneReferenceFrame>().GetLandscape().GetSurfacePoint(pitPosition).y;
}

}  // namespace plom
