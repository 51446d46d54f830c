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
constexpr MediaKind VIDEO{"QuorvProcess", "video/mp4"}, MODEL{"DataSourceFile ", "text/plain"};  // with its blank

// The stored file's own address is the query of the answered one, behind "uri=". Registered without it, the recording
// would leave the phone and be found nowhere.
std::string FileUrlOf(const std::string& answered) {
  const auto query = answered.find("://") == std::string::npos ? std::string::npos : answered.find('?');
  const std::string url = query == std::string::npos ? "" : Replace(answered.substr(query), "?uri=", "");
  if (url.empty()) throw std::runtime_error("The media service answered no address.");
  return url;
}

template <class Registration>
Registration WithAddress(const RealityCaptureBaseCreateViewModel& registration, const std::string& fileUrl) {
  auto finished = dynamic_cast<const Registration&>(registration);
  finished.FileUrl = fileUrl;
  return finished;
}

Async<HttpResponsePtr> Register(const RealityCapture& capture, const RealityCaptureApiClient& client,
                                const std::string& fileUrl) {
  const RealityCaptureBaseCreateViewModel& body = *capture.Registration;
  if (capture.IsVideo())
    return client.CreateRealityCaptureVideoAsync(capture.CompanySlug, capture.TeamSlug,
                                                 WithAddress<RealityCaptureVideoCreateViewModel>(body, fileUrl), {});
  return client.CreateRealityCaptureModelAsync(capture.CompanySlug, capture.TeamSlug,
                                               WithAddress<RealityCaptureModelCreateViewModel>(body, fileUrl), {});
}

}  // namespace

void BackgroundVideosUploader::OnFirstFrame() {
  const std::string server = AppSettings::Instance().BackendServerUrl;
  _clients.emplace(MediaApiClient(server, SessionProperties()), RealityCaptureApiClient(server, SessionProperties()));
}

void BackgroundVideosUploader::AddToQueue(const CapturePtr& capture) {
  const bool isCurrent = _current && _current->Capture == capture;
  // Its team is chosen again before that has ended.
  if (isCurrent && capture->IsBeingRegistered && std::exchange(_current->IsInterrupted, false)) return;
  const bool isUnderWay = isCurrent && (capture->IsBeingRegistered || !_current->Cancellation.stop_requested());
  if (!capture || IsQueued(capture) || isUnderWay) {
    _log->LogErrorFormat("Video is null or queue already contain video with id {0}", capture ? capture->Id : Guid());
    return;
  }
  _queue.push_back(capture);
  SetState(capture, UploadingState::Queued);
}

void BackgroundVideosUploader::RemoveFromQueue(const CapturePtr& capture) {
  if (std::erase(_queue, capture) > 0)
    SetState(capture, UploadingState::None);
  else
    _log->LogErrorFormat("Video is null or queue doesn`t contains video with id {0}", capture ? capture->Id : Guid());
}

void BackgroundVideosUploader::CancelCurrentUploading() {
  const auto upload = _current;
  if (!upload) return _log->LogWarning("Can`t cancel uploading, because no one upload is executing");
  upload->IsUnwanted = true;
  upload->Cancellation.request_stop();
  // Whatever team is chosen, or if the application ends, before that has ended.
  if (!upload->Capture->IsBeingRegistered) SetState(upload->Capture, UploadingState::Canceled);
}

void BackgroundVideosUploader::StopAllUploadings() {
  if (_current) {
    _current->IsInterrupted = true;
    _current->Cancellation.request_stop();
  }
  _queue.clear();
}

void BackgroundVideosUploader::SetState(const CapturePtr& capture, UploadingState state) {
  capture->UploadingState = state;
  VideoUploadingStateChanged.Invoke(capture, state);
}

