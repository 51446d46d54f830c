// Runs actions on the main thread, in order. Other threads add them to its queue. When the object is destroyed, actions
// that have not run yet are dropped.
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
    void Enqueue(std::function<void()> action);  // from any thread
    bool TryDequeue(std::function<void()>& action);

   private:
    std::mutex _mutex;
    std::deque<std::function<void()>> _actions;
  };

  // The queue has a std::shared_ptr, because other threads may use it after the component has been destroyed.
  const std::shared_ptr<ActionQueue> RunOnMainThread = std::make_shared<ActionQueue>();

  // Sets a function that is called on quit, when the application loses the focus, and when it resumes after a pause.
  void SetApplicationHandler(std::function<void()> handler) { _applicationHandler = std::move(handler); }

  // Runs all queued actions, also those that the actions add. If one throws an exception, the others run in the next
  // frame.
  void OnEveryFrame() override;
  void OnQuit() override;
  void OnFocus(bool hasFocus) override;
  void OnPause(bool isPaused) override;

 private:
  void CallHandler() const;

  std::function<void()> _applicationHandler;
};

}  // namespace plom
