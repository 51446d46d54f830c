/*
 * Runs the screen on which the user records videos or scans models, and passes the results to the
 * upload history. A state machine, built in the constructor and started in the first frame,
 * switches the screens; Initialize() must run before that, because the start screen reads the
 * history. A flag marks a running recording, and its finishing method clears the flag first, so
 * that a time limit and a pause cannot finish it twice. Position samples are stored at once and
 * corrected later by callbacks, which share the registration with the recording and do not need
 * this screen.
 */
#include "RealityCaptureMenuController.h"

#include "ArSession.h"
#include "Camera.h"
#include "Clock.h"
#include "Constants.h"
#include "Files.h"
#include "NotifyUser.h"
#include "ObjExporter.h"
#include "Phone.h"
#include "PhoneLocator.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Screen.h"
#include "ScreenPhoto.h"
#include "Screens.h"
#include "System.h"
#include "Telemetry.h"
#include "ThrowIfEmpty.h"
#include "TimeOfDay.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

constexpr double DEFAULT_HORIZONTAL_ACCURACY = 0.35, DEFAULT_VERTICAL_ACCURACY = 2.0;  // metres
constexpr std::string_view POSE_SAMPLING_TIMER = "WriteCoordinates";
constexpr const char* RECORDING_FAILED_KEY = "RealityCapture/recording_failed";

template <class T>
void ThrowIfNull(const T& value, const char* name) {
  if (!value) throw std::invalid_argument(Format("[RealityCaptureMenuController]: Argument {0} is null", name));
}

// The slashes of a date would be read as folders. "preview_05/01/2024 12:20:30.png" becomes
// "preview_05-01-2024_12-20-30.png" in the data folder.
std::filesystem::path DataFilePath(std::string name) {
  for (const char* invalidCharacter : {"/", ":"}) name = Replace(name, invalidCharacter, "-");
  return CurrentPhone().System->DataFolder() / Replace(name, " ", "_");
}

std::string CurrentTimeText() { return FormatTime(CurrentClock().UtcNow(), "MM/dd/yyyy HH:mm:ss"); }

CompanyPtr ActiveCompany() { return ExecutionContext::Instance().ActiveCompany(); }

// Returns the same direction in the range from 0 to 360 degrees.
double NormaliseHeading(double degrees) {
  constexpr double FULL_TURN = 360;
  // std::fmod() keeps the sign of its first argument, so two full turns are added first; this
  // covers inputs down to -720. For example, -190 gives 530 and then 170, and 360 gives 0.
  return std::fmod(degrees + 2 * FULL_TURN, FULL_TURN);
}

// Returns the angle from the phone's heading to the camera's yaw: 180 degrees if the phone is tilted past the vertical,
// otherwise about 0. It is added to the true heading, because the azimuth of a sample must fit its pitch and roll.
double CameraYawMinusHeading() { return double(MainCamera().Euler().y) - MainCamera().Heading(); }

double HorizontalAccuracyOf(const GnssData& fix) {
  return fix.IsValid() ? fix.MetaInfo.HorizontalAccuracy : DEFAULT_HORIZONTAL_ACCURACY;
}

void SetPosition(RealityCaptureCoordinatesViewModel& poseSample, const LocationEstimate& estimate) {
  poseSample.HorizontalAccuracy = HorizontalAccuracyOf(estimate.Fix);
  poseSample.Latitude = estimate.Position.Latitude;
  poseSample.Longitude = estimate.Position.Longitude;
  // Without an altitude in the fix, the sample keeps the altitude and vertical accuracy that
  // TakePoseSample() has given it.
  if (!estimate.Fix.IsValid() || !estimate.Fix.Altitude) return;
  poseSample.Altitude = estimate.Position.Altitude;
  poseSample.VerticalAccuracy = estimate.Fix.MetaInfo.VerticalAccuracy.value_or(DEFAULT_VERTICAL_ACCURACY);
}

// A scanned mesh whose axes are those of the world. Write() rotates the mesh to its true heading.
class ScannedModel {
 public:
  explicit ScannedModel(MeshData scan) : _mesh(std::make_shared<Mesh>(std::move(scan))) {}

