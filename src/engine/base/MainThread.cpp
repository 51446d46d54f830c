#include "MainThread.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <thread>

#include "EngineLog.h"

namespace plom {
namespace {

struct PostedActions {
  std::mutex Mutex;
  std::deque<std::function<void()>> Actions;
  struct ConditionalAction {
    std::function<bool()> Condition;
    std::function<void()> Action;
  };
  std::vector<ConditionalAction> ConditionalActions;
  std::atomic<std::thread::id> MainThreadId;
};

PostedActions& State() {
  static auto* state = new PostedActions;  // never freed: threads may use it until the process ends
  return *state;
}

// Returns true if the condition is true. Also returns true if the condition throws, as its action would otherwise wait
// forever.
bool IsTrueOrThrows(const std::function<bool()>& condition) {
  try {
    return condition();
  } catch (...) {
    WriteException(std::current_exception());
    return true;
  }
}

// Posts the actions whose condition is true. Checks the conditions without the mutex, as they may lock other mutexes.
void PostActionsWithTrueCondition() {
  std::vector<PostedActions::ConditionalAction> waitingActions;
  {
    const std::lock_guard lock(State().Mutex);
    waitingActions.swap(State().ConditionalActions);
  }
  for (PostedActions::ConditionalAction& waitingAction : waitingActions) {
    if (IsTrueOrThrows(waitingAction.Condition))
      PostToMainThread(std::move(waitingAction.Action));
    else
      PostToMainThreadWhen(std::move(waitingAction.Condition), std::move(waitingAction.Action));
  }
}

}  // namespace

void PostToMainThread(std::function<void()> action) {
  const std::lock_guard lock(State().Mutex);
  State().Actions.push_back(std::move(action));
}

void PostToMainThreadWhen(std::function<bool()> condition, std::function<void()> action) {
  const std::lock_guard lock(State().Mutex);
  State().ConditionalActions.push_back({std::move(condition), std::move(action)});
}

void RunPostedActions() {
  PostActionsWithTrueCondition();
  while (true) {
    std::function<void()> action;
    {
      const std::lock_guard lock(State().Mutex);
      if (State().Actions.empty()) return;
      action = std::move(State().Actions.front());
      State().Actions.pop_front();
    }
    try {
      action();
    } catch (...) {
      WriteException(std::current_exception());
    }
  }
}

void RegisterMainThread() { State().MainThreadId = std::this_thread::get_id(); }
bool IsMainThread() { return State().MainThreadId.load() == std::this_thread::get_id(); }

}  // namespace plom
