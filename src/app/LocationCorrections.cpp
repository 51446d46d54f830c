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
GnssData ReadReceiverFix() {
  auto& gnssManager = SingletonOf<IGnssManager>();
  const bool isReceiverConnected =
      gnssManager.GetGnssMode() == GnssMode::ExternalOnly && gnssManager.GetStatus() != GnssStatus::Disconnected;
  return isReceiverConnected ? gnssManager.ReadGnss() : GnssData();
}

constexpr const char* FIX_TIMER = "ReceiverTimeout";

}  // namespace

LocationCorrections::LocationCorrections() {
  const Positions& positionsPart = SingletonOf<Positions>();
  _correctorsOrchestrator = CorrectorsOrchestratorFactory::Create(
      &SingletonOf<IGnssManager>(), positionsPart.GetTimeMachine(), positionsPart.GetAntennaOffsetDetector(),
      &SingletonOf<UserLocationManager>(), &SingletonOf<SceneManager>(), &SingletonOf<NtpProvider>(),
      &SingletonOf<ISpatialIntersectionDetector>());
  _correctionEvents = std::make_unique<LocationCorrectorsOrchestratorWrapper>(_correctorsOrchestrator);
  _gnssBubbleState = std::make_shared<GnssBubbleStateController>(positionsPart.GetUndulationDetector());
}

void LocationCorrections::OnFirstFrame() {
  _correctorsOrchestrator->OnReloadSceneRequested.AddListener(
      this, [](const GeoCoordinate& userLocation) { SingletonOf<SceneLoading>().UpdateSceneLocation(userLocation); });
  ApplicationOptionsManager& options = *Main().Options();
  for (auto* optionChangedEvent :
       {&options.OnIsAutoVerticalDriftAdjustmentEnabledChanged, &options.OnIsFixedHeightEnabledChanged})
    optionChangedEvent->AddListener(this, [this](bool) {
      _correctorsOrchestrator->OnAutoVerticalDriftAdjustmentEnabledChanged(IsHeightCorrectionEnabled());
    });
  options.OnIsGnssElevationEnabledChanged.AddListener(this, [this](bool) { UpdateAbsoluteHeightSource(); });
  options.OnGnssModeChanged.AddListener(this, [this](const auto&...) { UpdateAbsoluteHeightSource(); });
  StartTimer("UpdateHeightSource", 1, 1, [this] { UpdateAbsoluteHeightSource(); });
  DebugInfoPanelController* debugInfoPanel = &SingletonOf<DebugTools>().InfoPanel();
  _correctionEvents->OnPositionCorrected.AddListener(debugInfoPanel,
                                                     &DebugInfoPanelController::UserGeoPositionChangedIndicator);
  _correctionEvents->OnDirectionCorrected.AddListener(
      debugInfoPanel, [debugInfoPanel](double, const GnssData&) { debugInfoPanel->UserRotationChangedIndicator(); });
  _correctionEvents->OnArHeightCorrected.AddListener(
      debugInfoPanel, [debugInfoPanel](float) { debugInfoPanel->UserHeightChangedFromArIndicator(); });
  _correctionEvents->OnGnssHeightCorrected.AddListener(debugInfoPanel,
                                                       &DebugInfoPanelController::UserHeightChangedFromGnssIndicator);
  _correctionEvents->OnDirectionCorrected.AddListener(
      this, [](double, const GnssData&) { SingletonOf<Positions>().Accuracy().MarkHeadingReliable(); });
  auto& trackingWatch = SingletonOf<TrackingWatch>();
  _correctorsOrchestrator->OnPositionMeasured.AddListener(this, [this, &trackingWatch] {
    if (SingletonOf<PhoneLocator>().IsReceiverLeftBehind()) return;
    SingletonOf<Positions>().Accuracy().MarkPositionReliable();
    // If tracking is lost, waits for another fix, because this fix has moved the camera instead of the scene.
    if (trackingWatch.IsTrackingLost()) return;
    CancelTimer(FIX_TIMER);
    trackingWatch.WaitsForGnssFix = false;
  });
  trackingWatch.OriginChanged.AddListener(this, &LocationCorrections::HandleNewTrackingOrigin);
  trackingWatch.RelocalisationFailed.AddListener(this, [this] {
    if (!StartWaitingForFix()) ReportUncertainPosition();
  });
  trackingWatch.CameraJumped.AddListener(this, [this](const Vector3&) { StartWaitingForFix(); });
  _correctorsOrchestrator->Start();
}