  // Writes an OBJ file. `heading` is the phone's true heading at the end of the scan.
  void Write(const std::filesystem::path& file, double heading) const {
    // Each call uses a new object, because the exporter leaves the object rotated and a second
    // call would turn the mesh further.
    const auto scanObject = SceneObject::Create("Scan");
    // A shared_ptr runs its deleter even for a null pointer, so the object is also destroyed if
    // the export throws.
    const std::shared_ptr<void> destroyAtEnd(nullptr, [scanObject](void*) { DestroyNow(scanObject); });
    auto& scanRenderer = AddToRoot(*scanObject).Add<MeshRenderer>();
    scanRenderer.SetSharedMesh(_mesh);
    // The difference turns world directions into true ones. If the phone's true heading is 100 and
    // its heading in the world is 30, the mesh is rotated by 70 degrees, to which the exporter
    // adds 180.
    ObjExporter::MeshToFile(scanRenderer, file, static_cast<float>(heading - _phoneHeadingInWorld));
  }

 private:
  MeshPtr _mesh;
  // Read when the model is constructed, so this must happen while the phone still has the pose
  // that belongs to the true heading given to Write().
  double _phoneHeadingInWorld = MainCamera().Heading();
};

// Writes the scan's file again with a corrected heading. If the file is being uploaded, waits for the end of the
// upload. The file keeps its modification time, which is the time of the scan.
Routine RewriteScanFile(ScannedModel scannedModel, CapturePtr capture, double heading) {
  while (capture->UploadingState == UploadingState::InProgress) co_yield NextFrame{};
  std::error_code error;
  // Must be read before writing, which changes it; RealityCapture::CreationTime() returns this
  // time. After RemoveFile() the path is empty, and this call fails too.
  const auto scanTime = std::filesystem::last_write_time(capture->FilePath, error);
  if (error) co_return;  // the file has been deleted
  scannedModel.Write(capture->FilePath, heading);
  std::filesystem::last_write_time(capture->FilePath, scanTime);
}

}  // namespace

void RealityCaptureMenuController::OnCreated() {
  _videoRecorder = &Object().Add<SceneVideoRecorder>();
  // The locator sits on the manager's object and not on this screen's, so it can still deliver
  // corrections after the screen has been closed.
  _captureLocator = &SingletonOf<UserLocationManager>().Object().GetOrAdd<CaptureLocator>();
  SceneObject* const origin = FindObject("ArSessionOrigin");
  _meshScanner = &(origin ? *origin : Object()).GetOrAdd<ARMeshingFacade>();
}

void RealityCaptureMenuController::OnEnabled() { CurrentPhone().Screen->LockOrientation(ScreenOrientation::Portrait); }
void RealityCaptureMenuController::OnDisabled() { CurrentPhone().Screen->AllowEveryOrientation(); }

void RealityCaptureMenuController::Initialize(
    IEllipsoidDataDetector* ellipsoidDataDetector,
    std::shared_ptr<IRealityCapturesUploadHistory> realityCapturesUploadHistory, GnssMode gnssMode,
    IGnssManager* gnssManager, std::shared_ptr<StoredBooleanData> realityCaptureConfig) {
  ThrowIfEmpty(ellipsoidDataDetector, "ellipsoidDataDetector");
  ThrowIfNull(realityCapturesUploadHistory, "realityCapturesUploadHistory");
  ThrowIfNull(gnssManager, "gnssManager");
  ThrowIfNull(realityCaptureConfig, "realityCaptureConfig");
  _ellipsoid = ellipsoidDataDetector;
  _uploadHistory = std::move(realityCapturesUploadHistory);
  _gnssMode = gnssMode;
  _gnssManager = gnssManager;
  _isScanMode = std::move(realityCaptureConfig);

  HistoryPanel->Initialize(_uploadHistory,
                           RectTransformFitter(ScreenCanvas, ScreenCanvas->SizeInUnits(), &RectOf(Object())));
  HistoryCounter->Initialize(_uploadHistory);
  UpdateHistoryButton();
  const CompanyPtr company = ActiveCompany();
  _isVideoAllowed = company->RealityCaptureProvider != RealityCaptureProvider::Undefined;
  _isScanAllowed = company->UseLidar && ARMeshingFacade::IsMeshingSupported();
  ShowModeControls();
}

