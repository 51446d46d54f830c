// The calibration step in which the user walks straight ahead, up to 30 m, until the camera's heading is known.
#pragma once

#include "AzimuthDetector.h"
#include "IAntennaOffsetDetector.h"
#include "INotificationManager.h"
#include "TypedEvents.h"
#include "WalkOrientationAdapter.h"
#include "WorldDirectionCalibrationVisualizatorController.h"

namespace plom {

// Services for the detectors. They must exist longer than this step.
struct WalkServices {
  IGnssManager* GnssManager = nullptr;
  INotificationManager* NotificationManager = nullptr;
  ISceneReferenceFrame* SceneManager = nullptr;
  INtpProvider* NtpProvider = nullptr;
  std::shared_ptr<ITimeMachine> TimeMachine;
  std::shared_ptr<IAntennaOffsetDetector> AntennaOffsetDetector;
  std::shared_ptr<const plom::DebugState> DebugState;
};

class WorldDirectionCalibrationController : public Component {
 public:
  static constexpr float LENGTH = 30;              // metres
  static constexpr float NORMAL_ACCURACY = 0.35f;  // metres; if the first fix is less exact, the user is warned
  static constexpr float ACCURACY_WARNING_SECONDS = 8;

  Ref<TextGraphic> DebugInfo;  // text of the debug panel
  Ref<TextGraphic> BearingErrorLimitText;
  Ref<WalkOrientationAdapter> PortraitControls, LandscapeControls;
  Ref<WorldDirectionCalibrationVisualizatorController> CalibrationVisualizator;

  BooleanEvent DetectionDirectionStateEvent;  // false while the walk waits for the receiver, otherwise true
  plom::DetectedDirectionEvent DetectedDirectionEvent;

  // Throws std::invalid_argument if a service is missing. Does not check DebugState.
  void Init(const WalkServices& services);
  void StartDetection();
  void StopDetection();
  void Reset();  // restarts the walk at the user's current position
  bool IsWaitingForReceiver() const { return _gnssConnectionRoutine.IsRunning(); }
  void SwitchOrientation(bool isPortrait);

  void UpdateDebugState(std::shared_ptr<const DebugState> state) {
    _azimuthDetector->UpdateDebugState(std::move(state));
  }
  void SetCurrentBearingAccuracyLimitDegrees(double limit);
  void ShowInfoPanel() { DebugInfo->Object().SetActive(!DebugInfo->Object().IsActiveSelf()); }  // or hides it

  void OnCreated() override;
  void OnDisabled() override { StopDetection(); }

 private:
  bool IsStartDetection() const;  // true if an external receiver has a valid fix
  Routine StartWhenReceiverReady();
  Routine WarnIfFixIsInaccurate();
  void FinishDetection(double azimuth, const GnssData& gnssData);
  void OfferRetry();
  void OnDebugInfo();  // shows the detector's state and accuracy
  void WarnOfPoorAccuracy() { _currentOrientationUi->BadAccuracyHint->Show(ACCURACY_WARNING_SECONDS); }

  std::unique_ptr<AzimuthDetector> _azimuthDetector;
  Ref<IGnssManager> _gnssManager;
  Ref<INotificationManager> _notificationManager;
  Ref<WalkOrientationAdapter> _currentOrientationUi;
  bool _isEndPath = false;            // the user has reached the end of the path
  bool _isDetectionWasTried = false;  // the receiver was ready once. Later walks do not wait for it
  RoutineHandle _gnssConnectionRoutine, _accuracyCheckRoutine;
};

}  // namespace plom
