// Runs what other threads put into its queue, on the main thread and in order, as long as its object lives.
#pragma once

#include <deque>
#include <functional>
#include <mutex>

#include "Component.h"

namespace plom {

class ExecuteOnMainThread : public Component {
 public:
  class ActionQueue {
   public:
    void Enqueue(std::function<void()> action);  // any thread
    bool TryDequeue(std::function<void()>& action);

   private:
    std::mutex _mutex;
    std::deque<std::function<void()>> _actions;
  };

  // Shared-owned: a thread that is late may keep it beyond the component's end.
  const std::shared_ptr<ActionQueue> RunOnMainThread = std::make_shared<ActionQueue>();

  // Called on quit, when the focus is lost and when the application runs again after a pause.
  void SetApplicationHandler(std::function<void()> handler) { _applicationHandler = std::move(handler); }

  // Everything queued, also by the actions themselves. After one that throws, the rest wait for the next frame.
  void OnEveryFrame() override;
  void OnQuit() override;
  void OnFocus(bool hasFocus) override;
  void OnPause(bool isPaused) override;

 private:
  void CallHandler() const;

  std::function<void()> _applicationHandler;
};

}  // namespace plom