void RealityCaptureMenuController::ShowModeControls() {
  VideoPanel->SetActive(_isVideoAllowed && !_isScanMode->Data);
  LidarPanel->SetActive(_isScanAllowed && _isScanMode->Data);
  VideoSwitch->SetActive(_isVideoAllowed);
  LidarSwitch->SetActive(_isScanAllowed);
  VideoSwitch->Get<ImageGraphic>()->SetTint(_isScanMode->Data ? GLASS_COLOUR : ACCENT_COLOUR);
  LidarSwitch->Get<ImageGraphic>()->SetTint(_isScanMode->Data ? ACCENT_COLOUR : GLASS_COLOUR);
  NothingAllowedMessage->SetActive(!_isVideoAllowed && !_isScanAllowed);
}

void RealityCaptureMenuController::OnRecordSwitch(bool isScan) {
  _isScanMode->Data = isScan;
  ShowModeControls();
}

void RealityCaptureMenuController::UpdateHistoryButton() {
  HistoryButton->SetActive(_uploadHistory->RealityCapturesCount() > 0);
}

void RealityCaptureMenuController::CloseMenu() {
  ShouldShowMainMenuBeforeClose = false;
  const auto closeMenu = [this] { TriggerEvent(RealityCaptureEvent::CloseMenu); };
  // While something is being recorded, the event is left to the dialog as a callback. The
  // transitions for CloseMenu from the two recording states then throw the recording away.
  _isRecordingVideo || _isScanning ? HistoryPanel->AskToDeleteRecording(closeMenu) : closeMenu();
}

// ---- states ----

RealityCaptureMenuController::RealityCaptureMenuController()
    : _fsm(this, RealityCaptureState::StartScreen, "RealityCaptureMenuController") {
  CreateStates();
}

void RealityCaptureMenuController::CreateStates() {
  using S = RealityCaptureState;
  using E = RealityCaptureEvent;
  using M = RealityCaptureMenuController;
  // Has no exit action: FinishVideo() and the error path of StartRecording() hide the recording
  // screen themselves.
  _fsm.CreateState(S::RecordVideo).Enter([](M& menu) {
    menu.RecordingScreen->SetActive(true);
    menu.StartRecording();
  });
  _fsm.CreateState(S::ModelCapture)
      .Enter([](M& menu) {
        // The check of the video recorder serves scans too. On failure _isScanning stays false, so
        // FinishScan() has nothing to do.
        if (!menu._videoRecorder->HasFreeSpace()) return menu.HandleFailedScan(RECORDING_FAILED_KEY);
        menu.ModelScreen->SetActive(true);
        menu._meshScanner->StartProcessing();
        menu._isScanning = true;
      })
      .Exit([](M& menu) { menu.ModelScreen->SetActive(false); });
  _fsm.CreateState(S::StartScreen)
      .Enter([](M& menu) {
        menu.StartScreen->SetActive(true);
        menu.UpdateHistoryButton();
      })
      .Exit([](M& menu) { menu.StartScreen->SetActive(false); });
  _fsm.CreateState(S::VideosHistory).Enter([](M& menu) { menu.HistoryPanel->ShowMenu(); }).Exit([](M& menu) {
    menu.HistoryPanel->HideMenu();
  });
  _fsm.CreateState(S::Exit).Enter([](M& menu) { menu.CloseMenuTrigerred.Invoke(); });

  _fsm.AddTransition(S::StartScreen, E::ShowVideosUploadingHistory, S::VideosHistory);
  _fsm.AddTransition(S::StartScreen, E::StartVideoRecording, S::RecordVideo);
  _fsm.AddTransition(S::StartScreen, E::StartModelCapturing, S::ModelCapture);
  _fsm.AddTransition(S::StartScreen, E::CloseMenu, S::Exit);
  // DiscardVideo() does nothing if FinishVideo() has already taken the video, which can happen
  // while the file is still being completed.
  _fsm.AddTransition(S::RecordVideo, E::CloseMenu, S::Exit, std::mem_fn(&M::DiscardVideo));
  _fsm.AddTransition(S::ModelCapture, E::CloseMenu, S::Exit, [](M& menu) { menu._meshScanner->StopProcessing(); });
  for (const auto& [state, stopEvent] :
       {std::pair(S::RecordVideo, E::StopVideoRecording), std::pair(S::ModelCapture, E::StopModelCapturing)}) {
    // Names no target state. The action triggers a second event, and the next two transitions lead
    // from the recording state to the history or to the start screen.
    _fsm.AddTransition(state, stopEvent, {}, std::mem_fn(&M::ShowScreenAfterRecording));
    _fsm.AddTransition(state, E::ShowVideosUploadingHistory, S::VideosHistory);
    _fsm.AddTransition(state, E::ShowStartScreen, S::StartScreen);
  }
  _fsm.AddTransition(S::VideosHistory, E::HideVideosUploadingHistory, S::StartScreen);
  _fsm.AddTransition(S::VideosHistory, E::CloseMenu, S::Exit);
}

