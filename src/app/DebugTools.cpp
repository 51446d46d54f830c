/*
 * Owns the log console, the debug info panel and the debug menu, and carries out what is chosen in
 * the menu. Requests from the menu mostly travel as events of the main scene, while the bearing
 * accuracy limit is applied here directly. OnCreated has to run before the first frame is handled,
 * because OnEveryFrame dereferences the panel without a check.
 */
#include "DebugTools.h"

#include "ArSession.h"
#include "Camera.h"
#include "ExecutionContext.h"
#include "GnssManager.h"
#include "LocationCorrections.h"
#include "MobileCalibrationManager.h"
#include "MobileMainSceneManager.h"
#include "Phone.h"
#include "Screens.h"
#include "UserLocationManager.h"

namespace plom {

void DebugTools::OnCreated() {
  // Console and panel are created at the start but hidden, so the switching methods below need no
  // null check.
  _logConsole = &OpenScreen<ConsoleController>(&BuildConsole, "LogConsole");
  _logConsole->Hide();
  _debugInfoPanel = &OpenScreen<DebugInfoPanelController>(&BuildDebugInfoPanel, "DebugInfoMenu");
  _debugInfoPanel->Hide();
}

void DebugTools::OpenDebugMenu() {
  _log->LogInfo("FSM ACTION Open debug menu.");
  // The menu is built once and later only shown again. This keeps the correctors' settings chosen
  // in it and avoids subscribing the listeners a second time.
  if (_debugMenu) return _debugMenu->Show();
  _debugMenu = &OpenScreen<DebugMenuController>(&BuildDebugMenu, "DebugMenu");
  TriggerEventWhen(_debugMenu->LogConsoleSwitchRequested, MainSceneEvent::LogConsoleSwitchRequested);
  TriggerEventWhen(_debugMenu->DebugInfoSwitchRequested, MainSceneEvent::DebugInfoSwitchRequested);
  TriggerEventWhen(_debugMenu->CloseRequested, MainSceneEvent::CloseDebugMenuRequested);
  TriggerEventWhen(_debugMenu->SignInRequested, MainSceneEvent::SignInByDeviceIdRequested);
  TriggerEventWhen(_debugMenu->GnssDataRequested, MainSceneEvent::GnssInfoRequested);
  TriggerEventWhen(_debugMenu->SignOutRequested, MainSceneEvent::SignOutRequested);
  TriggerEventWhen(_debugMenu->ShowPlanesRequested, MainSceneEvent::VisualizePlanesRequested);
  TriggerEventWhen(_debugMenu->HighlightSurfaceRequested, MainSceneEvent::SurfaceHighlightRequested);
  TriggerEventWhen(_debugMenu->CalibrationInfoRequested, MainSceneEvent::CalibrationInfoRequested);
  TriggerEventWhen(_debugMenu->UserLocationRequested, MainSceneEvent::UserLocationRequested);
  TriggerEventWhen(_debugMenu->CorrectorsDebugStateChanged, MainSceneEvent::LocationCorrectionDebugStateChanged);
  // Besides the scene event above, the request is passed on through this class's own event for
  // listeners outside the state machine.
  _debugMenu->SignInRequested.AddListener(this, [this] { SignInRequested.Invoke(); });
  _debugMenu->BearingAccuracyLimitDegreesRequested.AddListener(this, [this](float degrees) {
    _log->LogInfoFormat("FSM ACTION Set bearing accuracy limit to {0} degrees.", degrees);
    WalkDirectionDetector::SetSharedBearingErrorLimit(degrees);  // applies to all calibrations that start later
    // The shared limit does not reach a calibration that already exists, so this one is told
    // separately. Without a calibration there is nothing to do.
    if (auto* directionCalibration = FindComponent<WorldDirectionCalibrationController>(true))
      directionCalibration->SetCurrentBearingAccuracyLimitDegrees(degrees);
    _debugMenu->MarkBearingLimit(degrees);
  });
  // A new menu has to show the limit in force, which belongs to the detector and not to the menu.
  _debugMenu->MarkBearingLimit(static_cast<float>(WalkDirectionDetector::SharedBearingErrorLimit()));
}

void DebugTools::CloseDebugMenu() {
  _log->LogInfo("FSM ACTION Close debug menu.");
  // Only hides the menu, so CorrectorsDebugState can still read its settings afterwards.
  if (_debugMenu) _debugMenu->Hide();
}

void DebugTools::OpenOrCloseLogConsole() {
  _log->LogInfo("FSM ACTION Open/close log console.");
  _logConsole->IsShown() ? _logConsole->Hide() : _logConsole->Show();
}

void DebugTools::OpenOrCloseDebugInfoMenu() {
  _log->LogInfo("FSM ACTION Open/close debug info menu.");
  _debugInfoPanel->IsShown() ? _debugInfoPanel->Hide() : _debugInfoPanel->Show();
}

void DebugTools::HighlightSurface() {
  constexpr Colour GREEN{0, 1, 0, 1};
  _log->LogInfo("FSM ACTION Highlight surface");
  Material& surfaceMaterial = *SingletonOf<SceneManager>().GetLandscapeProvider().TileMaterials().Default;
  // The colour itself is the switch's memory. Transparent becomes green, and every other colour
  // becomes transparent, so a material that starts with another colour needs two calls to turn
  // green.
  surfaceMaterial.SetMainColour(surfaceMaterial.MainColour() == TRANSPARENT ? GREEN : TRANSPARENT);
}

void DebugTools::ShowCalibrationDebugInfo() {
  _log->LogInfo("FSM ACTION Show calibration info");
  if (auto* directionCalibration = FindComponent<WorldDirectionCalibrationController>(true))
    directionCalibration->ShowInfoPanel();
}

void DebugTools::ChangeCorrectorsOrchestratorDebugState() {
  _log->LogInfo("FSM ACTION change correctors orchestrator debug state");
  // A calibration manager may not exist at this moment, but the orchestrator below gets the
  // settings in either case. Both calls dereference the menu, so it must have been opened once.
  if (auto* calibrationManager = FindComponent<MobileCalibrationManager>(true))
    calibrationManager->UpdateDebugState(_debugMenu->GetCorrectorsDebugState());
  SingletonOf<LocationCorrections>().CorrectorsOrchestrator().ChangeState(_debugMenu->GetCorrectorsDebugState());
}

std::shared_ptr<const DebugState> DebugTools::CorrectorsDebugState() const {
  // Before the menu is first opened there are no chosen settings, and callers get a new default
  // object instead of null.
  return _debugMenu ? _debugMenu->GetCorrectorsDebugState() : std::make_shared<DebugState>();
}

void DebugTools::OnEveryFrame() {
  // Updated even while the panel is hidden, because the panel shows when tracking was last lost.
  const ArTrackingState trackingState = CurrentPhone().Ar->State();
  _debugInfoPanel->DisplayTrackingState(ToText(trackingState), trackingState == ArTrackingState::SessionTracking);
  if (!_debugInfoPanel->IsShown()) return;
  const SceneObject& camera = Camera::Main()->Object();
  _debugInfoPanel->DisplayScenePosition(camera.Position(), camera.Euler().y);
  // The timer's name works as a lock: while it is pending, later frames start no second one.
  // Position and height are therefore refreshed about every 0.3 seconds, while the camera's
  // position above follows each frame.
  if (IsTimerRunning("UpdatePositionAndHeight")) return;
  StartTimer("UpdatePositionAndHeight", 0.3, [this] {
    LogCurrentGeoPosition();
    LogUserHeight();
  });
}

void DebugTools::LogCurrentGeoPosition() const {
  const GnssData fix = SingletonOf<GnssManager>().ReadGnss();
  // Without a valid fix the panel keeps the last position it was given.
  if (!fix.IsValid()) return;
  _debugInfoPanel->DisplayCurrentGeoPosition({GeoCoordinate(fix.Latitude, fix.Longitude),
                                              SingletonOf<UserLocationManager>().GetUserRotation(),
                                              fix.MetaInfo.HorizontalAccuracyOrStub()});
}

void DebugTools::LogUserHeight() const {
  const float userHeight = SingletonOf<UserLocationManager>().GetUserHeight();
  const float verticalDrift = SingletonOf<SceneManager>().GetVerticalDrift(userHeight);
  // The middle value is the height after correction: a user height of 1.6 and a drift of 0.2 are
  // shown as 1.6, 1.8 and 0.2.
  _debugInfoPanel->DisplayHeightInfo(userHeight, userHeight + verticalDrift, verticalDrift);
}

}  // namespace plom
