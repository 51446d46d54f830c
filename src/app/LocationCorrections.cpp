#include "LocationCorrections.h"

#include "Calibrations.h"
#include "Clock.h"
#include "DebugTools.h"
#include "MobileMainSceneManager.h"
#include "NotifyUser.h"
#include "NtpProvider.h"
#include "Positions.h"
#include "Scene.h"
#include "SceneLoading.h"
#include "Task.h"
#include "UnattendedCalibration.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

// An invalid fix unless the scene relies on the receiver.
GnssData ReadReceiver() {
  auto& positions = SingletonOf<IGnssManager>();
  const bool isHeard =
      positions.GetGnssMode() == GnssMode::ExternalOnly && positions.GetStatus() != GnssStatus::Disconnected;
  return isHeard ? positions.ReadGnss() : GnssData();
}

constexpr const char* WAIT = "AwaitReceiver";

}  // namespace

LocationCorrections::LocationCorrections() {
  const Positions& positions = SingletonOf<Positions>();
  _orchestrator = CorrectorsOrchestratorFactory::Create(
      &SingletonOf<IGnssManager>(), positions.Machine(), positions.Antenna(), &SingletonOf<UserLocationManager>(),
      &SingletonOf<SceneManager>(), &SingletonOf<NtpProvider>(), &SingletonOf<ISpatialIntersectionDetector>());
  _wrapper = std::make_unique<LocationCorrectorsOrchestratorWrapper>(_orchestrator);
  _bubbleState = std::make_shared<GnssBubbleStateController>(positions.Undulation());
}

void LocationCorrections::OnFirstFrame() {
  _orchestrator->OnReloadSceneRequested.AddListener(
      this, [](const GeoCoordinate& user) { SingletonOf<SceneLoading>().UpdateSceneLocation(user); });
  ApplicationOptionsManager& options = *Main().Options();
  for (auto* changed : {&options.OnIsAutoVerticalDriftAdjustmentEnabledChanged, &options.OnIsFixedHeightEnabledChanged})
    changed->AddListener(
        this, [this](bool) { _orchestrator->OnAutoVerticalDriftAdjustmentEnabledChanged(IsGroundMeasured()); });
  options.OnIsGnssElevationEnabledChanged.AddListener(this, [this](bool) { UpdateHeightSource(); });
  options.OnGnssModeChanged.AddListener(this, [this](const auto&...) { UpdateHeightSource(); });
  StartTimer("UpdateHeightSource", 1, 1, [this] { UpdateHeightSource(); });
  DebugInfoPanelController* panel = &SingletonOf<DebugTools>().InfoPanel();
  _wrapper->OnPositionCorrected.AddListener(panel, &DebugInfoPanelController::UserGeoPositionChangedIndicator);
  _wrapper->OnDirectionCorrected.AddListener(
      panel, [panel](double, const GnssData&) { panel->UserRotationChangedIndicator(); });
  _wrapper->OnArHeightCorrected.AddListener(panel, [panel](float) { panel->UserHeightChangedFromArIndicator(); });
  _wrapper->OnGnssHeightCorrected.AddListener(panel, &DebugInfoPanelController::UserHeightChangedFromGnssIndicator);
  _wrapper->OnDirectionCorrected.AddListener(
      this, [](double, const GnssData&) { SingletonOf<Positions>().Accuracy().TrustHeading(); });
  auto& tracking = SingletonOf<TrackingWatch>();
  _orchestrator->OnPlaceMeasured.AddListener(this, [this, &tracking] {
    if (SingletonOf<PhoneLocator>().IsReceiverLeftBehind()) return;
    SingletonOf<Positions>().Accuracy().TrustPlace();
    if (tracking.IsLost()) return;  // the receiver moves the camera then, and not the scene
    CancelTimer(WAIT);
    tracking.IsReceiverAwaited = false;
  });
  tracking.OriginChanged.AddListener(this, &LocationCorrections::TrackingOriginChanged);
  tracking.RelocalisationFailed.AddListener(this, [this] {
    if (!AwaitReceiver()) MarkPositionUncertain();
  });
  tracking.Jumped.AddListener(this, [this](const Vector3&) { AwaitReceiver(); });
  _orchestrator->Start();
}

