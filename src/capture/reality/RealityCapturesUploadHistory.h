// The recordings that wait for the active company and team, and the way to send or delete them.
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
  Event<const CapturePtr&, UploadingState> VideoUploadingStateChanged;  // of those in the history

  virtual int RealityCapturesCount() const = 0;
  virtual int VideosCountForActiveCompany() const = 0;
  // A recording that is listed already, or not listed where it must be, is an std::invalid_argument.
  virtual void AddVideoToHistory(const CapturePtr& capture) = 0;    // to wait there until the user sends it
  virtual void StartVideoUploading(const CapturePtr& capture) = 0;  // one that is queued is taken back
  virtual void CancelVideoUploading(const CapturePtr& capture) = 0;
  virtual void RemoveVideoFromHistory(const CapturePtr& capture) = 0;  // and from the phone
  // More is known of a recording than at its end; one that is not stored yet is no matter.
  virtual void SaveRegistration(const RealityCapturePtr& registration) = 0;
  // Lists what is stored for the company that has just been chosen, and goes on with what was being sent.
  virtual void RestoreHistoryFromPreviousSession() = 0;
  virtual std::vector<CapturePtr> GetHistory() const = 0;
};

class RealityCapturesUploadHistory : public IRealityCapturesUploadHistory {
 public:
  RealityCapturesUploadHistory(BackgroundVideosUploader& uploader,
                               std::shared_ptr<RealityCapturePersistentStorage> storage, SessionPtr executionContext);

  int RealityCapturesCount() const override { return static_cast<int>(_history.size()); }
  int VideosCountForActiveCompany() const override;
  void AddVideoToHistory(const CapturePtr& capture) override;
  void StartVideoUploading(const CapturePtr& capture) override;
  void CancelVideoUploading(const CapturePtr& capture) override;
  void RemoveVideoFromHistory(const CapturePtr& capture) override;
  void SaveRegistration(const RealityCapturePtr& registration) override;
  void RestoreHistoryFromPreviousSession() override;
  std::vector<CapturePtr> GetHistory() const override { return _history; }

 private:
  bool IsListed(const CapturePtr& capture) const;
  CapturePtr Find(const CapturePtr& capture) const;
  bool IsOfActiveTeam(const CapturePtr& capture) const;
  void HandleStateChange(const CapturePtr& capture, UploadingState state);
  void Forget(const CapturePtr& capture);
  void SaveSoon();

  const LogPtr _log = LogManager::GetLogger<RealityCapturesUploadHistory>();
  const Ref<BackgroundVideosUploader> _uploader;
  const std::shared_ptr<RealityCapturePersistentStorage> _storage;
  const SessionPtr _session;
  std::vector<CapturePtr> _history;
  const Subscription _listening;
};

// Makes the three that belong together; they last as long as the main scene.
struct RealityCaptureEntryPoint {
  explicit RealityCaptureEntryPoint(const SessionPtr& executionContext);

  const Ref<BackgroundVideosUploader> VideoUploaderHost;
  const std::shared_ptr<RealityCapturePersistentStorage> VideosUploadStorage;
  const std::shared_ptr<plom::RealityCapturesUploadHistory> RealityCapturesUploadHistory;
};

}  // namespace plom