void LocationCorrections::UpdateAbsoluteHeightSource() {
  constexpr double MAX_SECONDS_WITHOUT_HEIGHT = 10;
  if (!Main().Options()->IsOptionsLoaded()) return;
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  const GnssData fix = ReadReceiverFix();
  if (fix.IsValid() && fix.Altitude) _lastGnssHeightAt = fix.MeasuredAt;
  if (options.GnssMode != GnssMode::ExternalOnly) _lastGnssHeightAt = NEVER;  // other modes use no heights from GNSS
  const bool hasGnssHeights = CurrentClock().MonotonicSeconds() < _lastGnssHeightAt + MAX_SECONDS_WITHOUT_HEIGHT;
  auto& scene = SingletonOf<SceneManager>();
  scene.SetGnssHeightsAvailable(hasGnssHeights);
  scene.OnIsGnssElevationEnabledChanged(options.IsGnssElevationEnabled);
  _correctorsOrchestrator->OnIsGnssElevationEnabledChanged(options.IsGnssElevationEnabled && hasGnssHeights);
}

// Called when tracking has a new origin, which moves the scene to a wrong place. Before the first calibration, only
// marks the position as uncertain. Later, marks the scene as uncertain and warns the user. If the scene follows a
// receiver, then also rotates the scene to the compass heading, because the next fix corrects only the position. The
// receiver corrects the heading only after the user has walked some metres.
void LocationCorrections::HandleNewTrackingOrigin() {
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone())  // only the user's position on the map is affected
    return SingletonOf<Positions>().Accuracy().MarkPositionUncertain();
  _log->LogWarning("Tracking has a new origin: the scene may be in the wrong place.");
  SingletonOf<Positions>().Accuracy().MarkSceneUncertain();
  NotifyUser(NotificationType::Warning, "SystemMessages/scene_may_stand_elsewhere");
  _sceneRotationRoutine.Stop();
  if (Main().CurrentOptions().GnssMode == GnssMode::ExternalOnly)
    _sceneRotationRoutine = StartRoutine(RotateSceneToCompass());
}

// Called after a failed relocalisation, or when the camera has jumped. Gives the receiver 3 s to measure the user's
// position. If there is no new fix by then, marks the position as uncertain. During the wait, CheckTracking() refuses
// the user's input in states that show and correct the scene, but not on the map or during the calibration. On the
// placement screen, PlacementInput delays taps instead.
bool LocationCorrections::StartWaitingForFix() {
  constexpr double FIX_TIMEOUT_SECONDS = 3;
  if (Main().CurrentOptions().GnssMode != GnssMode::ExternalOnly) return false;
  auto& trackingWatch = SingletonOf<TrackingWatch>();
  trackingWatch.WaitsForGnssFix = Main().Allows(Activity::Correcting) && Main().Allows(Activity::ViewingScene);
  StartTimer(FIX_TIMER, FIX_TIMEOUT_SECONDS,
             [this, &trackingWatch, stableTrackingSince = trackingWatch.StableTrackingSince()] {
               trackingWatch.WaitsForGnssFix = false;
               const GnssData fix = ReadReceiverFix();
               if (!fix.IsValid() || fix.MeasuredAt <= stableTrackingSince) ReportUncertainPosition();
             });
  return true;
}

void LocationCorrections::ReportUncertainPosition() {
  SingletonOf<Positions>().Accuracy().MarkPositionUncertain();
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone()) return;
  _log->LogWarning(
      "Relocalisation has failed or tracking has jumped, and no receiver has measured the position since: the scene "
      "may be in the wrong place.");
  NotifyUser(NotificationType::Warning, "SystemMessages/scene_may_stand_elsewhere");
}

Routine LocationCorrections::RotateSceneToCompass() {
  const Until untilTrackingWorks{[] { return SingletonOf<TrackingWatch>().IsTracking(); }};
  co_yield untilTrackingWorks;
  const auto headingTask = AsTask(UnattendedCalibration::ReadCompassHeading());
  co_yield headingTask.Run();
  SingletonOf<SceneManager>().RotateSceneRoot(
      static_cast<float>(headingTask.Result() - SingletonOf<UserLocationManager>().GetUserRotation()));
}

bool LocationCorrections::IsHeightCorrectionEnabled() const {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  return options.IsAutoVerticalDriftAdjustmentEnabled && !options.IsFixedHeightEnabled;
}

std::optional<float> LocationCorrections::MeasurePhoneHeight() const {
  const auto phoneHeight = MeasureUncheckedPhoneHeight();
  return phoneHeight && phoneHeight->IsPlausible() ? std::optional(phoneHeight->AboveGround) : std::nullopt;
}

void LocationCorrections::InitHeightCorrectionState() {
  _correctorsOrchestrator->InitHeightCorrectionState(IsHeightCorrectionEnabled(), false);
  UpdateAbsoluteHeightSource();
}

}  // namespace plom
