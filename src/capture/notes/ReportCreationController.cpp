/*
 * Runs the creation of a note as a state machine: buttons and callbacks trigger events, the
 * transition table selects the next state, and enter and exit actions switch the screens. Photos
 * and videos go into _media, whose last entry is previewed and sent. A video joins _media when its
 * recording stops, but its file arrives later through a callback, so sending first waits for it.
 * Uploads store their URLs, which lets a repeated attempt continue where the last one failed.
 * Init() starts the machine and needs the widgets that the builder sets.
 */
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
constexpr const char* RECORDING_FAILED_KEY = "RealityCapture/recording_failed";

// Entering the camera state locks the screen to portrait. ShowMediaPreview() lifts the lock for a
// photo, and OnDestroyed() lifts it in any case.
void LockPortrait() { CurrentPhone().Screen->LockOrientation(ScreenOrientation::Portrait); }
void AllowAllOrientations() { CurrentPhone().Screen->AllowEveryOrientation(); }

}  // namespace

ReportCreationController::ReportCreationController()
    : _fsm(this, ReportState::CapturingPhoto, "NoteCreationController") {
  CreateStates();
  AddTransitions();
}

void ReportCreationController::CreateStates() {
  using enum ReportState;
  using Note = ReportCreationController;
  _fsm.CreateState(CapturingPhoto)
      .Enter([](Note& note) {
        LockPortrait();
        note.CapturingScreen->SetActive(true);
      })
      .Exit([](Note& note) {
        // The question whether to discard the note may be open on this screen.
        note.Dialog->HideDialog();
        note.CapturingScreen->SetActive(false);
      });
  _fsm.CreateState(VideoRecording).Enter([](Note& note) { return StartVideo(&note); }).Exit([](Note& note) {
    note.VideoRecordingScreen->SetActive(false);
  });
  // _media must not be empty in this state, because the preview and the check below read its last
  // entry.
  _fsm.CreateState(ReportEditing)
      .Enter([](Note& note) {
        note.ShowMediaPreview();
        note.FormScreen().SetActive(true);
        // A video can fail while the user records a voice message, picks a link or sends the note.
        // HandleFinishedVideo() does not change the state then, so the return to the form leads on
        // to the camera here.
        if (note._media.back()->HasVideoFailed) note.RetakeVideoRequested();
      })
      .Exit([](Note& note) {
        // A dialog can still be open when a failed video forces the change to the camera screen.
        note.Dialog->HideDialog();
        note.FormScreen().SetActive(false);
      });
  _fsm.CreateState(SendingNote).Enter(std::mem_fn(&Note::StartSendingNote));
  // Has no enter action: the transition into this state calls RequestVoiceRecording(), which
  // starts the work.
  _fsm.CreateState(RecordingVoice).Exit([](Note& note) { note.RecordScreen->RemoveRecordingView(); });
  _fsm.CreateState(End).Enter(std::mem_fn(&Note::FinishReporting));
  _fsm.CreateState(LinkingReport)
      .Enter([](Note& note) { note.LinkReportScreen->Object().SetActive(true); })
      .Exit([](Note& note) { note.LinkReportScreen->Object().SetActive(false); });
}

