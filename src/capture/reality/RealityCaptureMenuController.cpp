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
constexpr std::string_view SAMPLING = "WriteCoordinates";
constexpr const char* RECORDING_FAILED = "RealityCapture/recording_failed";

template <class T>
void Expect(const T& value, const char* name) {
  if (!value) throw std::invalid_argument(Format("[RealityCaptureMenuController]: Argument {0} is null", name));
}

std::filesystem::path DataFile(std::string name) {
  for (const char* letter : {"/", ":"}) name = Replace(name, letter, "-");
  return CurrentPhone().System->DataFolder() / Replace(name, " ", "_");
}

std::string GeneralTime() { return FormatTime(CurrentClock().UtcNow(), "MM/dd/yyyy HH:mm:ss"); }

CompanyPtr ActiveCompany() { return ExecutionContext::Instance().ActiveCompany(); }

// Degrees from north.
double Direction(double degrees) {
  constexpr double FULL_TURN = 360;
  return std::fmod(degrees + 2 * FULL_TURN, FULL_TURN);
}

// From the phone's heading to the camera's axis, which the three angles of a sample describe.
double TurnOfCameraAxis() { return double(MainCamera().Euler().y) - MainCamera().Heading(); }

double HorizontalAccuracyOf(const GnssData& fix) {
  return fix.IsValid() ? fix.MetaInfo.HorizontalAccuracy : DEFAULT_HORIZONTAL_ACCURACY;
}

void Place(RealityCaptureCoordinatesViewModel& sample, const LocationEstimate& estimate) {
  sample.HorizontalAccuracy = HorizontalAccuracyOf(estimate.Fix);
  sample.Latitude = estimate.Place.Latitude;
  sample.Longitude = estimate.Place.Longitude;
  if (!estimate.Fix.IsValid() || !estimate.Fix.Altitude) return;  // a receiver may know its place alone
  sample.Altitude = estimate.Place.Altitude;
  sample.VerticalAccuracy = estimate.Fix.MetaInfo.VerticalAccuracy.value_or(DEFAULT_VERTICAL_ACCURACY);
}

// Stands in the phone's own frame, and is written as it lies on the Earth.
class ScannedModel {
 public:
  explicit ScannedModel(MeshData scanned) : _mesh(std::make_shared<Mesh>(std::move(scanned))) {}

  // By the phone's heading at the end of the scan.
  void Write(const std::filesystem::path& file, double heading) const {
    const auto object = SceneObject::Create("Scan");
    const std::shared_ptr<void> removing(nullptr, [object](void*) { DestroyNow(object); });
    auto& mesh = AddToRoot(*object).Add<MeshRenderer>();
    mesh.SetSharedMesh(_mesh);
    ObjExporter::MeshToFile(mesh, file, static_cast<float>(heading - _headingInScene));
  }

 private:
  MeshPtr _mesh;
  double _headingInScene = MainCamera().Heading();
};

// Whoever sends the file reads it meanwhile. Its time stays that of the scan.
Routine WriteOnceItWaits(ScannedModel model, CapturePtr capture, double heading) {
  while (capture->UploadingState == UploadingState::InProgress) co_yield NextFrame{};
  std::error_code isGone;
  const auto made = std::filesystem::last_write_time(capture->FilePath, isGone);
  if (isGone) co_return;
  model.Write(capture->FilePath, heading);
  std::filesystem::last_write_time(capture->FilePath, made);
}

}  // namespace

void RealityCaptureMenuController::OnCreated() {
  _film = &Object().Add<SceneVideoRecorder>();
  _captureLocator = &SingletonOf<UserLocationManager>().Object().GetOrAdd<CaptureLocator>();
  SceneObject* const origin = FindObject("ArSessionOrigin");
  _meshing = &(origin ? *origin : Object()).GetOrAdd<ARMeshingFacade>();
}

void RealityCaptureMenuController::OnEnabled() { CurrentPhone().Screen->LockOrientation(ScreenOrientation::Portrait); }
void RealityCaptureMenuController::OnDisabled() { CurrentPhone().Screen->AllowEveryOrientation(); }

