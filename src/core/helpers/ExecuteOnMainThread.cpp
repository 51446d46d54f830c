/*
 * Hands over actions to the main thread. They are queued under a lock, and the frame callback
 * takes them out one by one. Each action runs after the lock is released, so it can add further
 * actions without a deadlock.
 */
#include "ExecuteOnMainThread.h"

namespace plom {

void ExecuteOnMainThread::ActionQueue::Enqueue(std::function<void()> action) {
  const std::lock_guard lock(_mutex);
  _actions.push_back(std::move(action));
}

bool ExecuteOnMainThread::ActionQueue::TryDequeue(std::function<void()>& action) {
  const std::lock_guard lock(_mutex);
  if (_actions.empty()) return false;
  action = std::move(_actions.front());
  _actions.pop_front();
  return true;
}

void ExecuteOnMainThread::OnEveryFrame() {
  // The loop tests self before it reads RunOnMainThread, a member that is gone once the object is
  // destroyed.
  const Ref<ExecuteOnMainThread> self(this);  // null after an action has destroyed this object
  std::function<void()> action;
  while (self && RunOnMainThread->TryDequeue(action)) action();
}

void ExecuteOnMainThread::OnQuit() { CallAppStateHandler(); }

void ExecuteOnMainThread::OnFocus(bool hasFocus) {
  if (!hasFocus) CallAppStateHandler();
}

void ExecuteOnMainThread::OnPause(bool isPaused) {
  if (!isPaused) CallAppStateHandler();
}

void ExecuteOnMainThread::CallAppStateHandler() const {
  if (_appStateHandler) _appStateHandler();
}

}  // namespace plom
