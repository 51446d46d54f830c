// A queue of actions that run on the main thread, one after another. Any thread may add actions. When this component is
// destroyed, the remaining actions are dropped.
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

  // The queue of actions. It is shared, because other threads may use the queue after this component's destruction.
  const std::shared_ptr<ActionQueue> RunOnMainThread = std::make_shared<ActionQueue>();

  // Sets a function that is called on quit, when the application loses the focus, and when it resumes after a pause.
  void SetAppStateHandler(std::function<void()> handler) { _appStateHandler = std::move(handler); }

  // Runs all queued actions, including new actions that they add. If an action throws an exception, the remaining
  // actions run in the next frame.
  void OnEveryFrame() override;
  void OnQuit() override;
  void OnFocus(bool hasFocus) override;
  void OnPause(bool isPaused) override;

 private:
  void CallAppStateHandler() const;

  std::function<void()> _appStateHandler;
};

}  // namespace plom
