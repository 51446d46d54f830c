// The list of recordings that are still on the phone, for the active company and team. The user can upload or delete
// them.
#pragma once

#include "BackgroundVideosUploader.h"
#include "ExecutionContext.h"
#include "RealityCapturePersistentStorage.h"
#include "TypedEvents.h"

namespace plom {

class IRealityCapturesUploadHistory {
 public:
  virtual ~IRealityCapturesUploadHistory() = default;

  IntegerEvent VideosCountChanged;
  Event<const CapturePtr&, UploadingState> VideoUploadingStateChanged;  // only for recordings in the list

  virtual int RealityCapturesCount() const = 0;
  virtual int VideosCountForActiveCompany() const = 0;
  // Throws std::invalid_argument if the recording is in the list already. The next three methods throw this exception
  // if the recording is not in the list.
  virtual void AddVideoToHistory(const CapturePtr& capture) = 0;
  virtual void StartVideoUploading(const CapturePtr& capture) = 0;  // if already queued, removes it from the queue
  virtual void CancelVideoUploading(const CapturePtr& capture) = 0;
  virtual void RemoveVideoFromHistory(const CapturePtr& capture) = 0;  // deletes its files, too
  // Saves a recording's registration after a change, for example of its position. Has no effect if the storage does not
  // contain the recording.
  virtual void SaveRegistration(const RealityCapturePtr& registration) = 0;
  // Loads the list for the active company and team. Queues the uploads that were interrupted or waiting, except
  // recordings that may be on the server already.
  virtual void RestoreHistoryFromPreviousSession() = 0;
  virtual std::vector<CapturePtr> GetHistory() const = 0;
};

class RealityCapturesUploadHistory : public IRealityCapturesUploadHistory {
 public:
  RealityCapturesUploadHistory(BackgroundVideosUploader& uploader,
                               std::shared_ptr<RealityCapturePersistentStorage> storage, SessionPtr executionContext);

  int RealityCapturesCount() const override { return static_cast<int>(_captures.size()); }
  int VideosCountForActiveCompany() const override;
  void AddVideoToHistory(const CapturePtr& capture) override;
  void StartVideoUploading(const CapturePtr& capture) override;
  void CancelVideoUploading(const CapturePtr& capture) override;
  void RemoveVideoFromHistory(const CapturePtr& capture) override;
  void SaveRegistration(const RealityCapturePtr& registration) override;
  void RestoreHistoryFromPreviousSession() override;
  std::vector<CapturePtr> GetHistory() const override { return _captures; }

 private:
  bool IsListed(const CapturePtr& capture) const;
  CapturePtr Find(const CapturePtr& capture) const;
  bool IsOfActiveTeam(const CapturePtr& capture) const;
  void HandleUploadStateChange(const CapturePtr& capture, UploadingState state);
  void DeleteFromPhone(const CapturePtr& capture);
  void SaveListInNextFrame();

  const LogPtr _log = LogManager::GetLogger<RealityCapturesUploadHistory>();
  const Ref<BackgroundVideosUploader> _backgroundUploader;
  const std::shared_ptr<RealityCapturePersistentStorage> _storage;
  const SessionPtr _sessionProperties;
  std::vector<CapturePtr> _captures;
  const Subscription _uploadStateSubscription;
};

// Creates the uploader, the storage and the list of recordings. They exist as long as the application's main scene.
struct RealityCaptureEntryPoint {
  explicit RealityCaptureEntryPoint(const SessionPtr& executionContext);

  const Ref<BackgroundVideosUploader> VideoUploaderHost;
  const std::shared_ptr<RealityCapturePersistentStorage> VideosUploadStorage;
  const std::shared_ptr<plom::RealityCapturesUploadHistory> RealityCapturesUploadHistory;
};

}  // namespace plom
