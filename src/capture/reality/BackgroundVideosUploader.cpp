/*
 * Uploads recordings from a queue, one at a time. OnEveryFrame starts the next attempt when none
 * is running and the user is signed in; Run sends the file to the media service, registers its URL
 * with the backend and hands the result to FinishUpload. That method settles the state, and may
 * put the recording back in the queue. The queue methods and the running attempt share one
 * UploadAttempt: they set its flags and request a stop, and StateAfterUpload reads the flags once
 * the attempt has ended. Once IsBeingRegistered is set, a stop request no longer ends the attempt.
 */
#include "BackgroundVideosUploader.h"

#include "AppSettings.h"
#include "ExecutionContext.h"
#include "NotifyUser.h"
#include "Refusal.h"
#include "Sending.h"
#include "SignedIn.h"

namespace plom {
namespace {

struct MediaKind {
  const char* ServiceType;  // the media service's name for this kind of file
  const char* ContentType;
};
// The media service expects the space at the end of "DataSourceFile ".
constexpr MediaKind VIDEO_KIND{"QuorvProcess", "video/mp4"}, MODEL_KIND{"DataSourceFile ", "text/plain"};

// Returns the URL of the uploaded file: the part after "?uri=" of the URL that the media service has returned. Throws
// std::runtime_error if the returned URL has no query: a recording that is registered without its file's URL would be
// deleted from the phone, and nobody could find its file.
std::string ExtractFileUrl(const std::string& returnedUrl) {
  const auto queryStart = returnedUrl.find("://") == std::string::npos ? std::string::npos : returnedUrl.find('?');
  const std::string url = queryStart == std::string::npos ? "" : Replace(returnedUrl.substr(queryStart), "?uri=", "");
  if (url.empty()) throw std::runtime_error("The media service returned no address.");
  return url;
}

template <class Registration>
Registration CopyWithFileUrl(const RealityCaptureBaseCreateViewModel& registration, const std::string& fileUrl) {
  // Works on a copy, so the capture's own registration stays as it was for another attempt. The
  // cast throws std::bad_cast if the registration's type does not fit the kind of capture.
  auto registrationWithUrl = dynamic_cast<const Registration&>(registration);
  registrationWithUrl.FileUrl = fileUrl;
  return registrationWithUrl;
}

Async<HttpResponsePtr> RegisterCapture(const RealityCapture& capture, const RealityCaptureApiClient& client,
                                       const std::string& fileUrl) {
  const RealityCaptureBaseCreateViewModel& registration = *capture.Registration;
  if (capture.IsVideo())
    return client.CreateRealityCaptureVideoAsync(
        capture.CompanySlug, capture.TeamSlug,
        CopyWithFileUrl<RealityCaptureVideoCreateViewModel>(registration, fileUrl), {});
  return client.CreateRealityCaptureModelAsync(
      capture.CompanySlug, capture.TeamSlug, CopyWithFileUrl<RealityCaptureModelCreateViewModel>(registration, fileUrl),
      {});
}

}  // namespace

void BackgroundVideosUploader::OnFirstFrame() {
  const std::string serverUrl = AppSettings::Instance().BackendServerUrl;
  _apiClients.emplace(MediaApiClient(serverUrl, SessionProperties()),
                      RealityCaptureApiClient(serverUrl, SessionProperties()));
}

void BackgroundVideosUploader::AddToQueue(const CapturePtr& capture) {
  const bool isCurrentCapture = _currentUpload && _currentUpload->Capture == capture;
  // If the user has left the team and selected it again during the registration, the registration continues, so the
  // recording must not be queued.
  if (isCurrentCapture && capture->IsBeingRegistered && std::exchange(_currentUpload->IsInterrupted, false)) return;
  // A stopped file upload may be queued again before it has ended; FinishUpload then finds the
  // recording in the queue and leaves it there. A registration cannot be stopped, so it blocks a
  // second entry.
  const bool isUploading =
      isCurrentCapture && (capture->IsBeingRegistered || !_currentUpload->Cancellation.stop_requested());
  if (!capture || IsQueued(capture) || isUploading) {
    _log->LogErrorFormat("Video is null or queue already contain video with id {0}", capture ? capture->Id : Guid());
    return;
  }
  _queuedCaptures.push_back(capture);
  SetState(capture, UploadingState::Queued);
}

void BackgroundVideosUploader::RemoveFromQueue(const CapturePtr& capture) {
  if (std::erase(_queuedCaptures, capture) > 0)
    SetState(capture, UploadingState::None);
  else
    _log->LogErrorFormat("Video is null or queue doesn`t contains video with id {0}", capture ? capture->Id : Guid());
}

void BackgroundVideosUploader::CancelCurrentUploading() {
  const auto uploadAttempt = _currentUpload;
  if (!uploadAttempt) return _log->LogWarning("Can`t cancel uploading, because no one upload is executing");
  // Set before the stop request, which can run stop callbacks at once, so that the attempt cannot
  // end without this flag.
  uploadAttempt->IsCancelled = true;
  uploadAttempt->Cancellation.request_stop();
  // Sets the new state at once, because the user may leave the team or the application before the upload has stopped.
  if (!uploadAttempt->Capture->IsBeingRegistered) SetState(uploadAttempt->Capture, UploadingState::Canceled);
}

void BackgroundVideosUploader::StopAllUploadings() {
  if (_currentUpload) {
    _currentUpload->IsInterrupted = true;
    _currentUpload->Cancellation.request_stop();
  }
  _queuedCaptures.clear();
}

void BackgroundVideosUploader::SetState(const CapturePtr& capture, UploadingState state) {
  capture->UploadingState = state;
  VideoUploadingStateChanged.Invoke(capture, state);
}

void BackgroundVideosUploader::OnEveryFrame() {
  if (!IsSignedIn()) return StopAllUploadings();  // selecting a team after the sign-in queues its uploads again
  if (_currentUpload || _queuedCaptures.empty() || MustSignInAgain()) return;
  NotifyUser(NotificationType::Info, "RealityCapture/uploading_started");
  _currentUpload =
      std::make_shared<UploadAttempt>(UploadAttempt{.Capture = _queuedCaptures.front(), .UserId = CurrentUserId()});
  _queuedCaptures.pop_front();
  // InProgress must be set before Run, because FinishUpload sets the final state and takes any
  // other value as a change made meanwhile.
  SetState(_currentUpload->Capture, UploadingState::InProgress);
  Run(this, _currentUpload, *_apiClients);
}

void BackgroundVideosUploader::OnPause(bool) {
  // The flag stays set for the rest of the attempt, so a failure after the application's return
  // still counts as caused by the pause.
  if (_currentUpload) _currentUpload->HasApplicationPaused = true;
}

// The parameters are taken by value, because the coroutine can outlive the uploader and
// _currentUpload. A destroyed uploader gets no FinishUpload.
Async<> BackgroundVideosUploader::Run(Ref<BackgroundVideosUploader> uploader,
                                      std::shared_ptr<UploadAttempt> uploadAttempt, Clients clients) {
  bool isRegistered = false;
  std::exception_ptr uploadFailure;
  try {
    const auto sending =
        Send(uploader, uploadAttempt->Capture, std::move(clients), uploadAttempt->Cancellation.get_token());
    isRegistered = co_await sending;
  } catch (...) {
    uploadFailure = std::current_exception();
  }
  if (uploader) uploader->FinishUpload(*uploadAttempt, isRegistered, uploadFailure);
  co_return Nothing();
}

// Only the upload of the file can be cancelled. A registration continues, because the server may already have stored
// the recording.
Async<bool> BackgroundVideosUploader::Send(Ref<BackgroundVideosUploader> uploader, CapturePtr capture, Clients clients,
                                           std::stop_token stop) {
  if (capture->FileSize() == 0) throw std::runtime_error("The recording's file is missing or empty.");
  const MediaKind& mediaKind = capture->IsVideo() ? VIDEO_KIND : MODEL_KIND;
  const auto fileUpload = clients.first.UploadFileAsync(mediaKind.ServiceType, capture->FileName(),
                                                        capture->FilePath.string(), "", mediaKind.ContentType, stop);
  const std::string returnedUrl = co_await fileUpload;
  // A stop during the file upload that raised no exception ends here. The returned false leaves
  // the choice between Canceled and Queued to the flags.
  if (stop.stop_requested() || !uploader) co_return false;
  capture->IsBeingRegistered = true;
  uploader->SetState(capture, UploadingState::InProgress);  // raises an event, whose listener saves IsBeingRegistered
  const auto registrationRequest = RegisterCapture(*capture, clients.second, ExtractFileUrl(returnedUrl));
  const HttpResponsePtr response = co_await registrationRequest;
  if (!IsSuccessStatus(response->Status))
    throw RequestFailure(
        ErrorReason(Format("The recording was not registered: {0} {1}", response->Status, response->Body)), response,
        IsGatewayError(response->Status));
  co_return true;
}

// The order of the tests decides. A finished registration counts as Done even after a
// cancellation. If the server may hold the record, the result is Failed rather than Queued,
// because an automatic retry could store it twice. After that, a cancellation wins over an
// interruption.
UploadingState BackgroundVideosUploader::StateAfterUpload(const UploadAttempt& uploadAttempt, bool isRegistered,
                                                          const std::exception_ptr& uploadFailure) {
  using enum UploadingState;
  if (isRegistered) return Done;
  if (MayHaveStoredRecord(uploadFailure)) return Failed;
  if (uploadAttempt.IsCancelled) return Canceled;
  const bool isUserSignedOut = MustSignInAgain() || CurrentUserId() != uploadAttempt.UserId;
  // A pause excuses a failed request, but not a refused one, since repeating that would likely
  // fail again.
  const bool wasInterruptedByPause = uploadAttempt.HasApplicationPaused && !IsRequestRefused(uploadFailure);
  return uploadAttempt.IsInterrupted || wasInterruptedByPause || isUserSignedOut ? Queued : Failed;
}

void BackgroundVideosUploader::FinishUpload(const UploadAttempt& uploadAttempt, bool isRegistered,
                                            const std::exception_ptr& uploadFailure) {
  using enum UploadingState;
  const CapturePtr capture = uploadAttempt.Capture;
  const UploadingState stateAfterUpload = StateAfterUpload(uploadAttempt, isRegistered, uploadFailure);
  capture->IsBeingRegistered = false;
  if (MayHaveStoredRecord(uploadFailure)) capture->MayBeOnServer = true;
  if (stateAfterUpload == Canceled) {
    NotifyUser(NotificationType::Warning, "RealityCapture/uploading_canceled");
  } else if (stateAfterUpload != Queued || MustSignInAgain()) {
    // A return to the queue stays silent unless the user must sign in again.
    if (uploadFailure) _log->LogException(uploadFailure);
    ReportOutcome(uploadFailure, "RealityCapture/uploading_successed", "RealityCapture/uploading_failed");
  }
  // Cleared before SetState, so that listeners to the event find no running upload. Run still
  // holds the attempt, which keeps uploadAttempt valid.
  _currentUpload = nullptr;
  if (stateAfterUpload == Done) std::erase(_queuedCaptures, capture);
  // Respects what happened after the stop: a recording that was interrupted, queued again and then
  // removed has the state None, and Queued must not overwrite it.
  const bool hasStateChangedMeanwhile = stateAfterUpload == Queued && capture->UploadingState != InProgress;
  if (IsQueued(capture) || hasStateChangedMeanwhile) return;
  // Goes to the front to be retried first. After an interruption it is not queued here, because
  // selecting the team queues it again.
  if (stateAfterUpload == Queued && !uploadAttempt.IsInterrupted) _queuedCaptures.push_front(capture);
  SetState(capture, stateAfterUpload);
}

}  // namespace plom