// The optional last argument is an action that belongs to the transition. It lets the three ways
// out of RecordingVoice treat the clip differently although they all end in the form.
void ReportCreationController::AddTransitions() {
  using enum ReportState;
  using Event = ReportEvent;
  using Note = ReportCreationController;
  _fsm.AddTransition(CapturingPhoto, Event::PhotoMade, ReportEditing);
  _fsm.AddTransition(CapturingPhoto, Event::RetakeCanceled, ReportEditing);
  _fsm.AddTransition(CapturingPhoto, Event::Canceled, End);
  _fsm.AddTransition(CapturingPhoto, Event::RecordVideoRequested, VideoRecording);
  _fsm.AddTransition(VideoRecording, Event::StopVideoRecordRequested, ReportEditing);
  // Used by StartVideo() when the recorder cannot start.
  _fsm.AddTransition(VideoRecording, Event::RetakeVideoRequested, CapturingPhoto);
  // Both retake events open the same camera screen, where the user can choose a photo or a video.
  // The earlier one stays in _media until a new one replaces it.
  _fsm.AddTransition(ReportEditing, Event::RetakePhotoRequested, CapturingPhoto);
  _fsm.AddTransition(ReportEditing, Event::RetakeVideoRequested, CapturingPhoto);
  _fsm.AddTransition(ReportEditing, Event::NoteCreated, SendingNote);
  _fsm.AddTransition(ReportEditing, Event::AddVoiceRequested, RecordingVoice,
                     std::mem_fn(&Note::RequestVoiceRecording));
  _fsm.AddTransition(RecordingVoice, Event::StopAudioRecordRequested, ReportEditing,
                     std::mem_fn(&Note::UpdateVoiceRow));
  // This event comes from the recorder's CancelationRequested. The Cancel button of the recorder
  // takes the next transition instead.
  _fsm.AddTransition(RecordingVoice, Event::Canceled, ReportEditing, std::mem_fn(&Note::ShowPermissionScreen));
  _fsm.AddTransition(RecordingVoice, Event::CancelVoiceRecordRequested, ReportEditing,
                     std::mem_fn(&Note::RemoveVoiceMessage));
  _fsm.AddTransition(SendingNote, Event::SendingDone, End);
  // The form keeps its content, and files that were already uploaded keep their URLs for the next
  // attempt.
  _fsm.AddTransition(SendingNote, Event::SendingFaulted, ReportEditing);
  _fsm.AddTransition(ReportEditing, Event::LinkReportRequested, LinkingReport);
  _fsm.AddTransition(LinkingReport, Event::ReportLinked, ReportEditing);
  _fsm.AddTransition(LinkingReport, Event::Canceled, ReportEditing);
}

void ReportCreationController::Init(const Ref<ICursorState>& cursorState) {
  LinkReportScreen->Initialize(cursorState);
  StartRoutine(_fsm.StartFsm());
}

void ReportCreationController::OnCreated() {
  using Note = ReportCreationController;
  _captureLocator = &Object().Add<CaptureLocator>();
  _videoRecorder = &Object().Add<SceneVideoRecorder>();
  RecordScreen->StopAudioRecording.AddListener(this, &Note::HandleVoiceRecordingEnd);
  RecordScreen->CancelationRequested.AddListener(this, [this] { TriggerEvent(ReportEvent::Canceled); });
  LinkReportScreen->PlacemarkSelected.AddListener(this, &Note::ObjectSelected);
}

void ReportCreationController::OnFirstFrame() { _log->LogInfo("Start"); }

// Does its work only while a video is being recorded: it updates the capture pose and the timer,
// and ends the recording when needed.
void ReportCreationController::OnEveryFrame() {
  if (!_currentVideo) return;
  _captureLocator->UpdateCapturePose();
  const double videoSeconds = ElapsedVideoSeconds();
  VideoTimer->SetTimerValue(videoSeconds);
  VideoTimer->FillCircle(1);
  // Also ends the recording if the recorder has stopped by itself. With a limit of 60 seconds, a
  // frame at 59.98 continues and one at 60.01 stops.
  if (videoSeconds >= AppSettings::Instance().VideoRecordingMaxLength || !_videoRecorder->IsRunning())
    StopVideoRecordingButtonPressed();
}

void ReportCreationController::OnPause(bool isPaused) {
  // Does nothing if no video is being recorded, so the state needs no check here.
  if (isPaused) StopVideoRecordingButtonPressed();
}

void ReportCreationController::OnDestroyed() {
  _media.clear();  // also deletes the video files
  AllowAllOrientations();
}

// ---- questions ----

void ReportCreationController::AskToRemove(const char* question, void (ReportCreationController::*remove)()) {
  // The state remains ReportEditing while the question is open; just the form's visibility
  // changes, and both answers restore it.
  FormScreen().SetActive(false);
  const auto showForm = [this] { FormScreen().SetActive(true); };
  const auto removeAndShowForm = [this, remove, showForm] {
    (this->*remove)();
    showForm();
  };
  Dialog->Ask(Localise(question), Localise("NoteCreation/remove"), removeAndShowForm, showForm);
}

