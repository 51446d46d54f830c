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
  const Ref<ExecuteOnMainThread> self(this);  // an action may destroy the object, which ends the loop
  std::function<void()> action;
  while (self && RunOnMainThread->TryDequeue(action)) action();
}

void ExecuteOnMainThread::OnQuit() { CallHandler(); }

void ExecuteOnMainThread::OnFocus(bool hasFocus) {
  if (!hasFocus) CallHandler();
}

void ExecuteOnMainThread::OnPause(bool isPaused) {
  if (!isPaused) CallHandler();
}

void ExecuteOnMainThread::CallHandler() const {
  if (_applicationHandler) _applicationHandler();
}

}  // namespace plom
