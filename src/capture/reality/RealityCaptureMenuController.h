// Records the site as a film that knows where it was taken, or scans it into a model, and lists what was recorded.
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
      LidarSwitch, NothingAllowed;
  Ref<RecordTimerController> RecordTimer;
  Ref<UploadHistoryMenuController> History;
  Ref<VideosInHistoryCounter> HistoryCounter;
  Ref<GnssAccuracyBubblesController> AccuracyBubbles;
  Ref<Canvas> ScreenCanvas;

  // A missing one is an std::invalid_argument. The flag chooses the mode, true for scans; it outlives the screen.
  void Initialize(IEllipsoidDataDetector* ellipsoidDataDetector,
                  std::shared_ptr<IRealityCapturesUploadHistory> realityCapturesUploadHistory, GnssMode gnssMode,
                  IGnssManager* gnssManager, std::shared_ptr<StoredBooleanData> realityCaptureConfig);

  void StartVideoRecord() { TriggerEvent(RealityCaptureEvent::StartVideoRecording); }
  void StopVideoRecord() { EndFilm(EndedBy::User); }
  void StartModelCapture() { TriggerEvent(RealityCaptureEvent::StartModelCapturing); }
  void StopModelCapture() { EndScan(EndedBy::User); }
  void OnRecordSwitch(bool isScan);
  void CloseMenu();  // what is being filmed or scanned goes only once its user has said so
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
  using Sample = RealityCaptureCoordinatesViewModel;
  void TriggerEvent(RealityCaptureEvent event) { _fsm.TriggerEvent(event, false); }
  void DescribeStates();
  void ShowModes();
  void ShowHistoryButton();

  void StartRecording();
  enum class EndedBy { User, Itself };  // who may believe that it goes on
  void EndFilm(EndedBy whom);
  void EndScan(EndedBy whom);
  static void TellEnd(EndedBy whom);
  void DiscardRecording();
  void WriteCoordinates();
  Sample TakeSample();
  static void SendTelemetry(const Sample& sample);
  void CheckGnss();
  static Routine SavePreview(std::filesystem::path file);
  void TellFailure(const char* term);
  void AddScan(MeshData scanned);
  void ChooseNextScreen();

  const LogPtr _log = LogManager::GetLogger<RealityCaptureMenuController>();
  TransitionTableFsm<RealityCaptureEvent, RealityCaptureState, RealityCaptureMenuController> _fsm;
  Ref<SceneVideoRecorder> _film;
  Ref<CaptureLocator> _captureLocator;  // outlives the screen: what it records may wait on the phone for hours
  Ref<ARMeshingFacade> _meshing;
  Ref<IEllipsoidDataDetector> _ellipsoid;
  std::shared_ptr<IRealityCapturesUploadHistory> _history;
  GnssMode _gnssMode{};
  Ref<IGnssManager> _gnssManager;
  std::shared_ptr<StoredBooleanData> _config;
  bool _isVideoAllowed = false, _isScanAllowed = false;

  bool _isRecording = false, _isScanning = false;
  double _recordingSince = 0;                                         // seconds of the frame's clock
  std::shared_ptr<RealityCaptureVideoCreateViewModel> _registration;  // of the last film
  bool _isGnssValid = true;
  double _withoutGnssSeconds = 0;
};

void BuildRealityCaptureMenu(SceneObject& root);

}  // namespace plom