void ReportCreationController::AskToDiscard(SceneObject& screen) {
  screen.SetActive(false);
  // A confirmed discard ends the note directly, without passing through the End state. Otherwise
  // the screen that asked is shown again.
  Dialog->AskToDiscard([this] { FinishReporting(); }, [&screen] { screen.SetActive(true); });
}

void ReportCreationController::DismissChangesButtonPressed() { AskToDiscard(FormScreen()); }

void ReportCreationController::RemoveVoiceButtonClicked() {
  AskToRemove("NoteCreation/remove_voice", &ReportCreationController::RemoveVoiceMessage);
}

void ReportCreationController::RemoveLinkButtonClicked() {
  AskToRemove("NoteCreation/remove_link", &ReportCreationController::RemovePlacemarkLink);
}

// ---- the camera screen ----

void ReportCreationController::CancelButtonPressed() {
  // Outside the camera state this is the Cancel button of the link screen, and the event leads
  // back to the form.
  if (State() != ReportState::CapturingPhoto) return TriggerEvent(ReportEvent::Canceled);
  // A failed video must not count as something to return to. With a photo and a failed video, the
  // photo remains and the form opens again; with just a failed video, _media becomes empty and the
  // note is closed or the user is asked.
  std::erase_if(_media, [](const NoteMediaPtr& media) { return media->HasVideoFailed; });
  const bool hasPhotoOrVideo = !_media.empty();
  // If the user has taken a photo or video before, returns to the form. Otherwise closes the note, which the user must
  // confirm if the form has other content.
  const bool hasFormContent =
      RecordScreen->RecordedAudioClip || _linkedPlacemark || !CommentScreen->TextNoteInputField->Text().empty();
  if (!hasPhotoOrVideo && hasFormContent) return AskToDiscard(*CapturingScreen);
  CapturingScreen->SetActive(false);
  TriggerEvent(hasPhotoOrVideo ? ReportEvent::RetakeCanceled : ReportEvent::Canceled);
}

void ReportCreationController::MakePhotoButtonPressed() {
  // Hides the camera buttons before the screenshot is taken, so that they do not appear in the
  // photo.
  CapturingScreen->SetActive(false);
  // The state changes only after the photo is stored. On failure the machine is still in
  // CapturingPhoto, so showing the screen again is enough to let the user retry.
  RunCoroutine(AsTask(TakePhoto(this)).ContinueWith([this](const Task<>& screenshot) {
    if (!screenshot.IsFaulted()) return TriggerEvent(ReportEvent::PhotoMade);
    _log->LogException(screenshot.Exception());
    NotifyUser(NotificationType::Error, "NoteCreation/photo_failed");
    CapturingScreen->SetActive(true);
  }),
               *this);
}

void ReportCreationController::DetermineMediaLocation(const NoteMediaPtr& media) {
  _captureLocator->CreateCapturePose();
  // The estimate can arrive after the photo or video has been replaced. The weak pointer neither
  // keeps a discarded one alive nor writes to a deleted one.
  _captureLocator->LocateCapture([weakMedia = std::weak_ptr(media)](const LocationEstimate& estimate, double heading) {
    const auto locatedMedia = weakMedia.lock();
    if (!locatedMedia) return;
    locatedMedia->UserLocation = estimate.Position;
    locatedMedia->Heading = heading;
  });
}

Routine ReportCreationController::TakePhoto(ReportCreationController* note) {
  const auto photo = std::make_shared<NoteMedia>();
  // Starts before the screenshot, so the pose belongs to the moment at which the user pressed the
  // button.
  note->DetermineMediaLocation(photo);
  ScreenshotCreator screenshotCreator;
  co_yield screenshotCreator.MakeScreenshot();
  photo->Preview = screenshotCreator.Screenshot;
  // IsVideo() tells a photo from a video by this content alone, so it must be set before the photo
  // enters _media.
  photo->Photo = std::move(screenshotCreator.ScreenshotData);
  // Replaces all earlier photos and videos in one step at the very end. If the screenshot throws,
  // this line is not reached and they are kept.
  note->_media = {photo};
}

