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
  const char* MediaType;
  const char* ContentType;
};
constexpr MediaKind VIDEO{"QuorvProcess", "video/mp4"}, MODEL{"DataSourceFile ", "text/plain"};  // with a final space

// Returns the URL of the uploaded file. The media service returns it as a part of another URL, after "?uri=". Throws
// std::runtime_error if it is missing: the recording would be deleted from the phone, but not found on the server.
std::string FileUrlOf(const std::string& returnedUrl) {
  const auto query = returnedUrl.find("://") == std::string::npos ? std::string::npos : returnedUrl.find('?');
  const std::string url = query == std::string::npos ? "" : Replace(returnedUrl.substr(query), "?uri=", "");
  if (url.empty()) throw std::runtime_error("The media service returned no address.");
  return url;
}

template <class Registration>
Registration WithFileUrl(const RealityCaptureBaseCreateViewModel& registration, const std::string& fileUrl) {
  auto complete = dynamic_cast<const Registration&>(registration);
  complete.FileUrl = fileUrl;
  return complete;
}

Async<HttpResponsePtr> Register(const RealityCapture& capture, const RealityCaptureApiClient& client,
                                const std::string& fileUrl) {
  const RealityCaptureBaseCreateViewModel& body = *capture.Registration;
  if (capture.IsVideo())
    return client.CreateRealityCaptureVideoAsync(capture.CompanySlug, capture.TeamSlug,
                                                 WithFileUrl<RealityCaptureVideoCreateViewModel>(body, fileUrl), {});
  return client.CreateRealityCaptureModelAsync(capture.CompanySlug, capture.TeamSlug,
                                               WithFileUrl<RealityCaptureModelCreateViewModel>(body, fileUrl), {});
}

}  // namespace

void BackgroundVideosUploader::OnFirstFrame() {
  const std::string server = AppSettings::Instance().BackendServerUrl;
  _apiClients.emplace(MediaApiClient(server, SessionProperties()),
                      RealityCaptureApiClient(server, SessionProperties()));
}

void BackgroundVideosUploader::AddToQueue(const CapturePtr& capture) {
  const bool isCurrent = _currentUpload && _currentUpload->Capture == capture;
  // The user has left the team and chosen it again during the registration. The running attempt just continues.
  if (isCurrent && capture->IsBeingRegistered && std::exchange(_currentUpload->IsInterrupted, false)) return;
  const bool isUploading = isCurrent && (capture->IsBeingRegistered || !_currentUpload->Cancellation.stop_requested());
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
  const auto upload = _currentUpload;
  if (!upload) return _log->LogWarning("Can`t cancel uploading, because no one upload is executing");
  upload->IsCancelled = true;
  upload->Cancellation.request_stop();
  // Changes the state at once: when the upload has stopped, the user may have left the team or the application.
  if (!upload->Capture->IsBeingRegistered) SetState(upload->Capture, UploadingState::Canceled);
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
  if (!IsSignedIn()) return StopAllUploadings();  // the recordings are queued again when the user chooses their team
  if (_currentUpload || _queuedCaptures.empty() || MustSignInAgain()) return;
  NotifyUser(NotificationType::Info, "RealityCapture/uploading_started");
  _currentUpload = std::make_shared<Upload>(Upload{.Capture = _queuedCaptures.front(), .UserId = CurrentUserId()});
  _queuedCaptures.pop_front();
  SetState(_currentUpload->Capture, UploadingState::InProgress);
  Run(this, _currentUpload, *_apiClients);
}

void BackgroundVideosUploader::OnPause(bool) {
  if (_currentUpload) _currentUpload->HasPaused = true;
}

Async<> BackgroundVideosUploader::Run(Ref<BackgroundVideosUploader> uploader, std::shared_ptr<Upload> upload,
                                      Clients clients) {
  bool isRegistered = false;
  std::exception_ptr failure;
  try {
    const auto attempt = Send(uploader, upload->Capture, std::move(clients), upload->Cancellation.get_token());
    isRegistered = co_await attempt;
  } catch (...) {
    failure = std::current_exception();
  }
  if (uploader) uploader->FinishUpload(*upload, isRegistered, failure);
  co_return Nothing();
}

// Uploads the file, then registers it. Only the upload can be cancelled: a cancelled registration may have succeeded.
Async<bool> BackgroundVideosUploader::Send(Ref<BackgroundVideosUploader> uploader, CapturePtr capture, Clients clients,
                                           std::stop_token stop) {
  if (capture->FileSize() == 0) throw std::runtime_error("The recording's file is missing or empty.");
  const MediaKind& kind = capture->IsVideo() ? VIDEO : MODEL;
  const auto fileUpload = clients.first.UploadFileAsync(kind.MediaType, capture->FileName(), capture->FilePath.string(),
                                                        "", kind.ContentType, stop);
  const std::string returnedUrl = co_await fileUpload;
  if (stop.stop_requested() || !uploader) co_return false;
  capture->IsBeingRegistered = true;
  uploader->SetState(capture, UploadingState::InProgress);  // also saves IsBeingRegistered in the list
  const auto request = Register(*capture, clients.second, FileUrlOf(returnedUrl));
  const HttpResponsePtr response = co_await request;
  if (!IsSuccessStatus(response->Status))
    throw RequestFailure(
        ErrorReason(Format("The recording was not registered: {0} {1}", response->Status, response->Body)), response,
        IsGatewayError(response->Status));
  co_return true;
}

UploadingState BackgroundVideosUploader::OutcomeOf(const Upload& upload, bool isRegistered,
                                                   const std::exception_ptr& failure) {
  using enum UploadingState;
  if (isRegistered) return Done;
  if (MayBeStored(failure)) return Failed;
  if (upload.IsCancelled) return Canceled;
  const bool hasUserChanged = MustSignInAgain() || CurrentUserId() != upload.UserId;
  const bool wasCutByPause = upload.HasPaused && !IsRefused(failure);
  return upload.IsInterrupted || wasCutByPause || hasUserChanged ? Queued : Failed;
}

void BackgroundVideosUploader::FinishUpload(const Upload& upload, bool isRegistered,
                                            const std::exception_ptr& failure) {
  using enum UploadingState;
  const CapturePtr capture = upload.Capture;
  const UploadingState outcome = OutcomeOf(upload, isRegistered, failure);
  capture->IsBeingRegistered = false;
  if (MayBeStored(failure)) capture->MayBeStored = true;
  if (outcome == Canceled) {
    NotifyUser(NotificationType::Warning, "RealityCapture/uploading_canceled");
  } else if (outcome != Queued || MustSignInAgain()) {
    if (failure) _log->LogException(failure);
    ReportOutcome(failure, "RealityCapture/uploading_successed", "RealityCapture/uploading_failed");
  }
  _currentUpload = nullptr;
  if (outcome == Done) std::erase(_queuedCaptures, capture);
  const bool hasNewState = outcome == Queued && capture->UploadingState != InProgress;
  if (IsQueued(capture) || hasNewState) return;
  if (outcome == Queued && !upload.IsInterrupted) _queuedCaptures.push_front(capture);
  SetState(capture, outcome);
}

}  // namespace plom