void BackgroundVideosUploader::OnEveryFrame() {
  if (!IsSignedIn()) return StopAllUploadings();  // what waits is queued again when its team is chosen
  if (_current || _queue.empty() || MustSignInAgain()) return;
  NotifyUser(NotificationType::Info, "RealityCapture/uploading_started");
  _current = std::make_shared<Upload>(Upload{.Capture = _queue.front(), .Sender = CurrentUserId()});
  _queue.pop_front();
  SetState(_current->Capture, UploadingState::InProgress);
  Run(this, _current, *_clients);
}

void BackgroundVideosUploader::OnPause(bool) {
  if (_current) _current->HasRested = true;
}

Async<> BackgroundVideosUploader::Run(Ref<BackgroundVideosUploader> uploader, std::shared_ptr<Upload> upload,
                                      Clients clients) {
  bool hasArrived = false;
  std::exception_ptr failure;
  try {
    const auto sending = Send(uploader, upload->Capture, std::move(clients), upload->Cancellation.get_token());
    hasArrived = co_await sending;
  } catch (...) {
    failure = std::current_exception();
  }
  if (uploader) uploader->Finish(*upload, hasArrived, failure);
  co_return Nothing();
}

// The file can be given up; its registration cannot, as nobody would know whether the organisation has it.
Async<bool> BackgroundVideosUploader::Send(Ref<BackgroundVideosUploader> uploader, CapturePtr capture, Clients clients,
                                           std::stop_token stop) {
  if (capture->FileSize() == 0) throw std::runtime_error("The recording's file is missing or empty.");
  const MediaKind& kind = capture->IsVideo() ? VIDEO : MODEL;
  const auto uploading = clients.first.UploadFileAsync(kind.MediaType, capture->FileName(), capture->FilePath.string(),
                                                       "", kind.ContentType, stop);
  const std::string answered = co_await uploading;
  if (stop.stop_requested() || !uploader) co_return false;
  capture->IsBeingRegistered = true;
  uploader->SetState(capture, UploadingState::InProgress);  // which stores it
  const auto registering = Register(*capture, clients.second, FileUrlOf(answered));
  const HttpResponsePtr response = co_await registering;
  if (!IsSuccessStatus(response->Status))
    throw RequestFailure(
        ErrorReason(Format("The recording was not registered: {0} {1}", response->Status, response->Body)), response,
        IsGatewayError(response->Status));
  co_return true;
}

UploadingState BackgroundVideosUploader::OutcomeOf(const Upload& upload, bool hasArrived,
                                                   const std::exception_ptr& failure) {
  using enum UploadingState;
  if (hasArrived) return Done;
  if (MayBeStored(failure)) return Failed;
  if (upload.IsUnwanted) return Canceled;
  const bool isSenderGone = MustSignInAgain() || CurrentUserId() != upload.Sender;
  const bool isCutBySleep = upload.HasRested && !IsRefused(failure);
  return upload.IsInterrupted || isCutBySleep || isSenderGone ? Queued : Failed;
}

void BackgroundVideosUploader::Finish(const Upload& upload, bool hasArrived, const std::exception_ptr& failure) {
  using enum UploadingState;
  const CapturePtr capture = upload.Capture;
  const UploadingState outcome = OutcomeOf(upload, hasArrived, failure);
  capture->IsBeingRegistered = false;
  if (MayBeStored(failure)) capture->MayBeStored = true;
  if (outcome == Canceled) {
    NotifyUser(NotificationType::Warning, "RealityCapture/uploading_canceled");
  } else if (outcome != Queued || MustSignInAgain()) {
    if (failure) _log->LogException(failure);
    ReportOutcome(failure, "RealityCapture/uploading_successed", "RealityCapture/uploading_failed");
  }
  _current = nullptr;
  if (outcome == Done) std::erase(_queue, capture);
  const bool isTakenBack = outcome == Queued && capture->UploadingState != InProgress;
  if (IsQueued(capture) || isTakenBack) return;
  if (outcome == Queued && !upload.IsInterrupted) _queue.push_front(capture);
  SetState(capture, outcome);
}

}  // namespace plom
