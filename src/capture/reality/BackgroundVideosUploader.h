// Sends recordings to the organisation, one after the other, while the user goes on working.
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
  void CancelCurrentUploading();  // what the organisation has registered by then is done all the same
  void StopAllUploadings();       // of this user and team; they are still to be sent
  bool AreAllVideosUploaded() const { return _queue.empty() && !_current; }

  void OnFirstFrame() override;
  void OnEveryFrame() override;
  void OnPause(bool isPaused) override;

 private:
  // One try; a recording that is queued again meanwhile gets another one of its own.
  struct Upload {
    CapturePtr Capture;
    std::string Sender;  // the id of who was signed in
    std::stop_source Cancellation;
    bool IsUnwanted = false;     // its user has cancelled it
    bool IsInterrupted = false;  // by a change of user or team, which takes back no "Send"
    bool HasRested = false;      // with the phone, which may have closed its connection
  };
  using Clients = std::pair<MediaApiClient, RealityCaptureApiClient>;
  static Async<> Run(Ref<BackgroundVideosUploader> uploader, std::shared_ptr<Upload> upload, Clients clients);
  // False when it was cancelled.
  static Async<bool> Send(Ref<BackgroundVideosUploader> uploader, CapturePtr capture, Clients clients,
                          std::stop_token stop);

  bool IsQueued(const CapturePtr& capture) const { return std::ranges::count(_queue, capture) > 0; }
  void SetState(const CapturePtr& capture, UploadingState state);
  static UploadingState OutcomeOf(const Upload& upload, bool hasArrived, const std::exception_ptr& failure);
  void Finish(const Upload& upload, bool hasArrived, const std::exception_ptr& failure);

  const LogPtr _log = LogManager::GetLogger<BackgroundVideosUploader>();
  std::optional<Clients> _clients;
  std::deque<CapturePtr> _queue;  // without the one under way
  std::shared_ptr<Upload> _current;
};

}  // namespace plom