void ReportCreationController::ShowMediaPreview() {
  const NoteMedia& media = *_media.back();
  const bool isVideo = media.IsVideo();
  (isVideo ? VideoPreview : PhotoPreview)->SetTexture(media.Preview);
  VideoDurationText->SetText(Format(
      ToUpperForUser(Localise("NoteCreation/note_creation_comment_sceen_video_preview_video_duration")), media.Length));
  PhotoPreviewPanel->SetActive(!isVideo);
  VideoPreviewPanel->SetActive(isVideo);
  // For a video, the portrait lock from the camera state stays in force.
  if (!isVideo) AllowAllOrientations();
}

// ---- videos ----

void ReportCreationController::RecordVideoButtonPressed() {
  CapturingScreen->SetActive(false);
  TriggerEvent(ReportEvent::RecordVideoRequested);
}

// Starts the recorder, then takes the preview image, and shows the timer and Stop button last.
// Entering VideoRecording runs it.
Routine ReportCreationController::StartVideo(ReportCreationController* note) {
  note->VideoTimer->RecordingLength = static_cast<int>(AppSettings::Instance().VideoRecordingMaxLength);
  note->VideoTimer->ResetTimer();
  const auto video = std::make_shared<NoteMedia>();
  try {
    note->_videoRecorder->Start(PORTRAIT_VIDEO_FORMAT);
    note->DetermineMediaLocation(video);
  } catch (...) {
    note->_log->LogException(std::current_exception());
    NotifyUser(NotificationType::Error, RECORDING_FAILED_KEY);
    // Returns to the camera screen. Nothing has been added to _media yet, so an earlier photo or
    // video is still there.
    note->RetakeVideoRequested();
    co_return;
  }
  note->_videoStartedAt = CurrentClock().FrameStartedAt();
  // Set only after the recorder has started. From here on OnEveryFrame() runs the timer, and
  // StopVideoRecordingButtonPressed() takes effect.
  note->_currentVideo = video;
  RoutineOf<Image> screenshot = CaptureScreenshot();  // the preview; taken before the widgets for videos appear
  co_yield screenshot;
  // The local pointer keeps the video alive during the screenshot, even if the recording has been
  // stopped meanwhile.
  video->Preview = std::make_shared<Texture>(std::any_cast<const Image&>(screenshot.LastValue()));
  note->VideoRecordingScreen->SetActive(true);
}

double ReportCreationController::ElapsedVideoSeconds() const {
  return CurrentClock().FrameStartedAt() - _videoStartedAt;
}

void ReportCreationController::StopVideoRecordingButtonPressed() {
  // The button, the length limit, a pause of the app and a recorder that stopped by itself all
  // lead here. The first call clears _currentVideo, so further ones have no effect.
  if (!_currentVideo) return;
  // Brings the timer up to the current frame, because its text is stored as the duration in the
  // next line.
  VideoTimer->SetTimerValue(ElapsedVideoSeconds());
  _currentVideo->Length = VideoTimer->TimerText->Text();
  // Appends the video although its file does not exist yet, so the form can open at once. Earlier
  // entries stay as a fallback in case it fails. This must precede Finish(), whose callback looks
  // the video up.
  _media.push_back(std::exchange(_currentVideo, nullptr));
  const auto handleFinishedRecording = [note = Ref(this), weakVideo = std::weak_ptr(_media.back())](
                                           const std::filesystem::path& file, const std::string& failure) {
    // Null if _media has dropped the video in the meantime, for example because a new photo
    // replaced it or the controller was destroyed.
    const NoteMediaPtr video = weakVideo.lock();
    NoteMedia discardedVideo;  // deletes the file if the note no longer has this video
    (video ? *video : discardedVideo).VideoFile = file;
    if (video && note) note->HandleFinishedVideo(video, failure);
  };
  _videoRecorder->Finish(handleFinishedRecording);
  TriggerEvent(ReportEvent::StopVideoRecordRequested);
}