void RealityCaptureMenuController::Initialize(
    IEllipsoidDataDetector* ellipsoidDataDetector,
    std::shared_ptr<IRealityCapturesUploadHistory> realityCapturesUploadHistory, GnssMode gnssMode,
    IGnssManager* gnssManager, std::shared_ptr<StoredBooleanData> realityCaptureConfig) {
  ThrowIfEmpty(ellipsoidDataDetector, "ellipsoidDataDetector");
  Expect(realityCapturesUploadHistory, "realityCapturesUploadHistory");
  Expect(gnssManager, "gnssManager");
  Expect(realityCaptureConfig, "realityCaptureConfig");
  _ellipsoid = ellipsoidDataDetector;
  _history = std::move(realityCapturesUploadHistory);
  _gnssMode = gnssMode;
  _gnssManager = gnssManager;
  _config = std::move(realityCaptureConfig);

  History->Initialize(_history, RectTransformFitter(ScreenCanvas, ScreenCanvas->UnitSize(), &RectOf(Object())));
  HistoryCounter->Initialize(_history);
  ShowHistoryButton();
  const CompanyPtr company = ActiveCompany();
  _isVideoAllowed = company->RealityCaptureProvider != RealityCaptureProvider::Undefined;
  _isScanAllowed = company->UseLidar && ARMeshingFacade::IsMeshingSupported();
  ShowModes();
}

void RealityCaptureMenuController::ShowModes() {
  VideoPanel->SetActive(_isVideoAllowed && !_config->Data);
  LidarPanel->SetActive(_isScanAllowed && _config->Data);
  VideoSwitch->SetActive(_isVideoAllowed);
  LidarSwitch->SetActive(_isScanAllowed);
  VideoSwitch->Get<ImageGraphic>()->SetTint(_config->Data ? GLASS_COLOUR : ACCENT_COLOUR);
  LidarSwitch->Get<ImageGraphic>()->SetTint(_config->Data ? ACCENT_COLOUR : GLASS_COLOUR);
  NothingAllowed->SetActive(!_isVideoAllowed && !_isScanAllowed);
}

void RealityCaptureMenuController::OnRecordSwitch(bool isScan) {
  _config->Data = isScan;
  ShowModes();
}

void RealityCaptureMenuController::ShowHistoryButton() {
  HistoryButton->SetActive(_history->RealityCapturesCount() > 0);
}

void RealityCaptureMenuController::CloseMenu() {
  ShouldShowMainMenuBeforeClose = false;
  const auto close = [this] { TriggerEvent(RealityCaptureEvent::CloseMenu); };
  _isRecording || _isScanning ? History->ConfirmDeletion(close) : close();
}

// ---- the machine ----

RealityCaptureMenuController::RealityCaptureMenuController()
    : _fsm(this, RealityCaptureState::StartScreen, "RealityCaptureMenuController") {
  DescribeStates();
}