void RealityCaptureMenuController::OnFirstFrame() { StartRoutine(_fsm.StartFsm()); }

void RealityCaptureMenuController::ShowScreenAfterRecording() {
  UpdateHistoryButton();
  TriggerEvent(_uploadHistory->RealityCapturesCount() == 1 ? RealityCaptureEvent::ShowVideosUploadingHistory
                                                           : RealityCaptureEvent::ShowStartScreen);
}

// ---- videos ----

void RealityCaptureMenuController::StartRecording() {
  RecordTimer->RecordingLength = static_cast<int>(MaxVideoLength);
  RecordTimer->ResetTimer();
  // Must succeed before anything below changes: after an exception no flag is set, no timer runs
  // and no sample is taken.
  try {
    _videoRecorder->Start(PORTRAIT_VIDEO_FORMAT);
  } catch (...) {
    _log->LogException(std::current_exception());
    NotifyUser(NotificationType::Error, RECORDING_FAILED_KEY);
    RecordingScreen->SetActive(false);
    return TriggerEvent(RealityCaptureEvent::ShowStartScreen);
  }
  _captureLocator->CreateCapturePose();
  // The start time and the flag must be set before the sampling timer starts, because
  // TakePoseSample() computes the time of a sample from both.
  _videoStartedAt = CurrentClock().FrameStartedAt();
  _isRecordingVideo = true;
  // Each video gets a new registration. Late callbacks of an earlier video hold their own pointer
  // and so cannot write into this one.
  _videoRegistration = std::make_shared<RealityCaptureVideoCreateViewModel>(
      "record_" + CurrentTimeText(), std::vector<RecordedPose>(), _gnssMode, PORTRAIT_VIDEO_FORMAT.Width,
      PORTRAIT_VIDEO_FORMAT.Height);
  StartTimer(std::string(POSE_SAMPLING_TIMER), 0, 1, [this] { WriteCoordinates(); });
}

void RealityCaptureMenuController::OnEveryFrame() {
  if (_isRecordingVideo) {
    const double recordedSeconds = CurrentClock().FrameStartedAt() - _videoStartedAt;
    RecordTimer->SetTimerValue(recordedSeconds);
    RecordTimer->FillCircle(1);
    if (recordedSeconds >= MaxVideoLength || !_videoRecorder->IsRunning()) FinishVideo(StopReason::Automatic);
  }
  WarnIfGnssIsLost();
}

// When the user leaves the application, finishes the video or scan and adds it to the list. Recording cannot continue,
// because there is no camera image in the background, and because tracking may have a new origin afterwards.
void RealityCaptureMenuController::OnPause(bool isPaused) {
  if (!isPaused) return;
  FinishVideo(StopReason::Automatic);
  FinishScan(StopReason::Automatic);
}

void RealityCaptureMenuController::NotifyIfStoppedAutomatically(StopReason reason) {
  if (reason == StopReason::Automatic) NotifyUser(NotificationType::Warning, "RealityCapture/recording_ended");
}

