#include "BackgroundVideosUploader.h"

#include "AppSettings.h"
#include "ExecutionContext.h"
#include "Sending.h"
#include "SignedIn.h"
#include "TellUser.h"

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
  const bool isUnderWay = _current && _current->Capture == capture &&
                          (capture->IsBeingRegistered || !_current->Cancellation.stop_requested());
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
  if (_current)
    _current->Cancellation.request_stop();
  else
    _log->LogWarning("Can`t cancel uploading, because no one upload is executing");
}

void BackgroundVideosUploader::StopAllUploadings() {
  if (_current) CancelCurrentUploading();
  _queue.clear();
}

void BackgroundVideosUploader::SetState(const CapturePtr& capture, UploadingState state) {
  capture->UploadingState = state;
  VideoUploadingStateChanged.Invoke(capture, state);
}

void BackgroundVideosUploader::OnEveryFrame() {
  if (_current || _queue.empty()) return;
  if (!IsSignedIn()) return _queue.clear();  // what waits is queued again when its team is chosen
  TellUser(NotificationType::Info, "RealityCapture/uploading_started");
  _current = std::make_shared<Upload>(Upload{_queue.front(), {}});
  _queue.pop_front();
  SetState(_current->Capture, UploadingState::InProgress);
  Run(this, _current, *_clients);
}

Async<> BackgroundVideosUploader::Run(Ref<BackgroundVideosUploader> uploader, std::shared_ptr<Upload> upload,
                                      Clients clients) {
  UploadingState outcome = UploadingState::Failed;
  std::exception_ptr failure;
  try {
    const auto sending = Send(uploader, upload->Capture, std::move(clients), upload->Cancellation.get_token());
    const bool hasArrived = co_await sending;
    outcome = hasArrived ? UploadingState::Done : UploadingState::Canceled;
  } catch (...) {
    failure = std::current_exception();
  }
  if (failure && upload->Cancellation.stop_requested() && !MayBeStored(failure)) outcome = UploadingState::Canceled;
  if (uploader) uploader->Finish(*upload, outcome, failure);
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
        IsGatewaysAnswer(response->Status));
  co_return true;
}

void BackgroundVideosUploader::Finish(const Upload& upload, UploadingState outcome, const std::exception_ptr& failure) {
  const CapturePtr capture = upload.Capture;
  capture->IsBeingRegistered = false;
  if (MayBeStored(failure)) capture->MayBeStored = true;
  if (outcome == UploadingState::Canceled) {
    TellUser(NotificationType::Warning, "RealityCapture/uploading_canceled");
  } else {
    if (failure) _log->LogException(failure);
    TellOutcome(failure, "RealityCapture/uploading_successed", "RealityCapture/uploading_failed");
  }
  _current = nullptr;
  if (outcome == UploadingState::Done) std::erase(_queue, capture);
  if (!IsQueued(capture)) SetState(capture, outcome);
}

}  // namespace plom