void RealityCaptureMenuController::DescribeStates() {
  using S = RealityCaptureState;
  using E = RealityCaptureEvent;
  using M = RealityCaptureMenuController;
  _fsm.CreateState(S::RecordVideo).Enter([](M& menu) {
    menu.RecordingScreen->SetActive(true);
    menu.StartRecording();
  });
  _fsm.CreateState(S::ModelCapture)
      .Enter([](M& menu) {
        if (!menu._film->HasFreeSpace()) return menu.TellFailure(RECORDING_FAILED);
        menu.ModelScreen->SetActive(true);
        menu._meshing->StartProcessing();
        menu._isScanning = true;
      })
      .Exit([](M& menu) { menu.ModelScreen->SetActive(false); });
  _fsm.CreateState(S::StartScreen)
      .Enter([](M& menu) {
        menu.StartScreen->SetActive(true);
        menu.ShowHistoryButton();
      })
      .Exit([](M& menu) { menu.StartScreen->SetActive(false); });
  _fsm.CreateState(S::VideosHistory).Enter([](M& menu) { menu.History->ShowMenu(); }).Exit([](M& menu) {
    menu.History->HideMenu();
  });
  _fsm.CreateState(S::Exit).Enter([](M& menu) { menu.CloseMenuTrigerred.Invoke(); });

  _fsm.AddTransition(S::StartScreen, E::ShowVideosUploadingHistory, S::VideosHistory);
  _fsm.AddTransition(S::StartScreen, E::StartVideoRecording, S::RecordVideo);
  _fsm.AddTransition(S::StartScreen, E::StartModelCapturing, S::ModelCapture);
  _fsm.AddTransition(S::StartScreen, E::CloseMenu, S::Exit);
  _fsm.AddTransition(S::RecordVideo, E::CloseMenu, S::Exit, std::mem_fn(&M::DiscardRecording));
  _fsm.AddTransition(S::ModelCapture, E::CloseMenu, S::Exit, [](M& menu) { menu._meshing->StopProcessing(); });
  for (const auto& [state, stopped] :
       {std::pair(S::RecordVideo, E::StopVideoRecording), std::pair(S::ModelCapture, E::StopModelCapturing)}) {
    _fsm.AddTransition(state, stopped, {}, std::mem_fn(&M::ChooseNextScreen));
    _fsm.AddTransition(state, E::ShowVideosUploadingHistory, S::VideosHistory);
    _fsm.AddTransition(state, E::ShowStartScreen, S::StartScreen);
  }
  _fsm.AddTransition(S::VideosHistory, E::HideVideosUploadingHistory, S::StartScreen);
  _fsm.AddTransition(S::VideosHistory, E::CloseMenu, S::Exit);
}

void RealityCaptureMenuController::OnFirstFrame() { StartRoutine(_fsm.StartFsm()); }

void RealityCaptureMenuController::ChooseNextScreen() {
  ShowHistoryButton();
  TriggerEvent(_history->RealityCapturesCount() == 1 ? RealityCaptureEvent::ShowVideosUploadingHistory
                                                     : RealityCaptureEvent::ShowStartScreen);
}

// ---- films ----

void RealityCaptureMenuController::StartRecording() {
  RecordTimer->RecordingLength = static_cast<int>(MaxVideoLength);
  RecordTimer->ResetTimer();
  try {
    _film->Start(PORTRAIT_VIDEO_FORMAT);
  } catch (...) {
    _log->LogException(std::current_exception());
    NotifyUser(NotificationType::Error, RECORDING_FAILED);
    RecordingScreen->SetActive(false);
    return TriggerEvent(RealityCaptureEvent::ShowStartScreen);
  }
  _captureLocator->StartCapture();
  _recordingSince = CurrentClock().FrameSeconds();
  _isRecording = true;
  _registration =
      std::make_shared<RealityCaptureVideoCreateViewModel>("record_" + GeneralTime(), std::vector<Sample>(), _gnssMode,
                                                           PORTRAIT_VIDEO_FORMAT.Width, PORTRAIT_VIDEO_FORMAT.Height);
  StartTimer(std::string(SAMPLING), 0, 1, [this] { WriteCoordinates(); });
}

void RealityCaptureMenuController::OnEveryFrame() {
  if (_isRecording) {
    const double seconds = CurrentClock().FrameSeconds() - _recordingSince;
    RecordTimer->SetTimerValue(seconds);
    RecordTimer->FillCircle(1);
    if (seconds >= MaxVideoLength || !_film->IsRunning()) EndFilm(EndedBy::Itself);
  }
  CheckGnss();
}

// The phone takes the camera away from an application that is not seen, and may begin tracking anew afterwards. What
// was filmed or scanned until then is kept.
void RealityCaptureMenuController::OnPause(bool isPaused) {
  if (!isPaused) return;
  EndFilm(EndedBy::Itself);
  EndScan(EndedBy::Itself);
}

void RealityCaptureMenuController::TellEnd(EndedBy whom) {
  if (whom == EndedBy::Itself) NotifyUser(NotificationType::Warning, "RealityCapture/recording_ended");
}

void RealityCaptureMenuController::CheckGnss() {
  constexpr double PATIENCE_SECONDS = 5;
  if (_isGnssValid) return;
  _withoutGnssSeconds += CurrentClock().FrameDelta();
  if (_withoutGnssSeconds < PATIENCE_SECONDS) return;
  NotifyUser(NotificationType::Warning, "RealityCapture/gnss_disconnection");
  _isGnssValid = true;
  _withoutGnssSeconds = 0;
}

