#include "ReportCreationController.h"

#include "AppSettings.h"
#include "CaptureUploads.h"
#include "Clock.h"
#include "Culture.h"
#include "ExecutionContext.h"
#include "Files.h"
#include "Localisation.h"
#include "NotifyUser.h"
#include "Phone.h"
#include "Screen.h"
#include "ScreenPhoto.h"
#include "ScreenshotCreator.h"

namespace plom {
namespace {

constexpr const char *IMAGE_MEDIA_TYPE = "ReportsImage", *AUDIO_MEDIA_TYPE = "NotesAudio";
constexpr const char *VIDEO_MEDIA_TYPE = "ReportsVideo", *VIDEO_CONTENT_TYPE = "video/mp4";
constexpr const char* RECORDING_FAILED = "RealityCapture/recording_failed";

void LockUpright() { CurrentPhone().Screen->LockOrientation(ScreenOrientation::Portrait); }
void AllowTurning() { CurrentPhone().Screen->AllowEveryOrientation(); }

}  // namespace

ReportCreationController::ReportCreationController()
    : _fsm(this, ReportState::CapturingPhoto, "NoteCreationController") {
  DescribeStates();
  DescribeRows();
}

void ReportCreationController::DescribeStates() {
  using enum ReportState;
  using Note = ReportCreationController;
  _fsm.CreateState(CapturingPhoto)
      .Enter([](Note& note) {
        LockUpright();
        note.CapturingScreen->SetActive(true);
      })
      .Exit([](Note& note) {
        note.Dialog->HideDialog();
        note.CapturingScreen->SetActive(false);
      });
  _fsm.CreateState(VideoRecording).Enter([](Note& note) { return StartFilm(&note); }).Exit([](Note& note) {
    note.VideoRecordingScreen->SetActive(false);
  });
  _fsm.CreateState(ReportEditing)
      .Enter([](Note& note) {
        note.ShowPicture();
        note.EditingScreen().SetActive(true);
        if (note._pictures.back()->HasFailed) note.RetakeVideoRequested();
      })
      .Exit([](Note& note) {
        note.Dialog->HideDialog();
        note.EditingScreen().SetActive(false);
      });
  _fsm.CreateState(SendingNote).Enter(std::mem_fn(&Note::StartSending));
  _fsm.CreateState(RecordingVoice).Exit([](Note& note) { note.RecordScreen->RemoveRecordingView(); });
  _fsm.CreateState(End).Enter(std::mem_fn(&Note::FinishReporting));
  _fsm.CreateState(LinkingReport)
      .Enter([](Note& note) { note.LinkReportScreen->Object().SetActive(true); })
      .Exit([](Note& note) { note.LinkReportScreen->Object().SetActive(false); });
}

void ReportCreationController::DescribeRows() {
  using enum ReportState;
  using On = ReportEvent;
  using Note = ReportCreationController;
  _fsm.AddTransition(CapturingPhoto, On::PhotoMade, ReportEditing);
  _fsm.AddTransition(CapturingPhoto, On::RetakeCanceled, ReportEditing);
  _fsm.AddTransition(CapturingPhoto, On::Canceled, End);
  _fsm.AddTransition(CapturingPhoto, On::RecordVideoRequested, VideoRecording);
  _fsm.AddTransition(VideoRecording, On::StopVideoRecordRequested, ReportEditing);
  _fsm.AddTransition(VideoRecording, On::RetakeVideoRequested, CapturingPhoto);
  _fsm.AddTransition(ReportEditing, On::RetakePhotoRequested, CapturingPhoto);
  _fsm.AddTransition(ReportEditing, On::RetakeVideoRequested, CapturingPhoto);
  _fsm.AddTransition(ReportEditing, On::NoteCreated, SendingNote);
  _fsm.AddTransition(ReportEditing, On::AddVoiceRequested, RecordingVoice, std::mem_fn(&Note::AskForMicrophone));
  _fsm.AddTransition(RecordingVoice, On::StopAudioRecordRequested, ReportEditing, std::mem_fn(&Note::KeepVoice));
  _fsm.AddTransition(RecordingVoice, On::Canceled, ReportEditing, std::mem_fn(&Note::ShowPermissionScreen));
  _fsm.AddTransition(RecordingVoice, On::CancelVoiceRecordRequested, ReportEditing, std::mem_fn(&Note::RemoveVoice));
  _fsm.AddTransition(SendingNote, On::SendingDone, End);
  _fsm.AddTransition(SendingNote, On::SendingFaulted, ReportEditing);
  _fsm.AddTransition(ReportEditing, On::LinkReportRequested, LinkingReport);
  _fsm.AddTransition(LinkingReport, On::ReportLinked, ReportEditing);
  _fsm.AddTransition(LinkingReport, On::Canceled, ReportEditing);
}

void ReportCreationController::Init(const Ref<ICursorState>& cursorState) {
  LinkReportScreen->Initialize(cursorState);
  StartRoutine(_fsm.StartFsm());
}

void ReportCreationController::OnCreated() {
  using Note = ReportCreationController;
  _captureLocator = &Object().Add<CaptureLocator>();
  _recorder = &Object().Add<SceneVideoRecorder>();
  RecordScreen->StopAudioRecording.AddListener(this, &Note::EndVoice);
  RecordScreen->CancelationRequested.AddListener(this, [this] { TriggerEvent(ReportEvent::Canceled); });
  LinkReportScreen->PlacemarkSelected.AddListener(this, &Note::ObjectSelected);
}

void ReportCreationController::OnFirstFrame() { _log->LogInfo("Start"); }

void ReportCreationController::OnEveryFrame() {
  if (!_filmed) return;
  _captureLocator->UpdateCapturePose();
  const double seconds = FilmedSeconds();
  VideoTimer->SetTimerValue(seconds);
  VideoTimer->FillCircle(1);
  if (seconds >= AppSettings::Instance().VideoRecordingMaxLength || !_recorder->IsRunning())
    StopVideoRecordingButtonPressed();
}

void ReportCreationController::OnPause(bool isPaused) {
  if (isPaused) StopVideoRecordingButtonPressed();
}

void ReportCreationController::OnDestroyed() {
  _pictures.clear();  // with their files
  AllowTurning();
}

// ---- questions ----

void ReportCreationController::AskToRemove(const char* question, void (ReportCreationController::*remove)()) {
  EditingScreen().SetActive(false);
  const auto comeBack = [this] { EditingScreen().SetActive(true); };
  const auto removing = [this, remove, comeBack] {
    (this->*remove)();
    comeBack();
  };
  Dialog->Ask(Localise(question), Localise("NoteCreation/remove"), removing, comeBack);
}

void ReportCreationController::AskToDiscard(SceneObject& below) {
  below.SetActive(false);
  Dialog->AskToDiscard([this] { FinishReporting(); }, [&below] { below.SetActive(true); });
}

void ReportCreationController::DismissChangesButtonPressed() { AskToDiscard(EditingScreen()); }

void ReportCreationController::RemoveVoiceButtonClicked() {
  AskToRemove("NoteCreation/remove_voice", &ReportCreationController::RemoveVoice);
}

void ReportCreationController::RemoveLinkButtonClicked() {
  AskToRemove("NoteCreation/remove_link", &ReportCreationController::RemoveLink);
}

// ---- the camera's screen ----

void ReportCreationController::CancelButtonPressed() {
  if (State() != ReportState::CapturingPhoto) return TriggerEvent(ReportEvent::Canceled);
  std::erase_if(_pictures, [](const NoteMediaPtr& picture) { return picture->HasFailed; });
  const bool isTakenAnew = !_pictures.empty();
  // The rest of a note whose only film has failed.
  const bool holdsSomething =
      RecordScreen->RecordedAudioClip || _linkedPlacemark || !CommentScreen->TextNoteInputField->Text().empty();
  if (!isTakenAnew && holdsSomething) return AskToDiscard(*CapturingScreen);
  CapturingScreen->SetActive(false);
  TriggerEvent(isTakenAnew ? ReportEvent::RetakeCanceled : ReportEvent::Canceled);
}

void ReportCreationController::MakePhotoButtonPressed() {
  CapturingScreen->SetActive(false);
  RunCoroutine(AsTask(TakePhoto(this)).ContinueWith([this](const Task<>& taking) {
    if (!taking.IsFaulted()) return TriggerEvent(ReportEvent::PhotoMade);
    _log->LogException(taking.Exception());
    NotifyUser(NotificationType::Error, "NoteCreation/photo_failed");
    CapturingScreen->SetActive(true);
  }),
               *this);
}

void ReportCreationController::KeepViewpoint(const NoteMediaPtr& picture) {
  _captureLocator->StartCapture();
  _captureLocator->Locate([kept = std::weak_ptr(picture)](const LocationEstimate& estimate, double heading) {
    const auto told = kept.lock();
    if (!told) return;
    told->Viewpoint = estimate.Place;
    told->Heading = heading;
  });
}

Routine ReportCreationController::TakePhoto(ReportCreationController* note) {
  const auto photo = std::make_shared<NoteMedia>();
  note->KeepViewpoint(photo);
  ScreenshotCreator screen;
  co_yield screen.MakeScreenshot();
  photo->Preview = screen.Screenshot;
  photo->Photo = std::move(screen.ScreenshotData);
  note->_pictures = {photo};
}

void ReportCreationController::ShowPicture() {
  const NoteMedia& picture = *_pictures.back();
  const bool isFilm = picture.IsVideo();
  (isFilm ? VideoPreview : PhotoPreview)->SetTexture(picture.Preview);
  VideoDurationText->SetText(
      Format(ToUpperForUser(Localise("NoteCreation/note_creation_comment_sceen_video_preview_video_duration")),
             picture.Length));
  PhotoPreviewPanel->SetActive(!isFilm);
  VideoPreviewPanel->SetActive(isFilm);
  if (!isFilm) AllowTurning();
}

// ---- films ----

void ReportCreationController::RecordVideoButtonPressed() {
  CapturingScreen->SetActive(false);
  TriggerEvent(ReportEvent::RecordVideoRequested);
}

Routine ReportCreationController::StartFilm(ReportCreationController* note) {
  note->VideoTimer->RecordingLength = static_cast<int>(AppSettings::Instance().VideoRecordingMaxLength);
  note->VideoTimer->ResetTimer();
  const auto film = std::make_shared<NoteMedia>();
  try {
    note->_recorder->Start(PORTRAIT_VIDEO_FORMAT);
    note->KeepViewpoint(film);
  } catch (...) {
    note->_log->LogException(std::current_exception());
    NotifyUser(NotificationType::Error, RECORDING_FAILED);
    note->RetakeVideoRequested();
    co_return;
  }
  note->_filmedSince = CurrentClock().FrameSeconds();
  note->_filmed = film;
  RoutineOf<Image> taking = CaptureScreenshot();  // before the controls lie over it
  co_yield taking;
  film->Preview = std::make_shared<Texture>(std::any_cast<const Image&>(taking.Current()));
  note->VideoRecordingScreen->SetActive(true);
}

double ReportCreationController::FilmedSeconds() const { return CurrentClock().FrameSeconds() - _filmedSince; }

void ReportCreationController::StopVideoRecordingButtonPressed() {
  if (!_filmed) return;
  VideoTimer->SetTimerValue(FilmedSeconds());
  _filmed->Length = VideoTimer->TimerText->Text();
  _pictures.push_back(std::exchange(_filmed, nullptr));
  const auto keep = [note = Ref(this), wanted = std::weak_ptr(_pictures.back())](const std::filesystem::path& file,
                                                                                 const std::string& failure) {
    const NoteMediaPtr film = wanted.lock();
    NoteMedia dropped;  // takes its file along
    (film ? *film : dropped).VideoFile = file;
    if (film && note) note->KeepFilm(film, failure);
  };
  _recorder->Finish(keep);
  TriggerEvent(ReportEvent::StopVideoRecordRequested);
}

// After a failure the camera's screen comes back as soon as nothing else is under way.
void ReportCreationController::KeepFilm(const NoteMediaPtr& film, const std::string& failure) {
  const auto place = std::ranges::find(_pictures, film);
  if (failure.empty()) return void(_pictures.erase(_pictures.begin(), place));
  _log->LogError(failure);
  film->HasFailed = true;
  if (film != _pictures.back()) return;
  NotifyUser(NotificationType::Error, RECORDING_FAILED);
  if (State() == ReportState::ReportEditing) RetakeVideoRequested();
}

// ---- the voice message ----

void ReportCreationController::AskForMicrophone() {
  _isVoiceWanted = true;
  RecordScreen->CheckVoicePermissions();
}

void ReportCreationController::CancelRecordingVoice() {
  _isVoiceWanted = false;
  RecordScreen->StopRecording();
}

void ReportCreationController::EndVoice() {
  TriggerEvent(_isVoiceWanted ? ReportEvent::StopAudioRecordRequested : ReportEvent::CancelVoiceRecordRequested);
}

void ReportCreationController::KeepVoice() {
  const auto& clip = RecordScreen->RecordedAudioClip;
  CommentScreen->ShowRecord(clip ? std::optional(clip->Seconds()) : std::nullopt);
}

void ReportCreationController::RemoveVoice() {
  RecordScreen->RemoveVoiceRecord();
  CommentScreen->ShowRecord(std::nullopt);
}

void ReportCreationController::ShowPermissionScreen() {
  RemoveVoice();
  RecordScreen->ShowPermissionScreen(EditingScreen());
}

// ---- the link ----

void ReportCreationController::ObjectSelected(const PlacemarkPtr& model) {
  _linkedPlacemark = model;
  CommentScreen->LinkedPlacemarkPreview->Show(*model);
  TriggerEvent(ReportEvent::ReportLinked);
}

void ReportCreationController::RemoveLink() {
  _linkedPlacemark = nullptr;
  CommentScreen->LinkedPlacemarkPreview->Hide();
}

// ---- sending ----

void ReportCreationController::StartSending() {
  _sending.Send({.Begin = [this] { return Send(this); },
                 .OnStored = [this] { TriggerEvent(ReportEvent::SendingDone); },
                 .ReopenForm = [this] { TriggerEvent(ReportEvent::SendingFaulted); },
                 .WaitsForResponse = true});
}

Routine ReportCreationController::Send(ReportCreationController* note) {
  const Routine filming = note->_sending.WithCancelButton(AwaitFilm(note));
  co_yield filming;
  const Routine sending = note->_sending.ReportOutcomeOf(SendFilmed(note), "SystemMessages/successfully_to_send_report",
                                                         "SystemMessages/failed_to_send_report");
  co_yield sending;
}

// The user knows already if it has failed.
Routine ReportCreationController::AwaitFilm(ReportCreationController* note) {
  const NoteMedia& picture = *note->_pictures.back();
  const Until ended{[&picture] { return picture.IsComplete() || picture.HasFailed; }};
  co_yield ended;
  if (picture.HasFailed) throw std::runtime_error("The film of the note could not be finished.");
}

Routine ReportCreationController::SendFilmed(ReportCreationController* note) {
  const std::string server = AppSettings::Instance().BackendServerUrl;
  const CompaniesApiClient companies(server, SessionProperties());
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  CompaniesApiClient::Note record{.DeviceId = ExecutionContext::Instance().GetProperty<std::string>("DeviceId"),
                                  .TextMessage = note->CommentScreen->TextNoteInputField->Text(),
                                  .LinkedObject = note->_linkedPlacemark};

  const Routine uploading = note->_sending.WithCancelButton(UploadMedia(note));
  co_yield uploading;
  const NoteMedia& picture = *note->_pictures.back();
  record.Latitude = picture.Viewpoint.Latitude;  // which may be known better by now
  record.Longitude = picture.Viewpoint.Longitude;
  record.Azimuth = picture.Heading;
  (picture.IsVideo() ? record.VideoRecord : record.ScreenshotUrl) = picture.Address;
  record.VoiceRecordingUrl = note->RecordScreen->Address;
  co_yield companies.CreateNote(company->Slug, company->TeamSlug, record);
}

// What has arrived with an earlier try is not sent again.
Routine ReportCreationController::UploadMedia(ReportCreationController* note) {
  const MediaApiClient media(AppSettings::Instance().BackendServerUrl, SessionProperties());
  NoteMedia& picture = *note->_pictures.back();
  if (picture.Address.empty() && !picture.IsVideo()) {
    const auto uploading = AsTask(UploadPhoto(media, picture.Photo, IMAGE_MEDIA_TYPE));
    co_yield uploading.Run();
    picture.Address = uploading.Result();
  } else if (picture.Address.empty()) {
    const auto reading = RunJob([file = picture.VideoFile] { return ReadFile(file); });
    co_yield Operation(reading);
    note->_log->LogInfoFormat(" Data bytes length: {0}", reading->Result().size());
    const auto uploading = AsTask(media.UploadFile(picture.VideoFile.filename().string(), reading->Result(),
                                                   VIDEO_MEDIA_TYPE, VIDEO_CONTENT_TYPE));
    co_yield uploading.Run();
    picture.Address = uploading.Result();
  }
  if (note->RecordScreen->RecordedAudioClip && note->RecordScreen->Address.empty()) {
    const VoiceRecordController& voice = *note->RecordScreen;
    const auto uploading = AsTask(UploadVoice(media, *voice.RecordedAudioClip, voice.ClipName, AUDIO_MEDIA_TYPE));
    co_yield uploading.Run();
    note->RecordScreen->Address = uploading.Result();
  }
}

}  // namespace plom