void RealityCaptureMenuController::WarnIfGnssIsLost() {
  constexpr double TIMEOUT_SECONDS = 5;
  if (_hasRequiredGnssFix) return;
  _secondsWithoutGnss += CurrentClock().FrameDelta();
  if (_secondsWithoutGnss < TIMEOUT_SECONDS) return;
  NotifyUser(NotificationType::Warning, "RealityCapture/gnss_disconnection");
  // Set although there is still no fix, so that the warning does not appear in every frame. The
  // next sample without a required fix clears it, and the five seconds start again.
  _hasRequiredGnssFix = true;
  _secondsWithoutGnss = 0;
}

// Stops recording, and adds the video to the list at once, because the phone may end the application before the next
// frame. The video file is completed later, even if this screen has been closed by then.
void RealityCaptureMenuController::FinishVideo(StopReason reason) {
  if (!std::exchange(_isRecordingVideo, false)) return;
  HistoryPanel->ConfirmationDialog->HideDialog();  // closes the question about discarding the video
  RecordingScreen->SetActive(false);
  CancelTimer(POSE_SAMPLING_TIMER);
  RecordTimer->ResetTimer();
  // The path is fixed now, so the recording can refer to the preview before the image has been
  // written.
  const std::filesystem::path previewFile = DataFilePath("preview_" + CurrentTimeText() + ".png");
  SingletonOf<UserLocationManager>().StartRoutine(SavePreview(previewFile));  // the manager outlives this screen
  _videoRegistration->FileName = "record_" + CurrentTimeText();
  const CompanyPtr company = ActiveCompany();
  // Shares the registration with the callbacks of WriteCoordinates(), so corrections that arrive
  // after the end still reach the recording in the list.
  const auto capture = std::make_shared<RealityCapture>(_videoRecorder->VideoPath(), _videoRegistration, company->Slug,
                                                        company->TeamSlug, previewFile);
  _uploadHistory->AddVideoToHistory(capture);
  // The callback may run after the screen is gone. It therefore holds the history, the recording
  // and the log itself, and checks the reference to the menu before using it.
  _videoRecorder->Finish([menu = Ref<RealityCaptureMenuController>(this), history = _uploadHistory, capture, log = _log,
                          reason](const std::filesystem::path&, const std::string& failure) {
    if (!failure.empty()) {
      log->LogError(failure);
      NotifyUser(NotificationType::Error, RECORDING_FAILED_KEY);
      const std::vector<CapturePtr> recordings = history->GetHistory();
      if (std::ranges::count(recordings, capture) > 0) history->RemoveVideoFromHistory(capture);
    } else if (menu) {
      menu->HistoryPanel->AddVideoToHistory(capture);
      NotifyIfStoppedAutomatically(reason);
    }
    if (menu)
      menu->TriggerEvent(failure.empty() ? RealityCaptureEvent::StopVideoRecording
                                         : RealityCaptureEvent::ShowStartScreen);
  });
}

Routine RealityCaptureMenuController::SavePreview(std::filesystem::path previewFile) {
  RoutineOf<Image> screenshot = CaptureScreenshot();
  co_yield screenshot;
  const auto saveJob = RunJob([previewFile, picture = std::any_cast<const Image&>(screenshot.LastValue())] {
    ReplaceFile(previewFile, EncodePng(picture));
  });
  co_yield Operation(saveJob);
  saveJob->Result();  // throws if saving has failed
}

void RealityCaptureMenuController::DiscardVideo() {
  if (!std::exchange(_isRecordingVideo, false)) return;  // the video is already in the list, and stays there
  CancelTimer(POSE_SAMPLING_TIMER);
  _videoRecorder->Discard();
}

// ---- the phone's positions ----

