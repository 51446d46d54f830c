#include "RealityCapturesUploadHistory.h"

#include "NotifyUser.h"
#include "Phone.h"
#include "SceneExtensions.h"
#include "System.h"

namespace plom {

RealityCapturesUploadHistory::RealityCapturesUploadHistory(BackgroundVideosUploader& uploader,
                                                           std::shared_ptr<RealityCapturePersistentStorage> storage,
                                                           SessionPtr executionContext)
    : _uploader(&uploader),
      _storage(std::move(storage)),
      _session(std::move(executionContext)),
      _listening(uploader.VideoUploadingStateChanged.Subscribe(
          [this](const CapturePtr& capture, UploadingState state) { HandleStateChange(capture, state); })) {}

bool RealityCapturesUploadHistory::IsListed(const CapturePtr& capture) const {
  return capture && std::ranges::count(_history, capture->Id, &RealityCapture::Id) > 0;
}

CapturePtr RealityCapturesUploadHistory::Find(const CapturePtr& capture) const {
  if (!IsListed(capture))
    throw std::invalid_argument(Format("Video with id {0} is not found in dictionary", capture ? capture->Id : Guid()));
  return *std::ranges::find(_history, capture->Id, &RealityCapture::Id);
}

bool RealityCapturesUploadHistory::IsOfActiveTeam(const CapturePtr& capture) const {
  CompanyPtr company;
  return _session->TryGetProperty("ActiveCompany", company) && company && capture->CompanySlug == company->Slug &&
         capture->TeamSlug == company->TeamSlug;
}

int RealityCapturesUploadHistory::VideosCountForActiveCompany() const {
  return static_cast<int>(
      std::ranges::count_if(_history, [this](const CapturePtr& capture) { return IsOfActiveTeam(capture); }));
}

void RealityCapturesUploadHistory::AddVideoToHistory(const CapturePtr& capture) {
  if (IsListed(capture)) throw std::invalid_argument(Format("Video with id {0} is already exist", capture->Id));
  _history.push_back(capture);
  _storage->AddToStorage(capture);  // at once: the application may be ended without another frame
  if (!_storage->IsSaved()) SaveSoon();
  VideosCountChanged.Invoke(RealityCapturesCount());
}

void RealityCapturesUploadHistory::StartVideoUploading(const CapturePtr& capture) {
  const CapturePtr own = Find(capture);
  if (own->UploadingState == UploadingState::Queued)
    _uploader->RemoveFromQueue(own);
  else if (own->UploadingState != UploadingState::InProgress)
    _uploader->AddToQueue(own);
}

void RealityCapturesUploadHistory::CancelVideoUploading(const CapturePtr& capture) {
  if (Find(capture)->UploadingState == UploadingState::InProgress) _uploader->CancelCurrentUploading();
}

void RealityCapturesUploadHistory::RemoveVideoFromHistory(const CapturePtr& capture) {
  const CapturePtr own = Find(capture);
  if (own->UploadingState == UploadingState::Queued) _uploader->RemoveFromQueue(own);
  if (own->UploadingState == UploadingState::InProgress) _uploader->CancelCurrentUploading();
  Forget(own);
}

void RealityCapturesUploadHistory::SaveRegistration(const RealityCapturePtr& registration) {
  if (_storage->IsStorageNullOrEmpty()) return;
  const std::vector<CapturePtr> stored = _storage->GetDataFromStorage();
  if (std::ranges::count(stored, registration, &RealityCapture::Registration) > 0) SaveSoon();
}

void RealityCapturesUploadHistory::Forget(const CapturePtr& capture) {
  capture->RemoveFile();
  _storage->RemoveFromStorage(capture);
  if (!_storage->IsSaved()) SaveSoon();
  if (std::erase(_history, capture) > 0) VideosCountChanged.Invoke(RealityCapturesCount());
}

// The company may have changed since: what has arrived leaves the phone, whether it is listed or not.
void RealityCapturesUploadHistory::HandleStateChange(const CapturePtr& capture, UploadingState state) {
  const bool isListed = IsListed(capture);
  if (state == UploadingState::Done)
    Forget(capture);
  else if (!capture->IsBeingRegistered || !_storage->SaveStorage())  // that must outlast the end of the application
    SaveSoon();
  if (isListed) VideoUploadingStateChanged.Invoke(capture, state);
}

// With the next frame, however much changes in this one, and again until the list is written.
void RealityCapturesUploadHistory::SaveSoon() {
  constexpr const char* SAVING = "SaveRecordings";
  constexpr double SECONDS_BETWEEN_TRIES = 5;
  if (_uploader->IsTimerRunning(SAVING)) return;
  const auto save = [uploader = _uploader, storage = _storage, isTold = false]() mutable {
    if (storage->IsStorageNullOrEmpty() || storage->SaveStorage()) return uploader->CancelTimer(SAVING);
    if (!std::exchange(isTold, true)) NotifyUser(NotificationType::Error, "RealityCapture/list_not_saved");
  };
  _uploader->StartTimer(SAVING, 0, SECONDS_BETWEEN_TRIES, save);
}

void RealityCapturesUploadHistory::RestoreHistoryFromPreviousSession() {
  if (_storage->TakeVideoLossFlag()) NotifyUser(NotificationType::Error, "RealityCapture/recording_lost");
  if (_storage->IsStorageNullOrEmpty()) {
    _log->LogWarning("Can`t start upload, because storage is null or empty");
    return;
  }
  _history = _storage->GetDataFromStorage();
  std::erase_if(_history, [this](const CapturePtr& capture) { return !IsOfActiveTeam(capture); });
  VideosCountChanged.Invoke(RealityCapturesCount());
  std::vector<CapturePtr> waiting;
  for (const UploadingState state : {UploadingState::InProgress, UploadingState::Queued})  // what was cut off first
    std::ranges::copy_if(_history, std::back_inserter(waiting),
                         [&](const CapturePtr& capture) { return capture->UploadingState == state; });
  for (const CapturePtr& capture : waiting)
    if (capture->MayBeStored && !capture->IsBeingRegistered)
      capture->UploadingState = UploadingState::Failed;  // he has sent it again, but by now it may be on record
    else
      _uploader->AddToQueue(capture);
}

RealityCaptureEntryPoint::RealityCaptureEntryPoint(const SessionPtr& executionContext)
    : VideoUploaderHost(&AddToRoot(*SceneObject::Create("OnBackgroundVideoUploader")).Add<BackgroundVideosUploader>()),
      VideosUploadStorage(std::make_shared<RealityCapturePersistentStorage>(CurrentPhone().System->DataFolder(),
                                                                            "videos_history.json")),
      RealityCapturesUploadHistory(std::make_shared<plom::RealityCapturesUploadHistory>(
          *VideoUploaderHost, VideosUploadStorage, executionContext)) {}

}  // namespace plom