// Called when a video is complete or has failed. A complete video replaces all earlier photos and videos. If the latest
// video has failed, the camera screen opens again: at once if the form is open, else when the user returns to the form.
void ReportCreationController::HandleFinishedVideo(const NoteMediaPtr& video, const std::string& failure) {
  const auto videoIterator = std::ranges::find(_media, video);
  // Erases what comes before this video and keeps the video and later ones. With a photo, video A
  // and video B in _media, the completion of A leaves A and B; if B then fails, the user can still
  // go back to A.
  if (failure.empty()) return void(_media.erase(_media.begin(), videoIterator));
  _log->LogError(failure);
  video->HasVideoFailed = true;
  // A failed video that has a successor is only logged, since it would not be sent anyway.
  if (video != _media.back()) return;
  NotifyUser(NotificationType::Error, RECORDING_FAILED_KEY);
  if (State() == ReportState::ReportEditing) RetakeVideoRequested();
}

// ---- the voice message ----

void ReportCreationController::RequestVoiceRecording() {
  // Assumes that the message will be kept; only CancelRecordingVoice() changes this.
  _shouldKeepVoiceMessage = true;
  RecordScreen->CheckVoicePermissions();
}

void ReportCreationController::CancelRecordingVoice() {
  // Must be cleared before the recorder stops, because HandleVoiceRecordingEnd() reads the flag
  // when the recorder reports its end.
  _shouldKeepVoiceMessage = false;
  RecordScreen->StopRecording();
}

void ReportCreationController::HandleVoiceRecordingEnd() {
  // The recorder reports a stop and a cancellation with the same event, so the flag decides
  // whether the clip is kept or removed.
  TriggerEvent(_shouldKeepVoiceMessage ? ReportEvent::StopAudioRecordRequested
                                       : ReportEvent::CancelVoiceRecordRequested);
}

void ReportCreationController::UpdateVoiceRow() {
  const auto& voiceClip = RecordScreen->RecordedAudioClip;
  // Without a clip the row is given no duration, as after a removal.
  CommentScreen->ShowVoiceMessage(voiceClip ? std::optional(voiceClip->DurationSeconds()) : std::nullopt);
}

void ReportCreationController::RemoveVoiceMessage() {
  RecordScreen->RemoveVoiceRecord();
  CommentScreen->ShowVoiceMessage(std::nullopt);
}

void ReportCreationController::ShowPermissionScreen() {
  RemoveVoiceMessage();
  RecordScreen->ShowPermissionScreen(FormScreen());
}

// ---- the link ----

void ReportCreationController::ObjectSelected(const PlacemarkPtr& placemark) {
  // Replaces any earlier link, as a note holds one placemark at most.
  _linkedPlacemark = placemark;
  CommentScreen->LinkedPlacemarkPreview->Show(*placemark);
  TriggerEvent(ReportEvent::ReportLinked);
}

void ReportCreationController::RemovePlacemarkLink() {
  _linkedPlacemark = nullptr;
  CommentScreen->LinkedPlacemarkPreview->Hide();
}

// ---- sending ----

void ReportCreationController::StartSendingNote() {
  // The outcome comes back as an event: success leads to End, and a failure or cancellation that
  // reopens the form leads to ReportEditing.
  _sending.Send({.SendRequests = [this] { return Send(this); },
                 .OnStored = [this] { TriggerEvent(ReportEvent::SendingDone); },
                 .ReopenForm = [this] { TriggerEvent(ReportEvent::SendingFaulted); },
                 .WaitsWithoutTimeout = true});
}

Routine ReportCreationController::Send(ReportCreationController* note) {
  // The wait stays outside RunAndReportOutcome(), so a failed video does not cause a second error
  // message on top of the one already shown.
  const Routine waiting = note->_sending.RunWithCancelButton(WaitForFinishedVideo(note));
  co_yield waiting;
  const Routine sending = note->_sending.RunAndReportOutcome(
      SendMediaAndNote(note), "SystemMessages/successfully_to_send_report", "SystemMessages/failed_to_send_report");
  co_yield sending;
}