void RealityCaptureMenuController::WriteCoordinates() {
  std::vector<RecordedPose>& poseSamples = _videoRegistration->Coordinates;
  poseSamples.push_back(TakePoseSample());
  // Kept from the moment of the sample, because the camera may have turned by the time the
  // callback runs.
  const double yawMinusHeading = CameraYawMinusHeading();
  // The callback finds the sample by its index, because a reference would become invalid when the
  // vector grows.
  _captureLocator->LocateCapture([registration = _videoRegistration, sampleIndex = poseSamples.size() - 1,
                                  yawMinusHeading,
                                  history = _uploadHistory](const LocationEstimate& estimate, double heading) {
    RecordedPose& poseSample = registration->Coordinates[sampleIndex];
    // With a heading of 350 and a tilted phone that adds 180, the sum of 530 becomes 170.
    poseSample.Azimuth = NormaliseHeading(heading + yawMinusHeading);
    // A validated sample keeps the position from its own fix; only its azimuth is corrected.
    if (!poseSample.Validated) SetPosition(poseSample, estimate);
    history->SaveRegistration(registration);
  });
  SendTelemetry(poseSamples.back());
}

RealityCaptureMenuController::RecordedPose RealityCaptureMenuController::TakePoseSample() {
  const SceneObject& camera = MainCamera();
  const Vector3 cameraAngles = camera.Euler();
  RecordedPose poseSample;
  // StoreScan() also calls this method; without a running video the time is 0.
  const double recordedSeconds = _isRecordingVideo ? CurrentClock().FrameStartedAt() - _videoStartedAt : 0;
  poseSample.Time = DurationText(std::chrono::milliseconds(std::llround(recordedSeconds * 1000)));
  poseSample.Yaw = static_cast<std::int32_t>(cameraAngles.y);
  poseSample.Pitch = static_cast<std::int32_t>(cameraAngles.x);
  poseSample.Roll = static_cast<std::int32_t>(cameraAngles.z);
  poseSample.Altitude = _ellipsoid->GetEllipsoidalHeightOfThePoint(
      camera.Position(), SingletonOf<UserLocationManager>().GetUserLocation().Altitude);
  poseSample.VerticalAccuracy = DEFAULT_VERTICAL_ACCURACY;

  const GnssData fix = _gnssMode == GnssMode::ExternalOnly ? _gnssManager->ReadGnss() : GnssData();
  // A valid fix is not enough: the phone locator must also be able to derive the phone's position
  // from it. Otherwise latitude, longitude and horizontal accuracy are left for the locator's
  // callback.
  poseSample.Validated = fix.IsValid() && SingletonOf<PhoneLocator>().CanLocatePhone();
  if (poseSample.Validated) {
    SetPosition(poseSample, {SingletonOf<PhoneLocator>().LocatePhone(fix), LocationSource::Gnss, fix});
    _secondsWithoutGnss = 0;
  }
  // In the other modes no fix is required, which keeps WarnIfGnssIsLost() silent.
  _hasRequiredGnssFix = _gnssMode != GnssMode::ExternalOnly || fix.IsValid();
  return poseSample;
}

void RealityCaptureMenuController::SendTelemetry(const RecordedPose& poseSample) {
  const IArSession& arSession = *CurrentPhone().Ar;
  JsonMap<std::string> eventProperties{{"ARSessionState", ToText(arSession.State())},
                                       {"NotTrackingReason", ToText(arSession.NotTrackingReason())}};
  VisitMembers<RecordedPose>([&](std::string_view name, auto member) {
    eventProperties.emplace_back(std::string(name), Format("{0}", poseSample.*member));
  });
  Telemetry::Instance().Send(Constants::TelemetryEvents::REALITY_CAPTURE_VIDEO_RECORD, std::move(eventProperties));
}

// ---- scans ----

void RealityCaptureMenuController::FinishScan(StopReason reason) {
  if (!std::exchange(_isScanning, false)) return;
  HistoryPanel->ConfirmationDialog->HideDialog();
  // Kept outside the try block, because the handler needs it. For an empty scan the key changes
  // first, then StoreScan() throws, and the user gets the more exact message.
  const char* failureMessageKey = RECORDING_FAILED_KEY;
  try {
    MeshData scan = _meshScanner->StopProcessing();
    if (scan.Positions.empty()) failureMessageKey = "RealityCapture/nothing_scanned";
    StoreScan(std::move(scan));
    NotifyIfStoppedAutomatically(reason);
    // Comes after StoreScan(), because the action of this event counts the recordings in the
    // history.
    TriggerEvent(RealityCaptureEvent::StopModelCapturing);
  } catch (...) {
    _log->LogException(std::current_exception());
    HandleFailedScan(failureMessageKey);
  }
}

