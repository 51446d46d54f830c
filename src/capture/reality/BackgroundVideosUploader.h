// Uploads recordings to the server one after the other, while the user can continue to work.
#pragma once

#include <deque>
#include <stop_token>

#include "Async.h"
#include "Component.h"
#include "MediaApiClient.h"
#include "RealityCapture.h"
#include "RealityCaptureApiClient.h"

namespace plom {

class BackgroundVideosUploader : public Component {
 public:
  Event<const CapturePtr&, UploadingState> VideoUploadingStateChanged;

  void AddToQueue(const CapturePtr& capture);
  void RemoveFromQueue(const CapturePtr& capture);
  void CancelCurrentUploading();  // does not stop a registration that has started
  // Interrupts the current upload, but not a registration, and empties the queue. Call this when the user or team
  // changes. When the team is selected again, RealityCapturesUploadHistory queues its unfinished uploads again.
  void StopAllUploadings();
  bool AreAllVideosUploaded() const { return _queuedCaptures.empty() && !_currentUpload; }

  void OnFirstFrame() override;
  void OnEveryFrame() override;
  void OnPause(bool isPaused) override;

 private:
  // One attempt to upload a recording. If the user cancels and restarts the upload, the restart is a new attempt.
  struct UploadAttempt {
    CapturePtr Capture;
    std::string UserId;  // the user who was signed in when the attempt started
    std::stop_source Cancellation;
    bool IsCancelled = false;           // true if the user has cancelled the upload
    bool IsInterrupted = false;         // the user or team has changed; the recording stays queued
    bool HasApplicationPaused = false;  // the application has paused, so the phone may have closed the connection
  };
  using Clients = std::pair<MediaApiClient, RealityCaptureApiClient>;
  static Async<> Run(Ref<BackgroundVideosUploader> uploader, std::shared_ptr<UploadAttempt> uploadAttempt,
                     Clients clients);
  // Uploads the file, then registers the recording. Returns false if the upload was stopped before the registration.
  static Async<bool> Send(Ref<BackgroundVideosUploader> uploader, CapturePtr capture, Clients clients,
                          std::stop_token stop);

  bool IsQueued(const CapturePtr& capture) const { return std::ranges::count(_queuedCaptures, capture) > 0; }
  void SetState(const CapturePtr& capture, UploadingState state);
  static UploadingState StateAfterUpload(const UploadAttempt& uploadAttempt, bool isRegistered,
                                         const std::exception_ptr& uploadFailure);
  void FinishUpload(const UploadAttempt& uploadAttempt, bool isRegistered, const std::exception_ptr& uploadFailure);

  const LogPtr _log = LogManager::GetLogger<BackgroundVideosUploader>();
  std::optional<Clients> _apiClients;
  std::deque<CapturePtr> _queuedCaptures;  // without the recording that is being uploaded
  std::shared_ptr<UploadAttempt> _currentUpload;
};

}  // namespace plom