void LocationCorrections::UpdateHeightSource() {
  constexpr double LONGEST_SILENCE = 10;  // seconds
  if (!Main().Options()->IsOptionsLoaded()) return;
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  const GnssData fix = ReadReceiver();
  if (fix.IsValid() && fix.Altitude) _heightToldAt = fix.MeasuredAt;
  if (options.GnssMode != GnssMode::ExternalOnly) _heightToldAt = NEVER;  // it has to speak again before they are used
  const bool hasHeights = CurrentClock().MonotonicSeconds() < _heightToldAt + LONGEST_SILENCE;
  auto& scene = SingletonOf<SceneManager>();
  scene.SetGnssHeightsAvailable(hasHeights);
  scene.OnIsGnssElevationEnabledChanged(options.IsGnssElevationEnabled);
  _orchestrator->OnIsGnssElevationEnabledChanged(options.IsGnssElevationEnabled && hasHeights);
}

// The scene has stayed where it was in the tracking's frame, and that lies elsewhere now. A receiver moves it back with
// its next fix, and turns it once he has walked some metres.
void LocationCorrections::TrackingOriginChanged() {
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone())  // he may have told his place on the map
    return SingletonOf<Positions>().Accuracy().MarkPositionUncertain();
  _log->LogWarning("Tracking has begun anew: the scene may stand anywhere.");
  SingletonOf<Positions>().Accuracy().MarkSceneUncertain();
  NotifyUser(NotificationType::Warning, "SystemMessages/scene_may_stand_elsewhere");
  _turning.Stop();
  if (Main().CurrentOptions().GnssMode == GnssMode::ExternalOnly) _turning = StartRoutine(TurnToCompass());
}

// After a guess or a jump of tracking, the scene stands aside until the receiver has measured the user's position. The
// user has to wait only where the scene is seen and corrected, and not on the map or during the calibration.
bool LocationCorrections::AwaitReceiver() {
  constexpr double LONGEST = 3;  // seconds
  if (Main().CurrentOptions().GnssMode != GnssMode::ExternalOnly) return false;
  auto& tracking = SingletonOf<TrackingWatch>();
  tracking.IsReceiverAwaited = Main().Allows(Activity::Correcting) && Main().Allows(Activity::ViewingScene);
  StartTimer(WAIT, LONGEST, [this, &tracking, since = tracking.SteadySince()] {
    tracking.IsReceiverAwaited = false;
    const GnssData fix = ReadReceiver();
    if (!fix.IsValid() || fix.MeasuredAt <= since) MarkPositionUncertain();
  });
  return true;
}

void LocationCorrections::MarkPositionUncertain() {
  SingletonOf<Positions>().Accuracy().MarkPositionUncertain();
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone()) return;
  _log->LogWarning(
      "Tracking has guessed or jumped, and no receiver has measured the position since: the scene may stand "
      "elsewhere.");
  NotifyUser(NotificationType::Warning, "SystemMessages/scene_may_stand_elsewhere");
}

Routine LocationCorrections::TurnToCompass() {
  const Until tracks{[] { return SingletonOf<TrackingWatch>().IsWorking(); }};
  co_yield tracks;
  const auto reading = AsTask(UnattendedCalibration::ReadHeading());
  co_yield reading.Run();
  SingletonOf<SceneManager>().RotateSceneRoot(
      static_cast<float>(reading.Result() - SingletonOf<UserLocationManager>().GetUserRotation()));
}

bool LocationCorrections::IsGroundMeasured() const {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  return options.IsAutoVerticalDriftAdjustmentEnabled && !options.IsFixedHeightEnabled;
}

std::optional<float> LocationCorrections::MeasureHeight() const {
  const auto seen = MeasureRawHeight();
  return seen && seen->IsPlausible() ? std::optional(seen->AboveGround) : std::nullopt;
}

void LocationCorrections::InitHeightCorrectionState() {
  _orchestrator->InitHeightCorrectionState(IsGroundMeasured(), false);
  UpdateHeightSource();
}

}  // namespace plom