// Waits until the note's video is complete. Throws if the video has failed. HandleFinishedVideo() has then already
// shown a message.
Routine ReportCreationController::WaitForFinishedVideo(ReportCreationController* note) {
  const NoteMedia& media = *note->_media.back();
  // A photo is complete from the start and passes without waiting. The check for failure is needed
  // because a failed video may never get a file, which would make the wait endless.
  const Until untilVideoEnds{[&media] { return media.IsComplete() || media.HasVideoFailed; }};
  co_yield untilVideoEnds;
  if (media.HasVideoFailed) throw std::runtime_error("The video of the note could not be finished.");
}

Routine ReportCreationController::SendMediaAndNote(ReportCreationController* note) {
  const std::string serverUrl = AppSettings::Instance().BackendServerUrl;
  const CompaniesApiClient client(serverUrl, SessionProperties());
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  CompaniesApiClient::Note noteRequest{.DeviceId = ExecutionContext::Instance().GetProperty<std::string>("DeviceId"),
                                       .TextMessage = note->CommentScreen->TextNoteInputField->Text(),
                                       .LinkedObject = note->_linkedPlacemark};

  // Uploads come first because the request below needs the URLs that they store.
  const Routine upload = note->_sending.RunWithCancelButton(UploadMedia(note));
  co_yield upload;
  const NoteMedia& media = *note->_media.back();
  noteRequest.Latitude = media.UserLocation.Latitude;  // the position may have been corrected during the upload
  noteRequest.Longitude = media.UserLocation.Longitude;
  noteRequest.Azimuth = media.Heading;
  (media.IsVideo() ? noteRequest.VideoRecord : noteRequest.ScreenshotUrl) = media.FileUrl;
  noteRequest.VoiceRecordingUrl = note->RecordScreen->FileUrl;
  // Unlike the upload, this request is not wrapped in RunWithCancelButton().
  co_yield client.CreateNote(company->Slug, company->TeamSlug, noteRequest);
}

// Uploads the note's files, except those that an earlier attempt has already uploaded.
Routine ReportCreationController::UploadMedia(ReportCreationController* note) {
  const MediaApiClient client(AppSettings::Instance().BackendServerUrl, SessionProperties());
  NoteMedia& media = *note->_media.back();
  if (media.FileUrl.empty() && !media.IsVideo()) {
    const auto upload = AsTask(UploadPhoto(client, media.Photo, IMAGE_MEDIA_TYPE));
    co_yield upload.Run();
    // Stored only after the upload has succeeded. If the voice upload below then fails, the next
    // attempt finds this URL and uploads just the voice message.
    media.FileUrl = upload.Result();
  } else if (media.FileUrl.empty()) {
    // The job gets its own copy of the path and so does not depend on the media object while it
    // reads.
    const auto readJob = RunJob([file = media.VideoFile] { return ReadFile(file); });
    co_yield Operation(readJob);
    note->_log->LogInfoFormat(" Data bytes length: {0}", readJob->Result().size());
    const auto upload = AsTask(client.UploadFile(media.VideoFile.filename().string(), readJob->Result(),
                                                 VIDEO_MEDIA_TYPE, VIDEO_CONTENT_TYPE));
    co_yield upload.Run();
    media.FileUrl = upload.Result();
  }
  // The voice message is optional, and its URL is kept by the recorder, apart from that of the
  // photo or video.
  if (note->RecordScreen->RecordedAudioClip && note->RecordScreen->FileUrl.empty()) {
    const VoiceRecordController& voiceRecorder = *note->RecordScreen;
    const auto upload =
        AsTask(UploadVoice(client, *voiceRecorder.RecordedAudioClip, voiceRecorder.ClipFileName, AUDIO_MEDIA_TYPE));
    co_yield upload.Run();
    note->RecordScreen->FileUrl = upload.Result();
  }
}

}  // namespace plom
