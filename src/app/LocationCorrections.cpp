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

// Returns an invalid fix if the scene does not follow a receiver, or if the receiver is disconnected.
GnssData ReadReceiver() {
  auto& positions = SingletonOf<IGnssManager>();
  const bool isReceiverConnected =
      positions.GetGnssMode() == GnssMode::ExternalOnly && positions.GetStatus() != GnssStatus::Disconnected;
  return isReceiverConnected ? positions.ReadGnss() : GnssData();
}

constexpr const char* RECEIVER_TIMEOUT = "ReceiverTimeout";  // name of the timer

}  // namespace

LocationCorrections::LocationCorrections() {
  const Positions& positions = SingletonOf<Positions>();
  _correctorsOrchestrator = CorrectorsOrchestratorFactory::Create(
      &SingletonOf<IGnssManager>(), positions.GetTimeMachine(), positions.Antenna(),
      &SingletonOf<UserLocationManager>(), &SingletonOf<SceneManager>(), &SingletonOf<NtpProvider>(),
      &SingletonOf<ISpatialIntersectionDetector>());
  _correctionEvents = std::make_unique<LocationCorrectorsOrchestratorWrapper>(_correctorsOrchestrator);
  _gnssBubbleState = std::make_shared<GnssBubbleStateController>(positions.Undulation());
}

void LocationCorrections::OnFirstFrame() {
  _correctorsOrchestrator->OnReloadSceneRequested.AddListener(
      this, [](const GeoCoordinate& user) { SingletonOf<SceneLoading>().UpdateSceneLocation(user); });
  ApplicationOptionsManager& options = *Main().Options();
  for (auto* changed : {&options.OnIsAutoVerticalDriftAdjustmentEnabledChanged, &options.OnIsFixedHeightEnabledChanged})
    changed->AddListener(this, [this](bool) {
      _correctorsOrchestrator->OnAutoVerticalDriftAdjustmentEnabledChanged(IsHeightCorrectionEnabled());
    });
  options.OnIsGnssElevationEnabledChanged.AddListener(this, [this](bool) { UpdateHeightSource(); });
  options.OnGnssModeChanged.AddListener(this, [this](const auto&...) { UpdateHeightSource(); });
  StartTimer("UpdateHeightSource", 1, 1, [this] { UpdateHeightSource(); });
  DebugInfoPanelController* panel = &SingletonOf<DebugTools>().InfoPanel();
  _correctionEvents->OnPositionCorrected.AddListener(panel, &DebugInfoPanelController::UserGeoPositionChangedIndicator);
  _correctionEvents->OnDirectionCorrected.AddListener(
      panel, [panel](double, const GnssData&) { panel->UserRotationChangedIndicator(); });
  _correctionEvents->OnArHeightCorrected.AddListener(panel,
                                                     [panel](float) { panel->UserHeightChangedFromArIndicator(); });
  _correctionEvents->OnGnssHeightCorrected.AddListener(panel,
                                                       &DebugInfoPanelController::UserHeightChangedFromGnssIndicator);
  _correctionEvents->OnDirectionCorrected.AddListener(
      this, [](double, const GnssData&) { SingletonOf<Positions>().Accuracy().MarkHeadingReliable(); });
  auto& tracking = SingletonOf<TrackingWatch>();
  _correctorsOrchestrator->OnPositionMeasured.AddListener(this, [this, &tracking] {
    if (SingletonOf<PhoneLocator>().IsReceiverLeftBehind()) return;
    SingletonOf<Positions>().Accuracy().MarkPositionReliable();
    if (tracking.IsLost()) return;  // keeps waiting for the receiver: it has only moved the camera, not the scene
    CancelTimer(RECEIVER_TIMEOUT);
    tracking.IsReceiverAwaited = false;
  });
  tracking.OriginChanged.AddListener(this, &LocationCorrections::TrackingOriginChanged);
  tracking.RelocalisationFailed.AddListener(this, [this] {
    if (!StartWaitingForReceiver()) MarkPositionUncertain();
  });
  tracking.Jumped.AddListener(this, [this](const Vector3&) { StartWaitingForReceiver(); });
  _correctorsOrchestrator->Start();
}

