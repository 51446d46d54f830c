#include "RealityCapturesUploadHistory.h"

#include "NotifyUser.h"
#include "Phone.h"
#include "SceneExtensions.h"
#include "System.h"

namespace plom {

RealityCapturesUploadHistory::RealityCapturesUploadHistory(BackgroundVideosUploader& uploader,
                                                           std::shared_ptr<RealityCapturePersistentStorage> storage,
                                                           SessionPtr executionContext)
    : _backgroundUploader(&uploader),
      _storage(std::move(storage)),
      _sessionProperties(std::move(executionContext)),
      _uploadStateSubscription(uploader.VideoUploadingStateChanged.Subscribe(
          [this](const CapturePtr& capture, UploadingState state) { HandleUploadStateChange(capture, state); })) {}

bool RealityCapturesUploadHistory::IsListed(const CapturePtr& capture) const {
  return capture && std::ranges::count(_captures, capture->Id, &RealityCapture::Id) > 0;
}

CapturePtr RealityCapturesUploadHistory::Find(const CapturePtr& capture) const {
  if (!IsListed(capture))
    throw std::invalid_argument(Format("Video with id {0} is not found in dictionary", capture ? capture->Id : Guid()));
  return *std::ranges::find(_captures, capture->Id, &RealityCapture::Id);
}

bool RealityCapturesUploadHistory::IsOfActiveTeam(const CapturePtr& capture) const {
  CompanyPtr company;
  return _sessionProperties->TryGetProperty("ActiveCompany", company) && company &&
         capture->CompanySlug == company->Slug && capture->TeamSlug == company->TeamSlug;
}

int RealityCapturesUploadHistory::VideosCountForActiveCompany() const {
  return static_cast<int>(
      std::ranges::count_if(_captures, [this](const CapturePtr& capture) { return IsOfActiveTeam(capture); }));
}

void RealityCapturesUploadHistory::AddVideoToHistory(const CapturePtr& capture) {
  if (IsListed(capture)) throw std::invalid_argument(Format("Video with id {0} is already exist", capture->Id));
  _captures.push_back(capture);
  _storage->AddToStorage(capture);  // saves at once: the application may end before the next frame
  if (!_storage->IsListSaved()) SaveListInNextFrame();
  VideosCountChanged.Invoke(RealityCapturesCount());
}

void RealityCapturesUploadHistory::StartVideoUploading(const CapturePtr& capture) {
  const CapturePtr listedCapture = Find(capture);
  if (listedCapture->UploadingState == UploadingState::Queued)
    _backgroundUploader->RemoveFromQueue(listedCapture);
  else if (listedCapture->UploadingState != UploadingState::InProgress)
    _backgroundUploader->AddToQueue(listedCapture);
}

void RealityCapturesUploadHistory::CancelVideoUploading(const CapturePtr& capture) {
  if (Find(capture)->UploadingState == UploadingState::InProgress) _backgroundUploader->CancelCurrentUploading();
}

void RealityCapturesUploadHistory::RemoveVideoFromHistory(const CapturePtr& capture) {
  const CapturePtr listedCapture = Find(capture);
  if (listedCapture->UploadingState == UploadingState::Queued) _backgroundUploader->RemoveFromQueue(listedCapture);
  if (listedCapture->UploadingState == UploadingState::InProgress) _backgroundUploader->CancelCurrentUploading();
  DeleteFromPhone(listedCapture);
}

void RealityCapturesUploadHistory::SaveRegistration(const RealityCapturePtr& registration) {
  if (_storage->IsStorageNullOrEmpty()) return;
  const std::vector<CapturePtr> storedCaptures = _storage->GetDataFromStorage();
  if (std::ranges::count(storedCaptures, registration, &RealityCapture::Registration) > 0) SaveListInNextFrame();
}

void RealityCapturesUploadHistory::DeleteFromPhone(const CapturePtr& capture) {
  capture->RemoveFile();
  _storage->RemoveFromStorage(capture);
  if (!_storage->IsListSaved()) SaveListInNextFrame();
  if (std::erase(_captures, capture) > 0) VideosCountChanged.Invoke(RealityCapturesCount());
}

// Saves a recording's new state, or deletes the recording if its upload is done. Reports the state only if the
// recording is in the list: during the upload, the user may have selected another team.
void RealityCapturesUploadHistory::HandleUploadStateChange(const CapturePtr& capture, UploadingState state) {
  const bool isListed = IsListed(capture);
  if (state == UploadingState::Done)
    DeleteFromPhone(capture);
  else if (!capture->IsBeingRegistered || !_storage->SaveStorage())  // saves at once when a registration starts
    SaveListInNextFrame();
  if (isListed) VideoUploadingStateChanged.Invoke(capture, state);
}

// Saves the list in the next frame, once for all changes of this frame. Retries until the list is saved or empty.
void RealityCapturesUploadHistory::SaveListInNextFrame() {
  constexpr const char* SAVE_LIST_TIMER = "SaveRecordings";
  constexpr double RETRY_SECONDS = 5;
  if (_backgroundUploader->IsTimerRunning(SAVE_LIST_TIMER)) return;
  const auto saveList = [uploader = _backgroundUploader, storage = _storage, isUserNotified = false]() mutable {
    if (storage->IsStorageNullOrEmpty() || storage->SaveStorage()) return uploader->CancelTimer(SAVE_LIST_TIMER);
    if (!std::exchange(isUserNotified, true)) NotifyUser(NotificationType::Error, "RealityCapture/list_not_saved");
  };
  _backgroundUploader->StartTimer(SAVE_LIST_TIMER, 0, RETRY_SECONDS, saveList);
}

void RealityCapturesUploadHistory::RestoreHistoryFromPreviousSession() {
  if (_storage->TakeVideoLossFlag()) NotifyUser(NotificationType::Error, "RealityCapture/recording_lost");
  if (_storage->IsStorageNullOrEmpty()) {
    _log->LogWarning("Can`t start upload, because storage is null or empty");
    return;
  }
  _captures = _storage->GetDataFromStorage();
  std::erase_if(_captures, [this](const CapturePtr& capture) { return !IsOfActiveTeam(capture); });
  VideosCountChanged.Invoke(RealityCapturesCount());
  std::vector<CapturePtr> interruptedCaptures;
  // The interrupted upload comes first in the queue, followed by the recordings that were waiting.
  for (const UploadingState state : {UploadingState::InProgress, UploadingState::Queued})
    std::ranges::copy_if(_captures, std::back_inserter(interruptedCaptures),
                         [&](const CapturePtr& capture) { return capture->UploadingState == state; });
  for (const CapturePtr& capture : interruptedCaptures)
    if (capture->MayBeOnServer && !capture->IsBeingRegistered)
      capture->UploadingState = UploadingState::Failed;  // may be on the server: only the user can send it again
    else
      _backgroundUploader->AddToQueue(capture);
}

RealityCaptureEntryPoint::RealityCaptureEntryPoint(const SessionPtr& executionContext)
    : VideoUploaderHost(&AddToRoot(*SceneObject::Create("OnBackgroundVideoUploader")).Add<BackgroundVideosUploader>()),
      VideosUploadStorage(std::make_shared<RealityCapturePersistentStorage>(CurrentPhone().System->DataFolder(),
                                                                            "videos_history.json")),
      RealityCapturesUploadHistory(std::make_shared<plom::RealityCapturesUploadHistory>(
          *VideoUploaderHost, VideosUploadStorage, executionContext)) {}

}  // namespace plom