void RealityCaptureMenuController::HandleFailedScan(const char* messageKey) {
  NotifyUser(NotificationType::Error, messageKey);
  TriggerEvent(RealityCaptureEvent::ShowStartScreen);
}

void RealityCaptureMenuController::StoreScan(MeshData scan) {
  if (scan.Positions.empty()) throw std::runtime_error("The scan has no surfaces.");
  // Starts at a real vertex, so that the bounds do not take in the origin as well; this needs the
  // check above.
  Bounds scanBounds{scan.Positions.front(), scan.Positions.front()};
  for (const Vector3& position : scan.Positions) scanBounds.Include(position);
  // Centre of the floor area at the lowest height. A scan with x from 2 to 6, y from -1.5 to 1 and
  // z from 0 to 4 has the pivot (4, -1.5, 2), and its vertex (6, 1, 0) becomes (2, 2.5, -2).
  const Vector3 pivot(scanBounds.Centre().x, scanBounds.Minimum.y, scanBounds.Centre().z);
  for (Vector3& position : scan.Positions) position -= pivot;

  const std::filesystem::path objFile =
      DataFilePath(FormatTime(CurrentClock().UtcNow(), "yyyy-MM-dd HH:mm:ss.fff") + ".obj");
  // The sample describes the camera, so a validated altitude is moved to the pivot: 100 metres at
  // a camera height of 1.5 and a pivot height of 0 become 98.5.
  RecordedPose poseSample = TakePoseSample();
  // The scan's altitude is absolute if the sample has a validated fix. Otherwise it is the height above the ground.
  poseSample.Altitude = poseSample.Validated ? poseSample.Altitude + (pivot.y - MainCamera().Position().y)
                                             : SingletonOf<ISceneManager>().HeightAboveTerrain(pivot);
  const auto registration = std::make_shared<RealityCaptureModelCreateViewModel>(
      poseSample, _gnssMode, poseSample.Validated ? AltitudeMode::Absolute : AltitudeMode::RelativeToGround);
  const CompanyPtr company = ActiveCompany();
  const auto capture = std::make_shared<RealityCapture>(objFile, registration, company->Slug, company->TeamSlug,
                                                        std::filesystem::path());
  // Must be created in the pose for which FindUserHeading() is asked next, because it remembers
  // the camera's heading in the world.
  const ScannedModel scannedModel(std::move(scan));
  const double phoneHeading = FindUserHeading();
  // Writes the file before the recording enters the history. If writing throws, FinishScan()
  // reports the failure and no entry is added.
  scannedModel.Write(objFile, phoneHeading);
  _captureLocator->CreateCapturePose();
  _captureLocator->LocateCapturedPoint(
      pivot, [registration, capture, yawMinusHeading = CameraYawMinusHeading(), history = _uploadHistory, scannedModel,
              writtenHeading = phoneHeading](const LocationEstimate& estimate, double heading) mutable {
        RecordedPose& scanSample = registration->Coordinate;
        // The position comes from the estimate even for a validated sample, because that sample
        // has the phone's position and the scan lies at the pivot.
        scanSample.Latitude = estimate.Position.Latitude;
        scanSample.Longitude = estimate.Position.Longitude;
        if (!scanSample.Validated) scanSample.HorizontalAccuracy = HorizontalAccuracyOf(estimate.Fix);
        scanSample.Azimuth = NormaliseHeading(heading + yawMinusHeading);
        // Remembers the new heading and compares it with the last one. After a file written for
        // 90, an estimate of 93 starts a rewrite, and a second 93 does not.
        if (std::exchange(writtenHeading, heading) != heading)
          SingletonOf<UserLocationManager>().StartRoutine(RewriteScanFile(scannedModel, capture, heading));
        history->SaveRegistration(registration);
      });
  SendTelemetry(registration->Coordinate);
  _uploadHistory->AddVideoToHistory(capture);
  HistoryPanel->AddVideoToHistory(capture);
}

}  // namespace plom
