/*
 * Connects the correctors of the scene's position, direction and height with the options, the
 * tracking state and the debug panel. The constructor builds the orchestrator, OnFirstFrame
 * subscribes to the events and starts it, and from then on events and a one-second timer drive the
 * rest. When tracking begins anew after a calibration, the scene counts as doubtful until a
 * direction correction arrives.
 */
#include "Corrections.h"

#include "ArSession.h"
#include "Calibrations.h"
#include "Clock.h"
#include "DebugTools.h"
#include "MobileMainSceneManager.h"
#include "NtpProvider.h"
#include "Phone.h"
#include "Positions.h"
#include "Scene.h"
#include "SceneLoads.h"
#include "Task.h"
#include "TellUser.h"
#include "UnattendedCalibration.h"
#include "UserLocationManager.h"

namespace plom {

Corrections::Corrections() {
  const Positions& positions = SingletonOf<Positions>();
  _orchestrator = CorrectorsOrchestratorFactory::Create(
      &SingletonOf<IGnssManager>(), positions.Machine(), positions.Antenna(), &SingletonOf<UserLocationManager>(),
      &SingletonOf<SceneManager>(), &SingletonOf<NtpProvider>(), &SingletonOf<ISpatialIntersectionDetector>());
  // The wrapper is built over the orchestrator, so the orchestrator has to exist first.
  _wrapper = std::make_unique<LocationCorrectorsOrchestratorWrapper>(_orchestrator);
  _bubbleState = std::make_shared<GnssBubbleStateController>(positions.Undulation());
}

void Corrections::OnFirstFrame() {
  _orchestrator->OnReloadSceneRequested.AddListener(
      this, [](const GeoCoordinate& user) { SingletonOf<SceneLoads>().UpdateSceneLocation(user); });
  ApplicationOptionsManager& options = *Main().Options();
  // Both options share one listener that ignores the new value, because the answer depends on the
  // two together: see IsGroundMeasured.
  for (auto* changed : {&options.OnIsAutoVerticalDriftAdjustmentEnabledChanged, &options.OnIsFixedHeightEnabledChanged})
    changed->AddListener(
        this, [this](bool) { _orchestrator->OnAutoVerticalDriftAdjustmentEnabledChanged(IsGroundMeasured()); });
  options.OnIsGnssElevationEnabledChanged.AddListener(this, [this](bool isEnabled) {
    _orchestrator->OnIsGnssElevationEnabledChanged(isEnabled);
    // Applies the choice at once instead of waiting for the next tick of the timer.
    ChooseHeights();
  });
  // A receiver that falls silent raises no event here, so its silence is noticed only by looking
  // again every second.
  StartTimer("ChooseHeights", 1, 1, [this] { ChooseHeights(); });
  DebugInfoPanelController* panel = &SingletonOf<DebugTools>().InfoPanel();
  _wrapper->OnPositionCorrected.AddListener(panel, &DebugInfoPanelController::UserGeoPositionChangedIndicator);
  _wrapper->OnDirectionCorrected.AddListener(
      panel, [panel](double, const GnssData&) { panel->UserRotationChangedIndicator(); });
  _wrapper->OnArHeightCorrected.AddListener(panel, [panel](float) { panel->UserHeightChangedFromArIndicator(); });
  _wrapper->OnGnssHeightCorrected.AddListener(panel, &DebugInfoPanelController::UserHeightChangedFromGnssIndicator);
  // Ends the doubt that TrackingBeganAnew has raised.
  _wrapper->OnDirectionCorrected.AddListener(
      this, [](double, const GnssData&) { SingletonOf<Positions>().Accuracy().TrustScene(); });
  CurrentPhone().Ar->FrameBeganAnew.AddListener(this, &Corrections::TrackingBeganAnew);
  CurrentPhone().Ar->StateChanged.AddListener(this,
                                              [this](ArTrackingState state) { _orchestrator->FollowTracking(state); });
  // Starts last, when all listeners are in place, so that none of them misses an early event.
  _orchestrator->Start();
}

void Corrections::ChooseHeights() {
  constexpr double LONGEST_SILENCE = 10;  // seconds
  // Until the options are loaded nothing is decided; the timer tries again a second later.
  if (!Main().Options()->IsOptionsLoaded()) return;
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  auto& positions = SingletonOf<IGnssManager>();
  const GnssData fix = positions.ReadGnss();
  if (options.GnssMode != GnssMode::ExternalOnly)
    _lastReceiverHeight = {};  // it has to speak again before its heights are used
  else if (fix.IsValid() && fix.Altitude && positions.GetStatus() == GnssStatus::ConnectedExternal)
    _lastReceiverHeight = fix.CreationTimeUtc;
  // A pause between fixes does not switch the heights off at once. If the last height came at
  // 12:00:00, it still counts at 12:00:09, but no longer at 12:00:10.
  const bool hasHeights = SecondsBetween(_lastReceiverHeight, CurrentClock().UtcNow()) < LONGEST_SILENCE;
  SingletonOf<SceneManager>().OnIsGnssElevationEnabledChanged(options.IsGnssElevationEnabled && hasHeights);
}

// The scene has stayed where it was in the tracking's frame, and that lies elsewhere now. A receiver moves it back with
// its next fix, and turns it once he has walked some metres.
void Corrections::TrackingBeganAnew() {
  Positions& positions = SingletonOf<Positions>();
  positions.ForgetWay();
  _orchestrator->BeginAnew();
  // Before the first calibration there is no placed scene to doubt, so forgetting the way and
  // restarting the orchestrator is enough.
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone()) return;
  _log->LogWarning("Tracking has begun anew: the scene may stand anywhere.");
  positions.Accuracy().DoubtScene();
  TellUser(NotificationType::Warning, "SystemMessages/tracking_began_anew");
  // Tracking may begin anew again while an earlier turn is still waiting. Without the stop, both
  // routines would turn the scene.
  _turning.Stop();
  if (Main().CurrentOptions().GnssMode == GnssMode::ExternalOnly) _turning = StartRoutine(TurnToCompass());
}

Routine Corrections::TurnToCompass() {
  const Until tracks{[] { return CurrentPhone().Ar->State() == ArTrackingState::SessionTracking; }};
  // The user's rotation is used below, so the routine first waits until the session tracks again.
  co_yield tracks;
  const auto reading = AsTask(UnattendedCalibration::ReadHeading());
  co_yield reading.Run();
  // Turns by the difference only: a heading of 90 and a user rotation of 70 give a turn of 20.
  SingletonOf<SceneManager>().RotateSceneRoot(
      static_cast<float>(reading.Result() - SingletonOf<UserLocationManager>().GetUserRotation()));
}

// A fixed height overrules the drift adjustment: with both options on, the result is false.
bool Corrections::IsGroundMeasured() const {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  return options.IsAutoVerticalDriftAdjustmentEnabled && !options.IsFixedHeightEnabled;
}

void Corrections::InitHeightCorrectionState() {
  // Passes on the elevation option as it is set. Whether a receiver really delivers heights is
  // judged separately in ChooseHeights.
  _orchestrator->InitHeightCorrectionState(IsGroundMeasured(), Main().CurrentOptions().IsGnssElevationEnabled);
}

}  // namespace plom