// The film is finished later, even when the screen has gone by then. Its record is stored at once: the phone may end
// the application without another frame.
void RealityCaptureMenuController::EndFilm(EndedBy whom) {
  if (!std::exchange(_isRecording, false)) return;
  History->ConfirmationDialog->HideDialog();  // it is kept, whatever was asked
  RecordingScreen->SetActive(false);
  CancelTimer(SAMPLING);
  RecordTimer->ResetTimer();
  const std::filesystem::path preview = DataFile("preview_" + GeneralTime() + ".png");
  SingletonOf<UserLocationManager>().StartRoutine(SavePreview(preview));  // which outlives the screen
  _registration->FileName = "record_" + GeneralTime();
  const CompanyPtr company = ActiveCompany();
  const auto capture =
      std::make_shared<RealityCapture>(_film->File(), _registration, company->Slug, company->TeamSlug, preview);
  _history->AddVideoToHistory(capture);
  _film->Finish([menu = Ref<RealityCaptureMenuController>(this), history = _history, capture, log = _log, whom](
                    const std::filesystem::path&, const std::string& failure) {
    if (!failure.empty()) {
      log->LogError(failure);
      NotifyUser(NotificationType::Error, RECORDING_FAILED);
      const std::vector<CapturePtr> listed = history->GetHistory();
      if (std::ranges::count(listed, capture) > 0) history->RemoveVideoFromHistory(capture);
    } else if (menu) {
      menu->History->AddVideoToHistory(capture);
      TellEnd(whom);
    }
    if (menu)
      menu->TriggerEvent(failure.empty() ? RealityCaptureEvent::StopVideoRecording
                                         : RealityCaptureEvent::ShowStartScreen);
  });
}

Routine RealityCaptureMenuController::SavePreview(std::filesystem::path file) {
  RoutineOf<Image> taking = CaptureScreenshot();
  co_yield taking;
  const auto saving = RunJob(
      [file, picture = std::any_cast<const Image&>(taking.Current())] { ReplaceFile(file, EncodePng(picture)); });
  co_yield Operation(saving);
  saving->Result();  // which throws what went wrong
}

void RealityCaptureMenuController::DiscardRecording() {
  if (!std::exchange(_isRecording, false)) return;  // a film that is being finished stays
  CancelTimer(SAMPLING);
  _film->Discard();
}

// ---- where the phone was ----

void RealityCaptureMenuController::WriteCoordinates() {
  std::vector<Sample>& samples = _registration->Coordinates;
  samples.push_back(TakeSample());
  const double turn = TurnOfCameraAxis();
  _captureLocator->Locate([film = _registration, number = samples.size() - 1, turn, history = _history](
                              const LocationEstimate& estimate, double heading) {
    Sample& sample = film->Coordinates[number];
    sample.Azimuth = Direction(heading + turn);
    if (!sample.Validated) Place(sample, estimate);
    history->SaveRegistration(film);
  });
  SendTelemetry(samples.back());
}

RealityCaptureMenuController::Sample RealityCaptureMenuController::TakeSample() {
  const SceneObject& camera = MainCamera();
  const Vector3 angles = camera.Euler();
  Sample sample;
  const double seconds = _isRecording ? CurrentClock().FrameSeconds() - _recordingSince : 0;
  sample.Time = DurationText(std::chrono::milliseconds(std::llround(seconds * 1000)));
  sample.Yaw = static_cast<std::int32_t>(angles.y);
  sample.Pitch = static_cast<std::int32_t>(angles.x);
  sample.Roll = static_cast<std::int32_t>(angles.z);
  sample.Altitude = _ellipsoid->GetEllipsoidalHeightOfThePoint(
      camera.Position(), SingletonOf<UserLocationManager>().GetUserLocation().Altitude);
  sample.VerticalAccuracy = DEFAULT_VERTICAL_ACCURACY;

  const GnssData receivers = _gnssMode == GnssMode::ExternalOnly ? _gnssManager->ReadGnss() : GnssData();
  sample.Validated = receivers.IsValid() && SingletonOf<PhoneLocator>().CanLocatePhone();
  if (sample.Validated) {
    Place(sample, {SingletonOf<PhoneLocator>().LocatePhone(receivers), LocationSource::Gnss, receivers});
    _withoutGnssSeconds = 0;
  }
  _isGnssValid = _gnssMode != GnssMode::ExternalOnly || receivers.IsValid();
  return sample;
}

