#include "ReportCreationController.h"

#include "AppSettings.h"
#include "CaptureUploads.h"
#include "Culture.h"
#include "ExecutionContext.h"
#include "Files.h"
#include "Localisation.h"
#include "Phone.h"
#include "Screen.h"
#include "ScreenPhoto.h"
#include "System.h"
#include "TellUser.h"

namespace plom {
namespace {

constexpr const char *IMAGE_MEDIA_TYPE = "ReportsImage", *AUDIO_MEDIA_TYPE = "NotesAudio";
constexpr const char *VIDEO_MEDIA_TYPE = "ReportsVideo", *VIDEO_CONTENT_TYPE = "video/mp4";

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
  _fsm.CreateState(VideoRecording).Enter([](Note& note) { return StartFilm(&note); }).Exit(std::mem_fn(&Note::EndFilm));
  _fsm.CreateState(ReportEditing)
      .Enter([](Note& note) {
        note.EditingScreen().SetActive(true);
        if (note._isFilmLost) note.RetakeVideoRequested();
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
  _fsm.AddTransition(CapturingPhoto, On::PhotoMade, ReportEditing, std::mem_fn(&Note::ShowPhoto));
  _fsm.AddTransition(CapturingPhoto, On::Canceled, End);
  _fsm.AddTransition(CapturingPhoto, On::RecordVideoRequested, VideoRecording);
  _fsm.AddTransition(VideoRecording, On::StopVideoRecordRequested, ReportEditing, std::mem_fn(&Note::ShowFilm));
  _fsm.AddTransition(VideoRecording, On::RetakeVideoRequested, CapturingPhoto, std::mem_fn(&Note::RemoveFilm));
  _fsm.AddTransition(ReportEditing, On::RetakePhotoRequested, CapturingPhoto, std::mem_fn(&Note::RemovePhoto));
  _fsm.AddTransition(ReportEditing, On::RetakeVideoRequested, CapturingPhoto, std::mem_fn(&Note::RemoveFilm));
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
  _whereabouts = &Object().Add<Whereabouts>();
  _film = &Object().Add<NoteFilm>();
  _film->Failed.AddListener(this, &Note::LoseFilm);
  RecordScreen->StopAudioRecording.AddListener(this, &Note::EndVoice);
  RecordScreen->CancelationRequested.AddListener(this, [this] { TriggerEvent(ReportEvent::Canceled); });
  LinkReportScreen->PlacemarkSelected.AddListener(this, &Note::ObjectSelected);
}

void ReportCreationController::OnFirstFrame() { _log->LogInfo("Start"); }

void ReportCreationController::OnEveryFrame() {
  if (!_film->IsRunning()) return;
  _whereabouts->GoOn();
  const double seconds = _film->Seconds();
  VideoTimer->SetTimerValue(seconds);
  VideoTimer->FillCircle(1);
  if (seconds >= AppSettings::Instance().VideoRecordingMaxLength || _film->IsBroken())
    StopVideoRecordingButtonPressed();
}

void ReportCreationController::OnPause(bool isPaused) {
  if (isPaused) StopVideoRecordingButtonPressed();
}

void ReportCreationController::OnDestroyed() { AllowTurning(); }

// ---- questions ----

// False once a button has led away from the screen, until the machine follows.
bool ReportCreationController::IsShowing(ReportState state, const SceneObject& screen) const {
  return State() == state && screen.IsActiveSelf();
}

void ReportCreationController::AskToRemove(const char* question, void (ReportCreationController::*remove)()) {
  if (!IsShowing(ReportState::ReportEditing, EditingScreen())) return;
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

void ReportCreationController::DismissChangesButtonPressed() {
  if (IsShowing(ReportState::ReportEditing, EditingScreen())) AskToDiscard(EditingScreen());
}

void ReportCreationController::RemoveVoiceButtonClicked() {
  AskToRemove("NoteCreation/remove_voice", &ReportCreationController::RemoveVoice);
}

void ReportCreationController::RemoveLinkButtonClicked() {
  AskToRemove("NoteCreation/remove_link", &ReportCreationController::RemoveLink);
}

// ---- the camera's screen ----

void ReportCreationController::CancelButtonPressed() {
  if (State() != ReportState::CapturingPhoto) return TriggerEvent(ReportEvent::Canceled);
  if (!IsShowing(ReportState::CapturingPhoto, *CapturingScreen)) return;
  // While a picture is taken anew, the rest of the note waits.
  const bool holdsSomething =
      RecordScreen->RecordedAudioClip || _linkedPlacemark || !CommentScreen->TextNoteInputField->Text().empty();
  if (holdsSomething) return AskToDiscard(*CapturingScreen);
  CapturingScreen->SetActive(false);
  TriggerEvent(ReportEvent::Canceled);
}

void ReportCreationController::MakePhotoButtonPressed() {
  if (!IsShowing(ReportState::CapturingPhoto, *CapturingScreen)) return;
  CapturingScreen->SetActive(false);
  RunCoroutine(AsTask(TakePhoto(this)).ContinueWith([this](const Task<>& taking) {
    if (!taking.IsFaulted()) return TriggerEvent(ReportEvent::PhotoMade);
    _log->LogException(taking.Exception());
    TellUser(NotificationType::Error, "RealityCapture/recording_failed");
    CapturingScreen->SetActive(true);
  }),
               *this);
}

void ReportCreationController::KeepViewpoint() {
  _whereabouts->Forget();  // where an earlier picture was taken
  _whereabouts->Tell([this](const OwnPlace& own, double heading) {
    _viewpoint = own.Place;
    _heading = heading;
  });
}

Routine ReportCreationController::TakePhoto(ReportCreationController* note) {
  note->KeepViewpoint();
  co_yield note->_photo.MakeScreenshot();
}

void ReportCreationController::ShowPhoto() {
  AllowTurning();
  PhotoPreview->SetTexture(_photo.Screenshot);
  VideoPreviewPanel->SetActive(false);
  PhotoPreviewPanel->SetActive(true);
}

void ReportCreationController::RemovePhoto() { _photo.RemoveScreenshot(); }

// ---- films ----

void ReportCreationController::RecordVideoButtonPressed() {
  if (!IsShowing(ReportState::CapturingPhoto, *CapturingScreen)) return;
  CapturingScreen->SetActive(false);
  TriggerEvent(ReportEvent::RecordVideoRequested);
}

Routine ReportCreationController::StartFilm(ReportCreationController* note) {
  note->VideoTimer->RecordingLength = static_cast<int>(AppSettings::Instance().VideoRecordingMaxLength);
  note->VideoTimer->ResetTimer();
  try {
    note->_film->Start();
    note->KeepViewpoint();
  } catch (...) {
    note->_log->LogException(std::current_exception());
    note->LoseFilm();
    note->RetakeVideoRequested();
    co_return;
  }
  RoutineOf<Image> taking = PhotographScreen();  // before the controls lie over it
  co_yield taking;
  note->_filmPreview = std::make_shared<Texture>(std::any_cast<const Image&>(taking.Current()));
  note->VideoRecordingScreen->SetActive(true);
}

void ReportCreationController::StopVideoRecordingButtonPressed() {
  if (!_film->IsRunning()) return;
  _film->Stop();
  TriggerEvent(ReportEvent::StopVideoRecordRequested);
}

void ReportCreationController::EndFilm() {
  VideoTimer->SetTimerValue(_film->Seconds());
  VideoDurationText->SetText(
      Format(ToUpperForUser(Localise("NoteCreation/note_creation_comment_sceen_video_preview_video_duration")),
             VideoTimer->TimerText->Text()));
  VideoRecordingScreen->SetActive(false);
}

void ReportCreationController::ShowFilm() {
  VideoPreview->SetTexture(_filmPreview);
  PhotoPreviewPanel->SetActive(false);
  VideoPreviewPanel->SetActive(true);
}

// The camera's screen comes back as soon as nothing else is under way.
void ReportCreationController::LoseFilm() {
  _isFilmLost = true;
  TellUser(NotificationType::Error, "RealityCapture/recording_failed");
  if (State() == ReportState::ReportEditing) RetakeVideoRequested();
}

void ReportCreationController::RemoveFilm() {
  _film->Remove();
  _isFilmLost = false;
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
                 .ComeBack = [this] { TriggerEvent(ReportEvent::SendingFaulted); },
                 .StaysUnderSign = true});
}

Routine ReportCreationController::Send(ReportCreationController* note) {
  const Routine filming = note->_sending.WithWayBack(AwaitFilm(note));
  co_yield filming;
  const Routine sending = note->_sending.Tell(SendFilmed(note), "SystemMessages/successfully_to_send_report",
                                              "SystemMessages/failed_to_send_report");
  co_yield sending;
}

// The user knows already if it has failed.
Routine ReportCreationController::AwaitFilm(ReportCreationController* note) {
  const Until filmed{[note] { return !note->_film->IsBeingFinished(); }};
  co_yield filmed;
  if (note->_isFilmLost) throw std::runtime_error("The film of the note could not be finished.");
}

Routine ReportCreationController::SendFilmed(ReportCreationController* note) {
  const std::string server = AppSettings::Instance().BackendServerUrl;
  const CompaniesApiClient companies(server, SessionProperties());
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  CompaniesApiClient::Note record{.DeviceId = ExecutionContext::Instance().GetProperty<std::string>("DeviceId"),
                                  .TextMessage = note->CommentScreen->TextNoteInputField->Text(),
                                  .LinkedObject = note->_linkedPlacemark};

  const Routine uploading = note->_sending.WithWayBack(UploadMedia(note));
  co_yield uploading;
  record.Latitude = note->_viewpoint.Latitude;  // which may be known better by now
  record.Longitude = note->_viewpoint.Longitude;
  record.Azimuth = note->_heading;
  record.ScreenshotUrl = note->_photo.Address;
  record.VideoRecord = note->_film->Address;
  record.VoiceRecordingUrl = note->RecordScreen->Address;
  co_yield companies.CreateNote(company->Slug, company->TeamSlug, record);
}

// What has arrived with an earlier try is not sent again.
Routine ReportCreationController::UploadMedia(ReportCreationController* note) {
  const MediaApiClient media(AppSettings::Instance().BackendServerUrl, SessionProperties());
  if (note->_photo.HasScreenshot() && note->_photo.Address.empty()) {
    const auto uploading = AsTask(UploadPhoto(media, note->_photo.ScreenshotData, IMAGE_MEDIA_TYPE));
    co_yield uploading.Run();
    note->_photo.Address = uploading.Result();
  }
  if (const std::filesystem::path file = note->_film->File(); !file.empty() && note->_film->Address.empty()) {
    const auto reading = RunJob([file] { return ReadFile(file); });
    co_yield Operation(reading);
    note->_log->LogInfoFormat(" Data bytes length: {0}", reading->Result().size());
    const auto uploading =
        AsTask(media.UploadFile(file.filename().string(), reading->Result(), VIDEO_MEDIA_TYPE, VIDEO_CONTENT_TYPE));
    co_yield uploading.Run();
    note->_film->Address = uploading.Result();
  }
  if (note->RecordScreen->RecordedAudioClip && note->RecordScreen->Address.empty()) {
    const VoiceRecordController& voice = *note->RecordScreen;
    const auto uploading = AsTask(UploadVoice(media, *voice.RecordedAudioClip, voice.ClipName, AUDIO_MEDIA_TYPE));
    co_yield uploading.Run();
    note->RecordScreen->Address = uploading.Result();
  }
}

}  // namespace plom
