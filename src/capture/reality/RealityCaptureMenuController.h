// The screen on which the user records a video of the site, with the phone's positions, or scans the site into a model.
// It also has the list of recordings that are still on the phone.
#pragma once

#include "ARMeshingFacade.h"
#include "CaptureLocator.h"
#include "GnssAccuracyBubblesController.h"
#include "IGnssManager.h"
#include "ISceneManager.h"
#include "RecordTimerController.h"
#include "SceneVideoRecorder.h"
#include "StoredData.h"
#include "TransitionTableFsm.h"
#include "UploadHistoryMenuController.h"
#include "VideosInHistoryCounter.h"

namespace plom {

enum class RealityCaptureState { RecordVideo, ModelCapture, StartScreen, VideosHistory, Exit };
PLOM_DESCRIBE_ENUM(RealityCaptureState, RecordVideo, ModelCapture, StartScreen, VideosHistory, Exit)

enum class RealityCaptureEvent {
  StartVideoRecording,
  StopVideoRecording,
  StartModelCapturing,
  StopModelCapturing,
  ShowVideosUploadingHistory,
  HideVideosUploadingHistory,
  ShowStartScreen,
  CloseMenu
};
PLOM_DESCRIBE_ENUM(RealityCaptureEvent, StartVideoRecording, StopVideoRecording, StartModelCapturing,
                   StopModelCapturing, ShowVideosUploadingHistory, HideVideosUploadingHistory, ShowStartScreen,
                   CloseMenu)

class RealityCaptureMenuController : public Component {
 public:
  RealityCaptureMenuController();

  Event<> CloseMenuTrigerred;
  bool ShouldShowMainMenuBeforeClose = false;
  float MaxVideoLength = 60;  // seconds

  Ref<SceneObject> StartScreen, RecordingScreen, ModelScreen, HistoryButton, VideoPanel, LidarPanel, VideoSwitch,
      LidarSwitch, NothingAllowedMessage;
  Ref<RecordTimerController> RecordTimer;
  Ref<UploadHistoryMenuController> HistoryPanel;
  Ref<VideosInHistoryCounter> HistoryCounter;
  Ref<GnssAccuracyBubblesController> AccuracyBubbles;
  Ref<Canvas> ScreenCanvas;

  // Throws std::invalid_argument if an argument is null. realityCaptureConfig stores the user's choice between scans
  // (true) and videos (false) for the next time.
  void Initialize(IEllipsoidDataDetector* ellipsoidDataDetector,
                  std::shared_ptr<IRealityCapturesUploadHistory> realityCapturesUploadHistory, GnssMode gnssMode,
                  IGnssManager* gnssManager, std::shared_ptr<StoredBooleanData> realityCaptureConfig);

  void StartVideoRecord() { TriggerEvent(RealityCaptureEvent::StartVideoRecording); }
  void StopVideoRecord() { FinishVideo(StopReason::User); }
  void StartModelCapture() { TriggerEvent(RealityCaptureEvent::StartModelCapturing); }
  void StopModelCapture() { FinishScan(StopReason::User); }
  void OnRecordSwitch(bool isScan);
  void CloseMenu();  // during a recording or scan, first asks the user if it may be discarded
  void ShowHistory() { TriggerEvent(RealityCaptureEvent::ShowVideosUploadingHistory); }
  void HideHistory() { TriggerEvent(RealityCaptureEvent::HideVideosUploadingHistory); }
  void HideMenu() { CloseMenuTrigerred.Invoke(); }

  RealityCaptureState State() const { return _fsm.GetCurrentState(); }

  void OnCreated() override;
  void OnEnabled() override;
  void OnFirstFrame() override;
  void OnEveryFrame() override;
  void OnPause(bool isPaused) override;
  void OnDisabled() override;

 private:
  using RecordedPose = RealityCaptureCoordinatesViewModel;
  void TriggerEvent(RealityCaptureEvent event) { _fsm.TriggerEvent(event, false); }
  void CreateStates();
  void ShowModeControls();
  void UpdateHistoryButton();

  void StartRecording();                      // of a video
  enum class StopReason { User, Automatic };  // after an automatic stop, the user gets a message
  void FinishVideo(StopReason reason);
  void FinishScan(StopReason reason);
  static void NotifyIfStoppedAutomatically(StopReason reason);
  void DiscardVideo();
  void WriteCoordinates();  // called once a second during a video; adds the phone's pose to _videoRegistration
  RecordedPose TakePoseSample();
  static void SendTelemetry(const RecordedPose& poseSample);
  void WarnIfGnssIsLost();
  static Routine SavePreview(std::filesystem::path previewFile);
  void HandleFailedScan(const char* messageKey);
  void StoreScan(MeshData scan);
  void ShowScreenAfterRecording();

  const LogPtr _log = LogManager::GetLogger<RealityCaptureMenuController>();
  TransitionTableFsm<RealityCaptureEvent, RealityCaptureState, RealityCaptureMenuController> _fsm;
  Ref<SceneVideoRecorder> _videoRecorder;
  Ref<CaptureLocator> _captureLocator;  // on another object, so it can correct recordings after this screen is closed
  Ref<ARMeshingFacade> _meshScanner;
  Ref<IEllipsoidDataDetector> _ellipsoid;
  std::shared_ptr<IRealityCapturesUploadHistory> _uploadHistory;
  GnssMode _gnssMode{};
  Ref<IGnssManager> _gnssManager;
  std::shared_ptr<StoredBooleanData> _isScanMode;
  bool _isVideoAllowed = false, _isScanAllowed = false;

  bool _isRecordingVideo = false, _isScanning = false;
  double _videoStartedAt = 0;
  std::shared_ptr<RealityCaptureVideoCreateViewModel> _videoRegistration;  // describes the current or last video
  // False if the last pose lacks the fix that the mode ExternalOnly requires. The warning sets it to true again.
  bool _hasRequiredGnssFix = true;
  double _secondsWithoutGnss = 0;
};

void BuildRealityCaptureMenu(SceneObject& root);

}  // namespace plom