void LocationCorrections::UpdateHeightSource() {
  constexpr double MAX_SECONDS_WITHOUT_HEIGHT = 10;
  if (!Main().Options()->IsOptionsLoaded()) return;
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  const GnssData fix = ReadReceiver();
  if (fix.IsValid() && fix.Altitude) _lastGnssHeightTime = fix.MeasuredAt;
  if (options.GnssMode != GnssMode::ExternalOnly) _lastGnssHeightTime = NEVER;  // other modes use no heights from GNSS
  const bool hasGnssHeights = CurrentClock().MonotonicSeconds() < _lastGnssHeightTime + MAX_SECONDS_WITHOUT_HEIGHT;
  auto& scene = SingletonOf<SceneManager>();
  scene.SetGnssHeightsAvailable(hasGnssHeights);
  scene.OnIsGnssElevationEnabledChanged(options.IsGnssElevationEnabled);
  _correctorsOrchestrator->OnIsGnssElevationEnabledChanged(options.IsGnssElevationEnabled && hasGnssHeights);
}

// Tracking has a new origin, and the scene has moved with it to a wrong place. A receiver corrects the position with
// its next fix, and the heading after the user has walked some metres.
void LocationCorrections::TrackingOriginChanged() {
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone())  // the position was chosen on the map, and is uncertain
    return SingletonOf<Positions>().Accuracy().MarkPositionUncertain();
  _log->LogWarning("Tracking has a new origin: the scene may be in the wrong place.");
  SingletonOf<Positions>().Accuracy().MarkSceneUncertain();
  NotifyUser(NotificationType::Warning, "SystemMessages/scene_may_stand_elsewhere");
  _sceneRotationRoutine.Stop();
  if (Main().CurrentOptions().GnssMode == GnssMode::ExternalOnly)
    _sceneRotationRoutine = StartRoutine(RotateSceneToCompass());
}

// Called after a failed relocalisation or a jump of tracking. Waits until the receiver has measured the user's
// position. In this time, CheckTracking() refuses input where the scene is visible and corrected, but not on the map or
// during the calibration. Without a new fix within 3 s, the position becomes uncertain.
bool LocationCorrections::StartWaitingForReceiver() {
  constexpr double TIMEOUT = 3;  // seconds
  if (Main().CurrentOptions().GnssMode != GnssMode::ExternalOnly) return false;
  auto& tracking = SingletonOf<TrackingWatch>();
  tracking.IsReceiverAwaited = Main().Allows(Activity::Correcting) && Main().Allows(Activity::ViewingScene);
  StartTimer(RECEIVER_TIMEOUT, TIMEOUT, [this, &tracking, since = tracking.SteadySince()] {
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
      "Relocalisation has failed or tracking has jumped, and no receiver has measured the position since: the scene "
      "may be in the wrong place.");
  NotifyUser(NotificationType::Warning, "SystemMessages/scene_may_stand_elsewhere");
}

Routine LocationCorrections::RotateSceneToCompass() {
  const Until trackingWorks{[] { return SingletonOf<TrackingWatch>().IsWorking(); }};
  co_yield trackingWorks;
  const auto headingTask = AsTask(UnattendedCalibration::ReadHeading());
  co_yield headingTask.Run();
  SingletonOf<SceneManager>().RotateSceneRoot(
      static_cast<float>(headingTask.Result() - SingletonOf<UserLocationManager>().GetUserRotation()));
}

bool LocationCorrections::IsHeightCorrectionEnabled() const {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  return options.IsAutoVerticalDriftAdjustmentEnabled && !options.IsFixedHeightEnabled;
}

std::optional<float> LocationCorrections::MeasureHeight() const {
  const auto measured = MeasureRawHeight();
  return measured && measured->IsPlausible() ? std::optional(measured->AboveGround) : std::nullopt;
}

void LocationCorrections::InitHeightCorrectionState() {
  _correctorsOrchestrator->InitHeightCorrectionState(IsHeightCorrectionEnabled(), false);
  UpdateHeightSource();
}

}  // namespace plom