void RealityCaptureMenuController::SendTelemetry(const Sample& sample) {
  const IArSession& ar = *CurrentPhone().Ar;
  JsonMap<std::string> event{{"ARSessionState", ToText(ar.State())},
                             {"NotTrackingReason", ToText(ar.NotTrackingReason())}};
  VisitMembers<Sample>([&](std::string_view name, auto member) {
    event.emplace_back(std::string(name), Format("{0}", sample.*member));
  });
  Telemetry::Instance().Send(Constants::TelemetryEvents::REALITY_CAPTURE_VIDEO_RECORD, std::move(event));
}

// ---- scans ----

void RealityCaptureMenuController::EndScan(EndedBy whom) {
  if (!std::exchange(_isScanning, false)) return;
  History->ConfirmationDialog->HideDialog();
  const char* failure = RECORDING_FAILED;
  try {
    MeshData scanned = _meshing->StopProcessing();
    if (scanned.Positions.empty()) failure = "RealityCapture/nothing_scanned";
    AddScan(std::move(scanned));
    TellEnd(whom);
    TriggerEvent(RealityCaptureEvent::StopModelCapturing);
  } catch (...) {
    _log->LogException(std::current_exception());
    TellFailure(failure);
  }
}

void RealityCaptureMenuController::TellFailure(const char* term) {
  NotifyUser(NotificationType::Error, term);
  TriggerEvent(RealityCaptureEvent::ShowStartScreen);
}

void RealityCaptureMenuController::AddScan(MeshData scanned) {
  if (scanned.Positions.empty()) throw std::runtime_error("The phone has not understood its surroundings yet.");
  Bounds bounds{scanned.Positions.front(), scanned.Positions.front()};
  for (const Vector3& position : scanned.Positions) bounds.Include(position);
  const Vector3 pivot(bounds.Centre().x, bounds.Minimum.y, bounds.Centre().z);
  for (Vector3& position : scanned.Positions) position -= pivot;

  const std::filesystem::path file = DataFile(FormatTime(CurrentClock().UtcNow(), "yyyy-MM-dd HH:mm:ss.fff") + ".obj");
  Sample sample = TakeSample();
  sample.Altitude = sample.Validated ? sample.Altitude + (pivot.y - MainCamera().Position().y)  // the fix's own
                                     : SingletonOf<ISceneManager>().HeightAboveTrueGround(pivot);
  const auto registration = std::make_shared<RealityCaptureModelCreateViewModel>(
      sample, _gnssMode, sample.Validated ? AltitudeMode::Absolute : AltitudeMode::RelativeToGround);
  const CompanyPtr company = ActiveCompany();
  const auto capture =
      std::make_shared<RealityCapture>(file, registration, company->Slug, company->TeamSlug, std::filesystem::path());
  const ScannedModel model(std::move(scanned));
  const double headingNow = FindUserHeading();
  model.Write(file, headingNow);
  _captureLocator->StartCapture();
  _captureLocator->LocatePoint(pivot, [registration, capture, turn = TurnOfCameraAxis(), history = _history, model,
                                       written = headingNow](const LocationEstimate& estimate, double heading) mutable {
    Sample& known = registration->Coordinate;
    known.Latitude = estimate.Place.Latitude;
    known.Longitude = estimate.Place.Longitude;
    if (!known.Validated) known.HorizontalAccuracy = HorizontalAccuracyOf(estimate.Fix);
    known.Azimuth = Direction(heading + turn);
    if (std::exchange(written, heading) != heading)
      SingletonOf<UserLocationManager>().StartRoutine(WriteOnceItWaits(model, capture, heading));
    history->SaveRegistration(registration);
  });
  SendTelemetry(registration->Coordinate);
  _history->AddVideoToHistory(capture);
  History->AddVideoToHistory(capture);
}

}  // namespace plom
