#include "MainThread.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <thread>

#include "EngineLog.h"

namespace plom {
namespace {

struct Posts {
  std::mutex Mutex;
  std::deque<std::function<void()>> Actions;
  struct Wait {
    std::function<bool()> Condition;
    std::function<void()> Action;
  };
  std::vector<Wait> Waits;
  std::atomic<std::thread::id> MainThread;
};

Posts& State() {
  static auto* posts = new Posts;  // outlives every thread
  return *posts;
}

// One that throws counts as met, so that whoever waits for it does not wait for ever.
bool IsMet(const std::function<bool()>& condition) {
  try {
    return condition();
  } catch (...) {
    WriteException(std::current_exception());
    return true;
  }
}

// Conditions are asked without the lock: they may take others.
void PostWhatIsDue() {
  std::vector<Posts::Wait> waits;
  {
    const std::lock_guard lock(State().Mutex);
    waits.swap(State().Waits);
  }
  for (Posts::Wait& wait : waits) {
    if (IsMet(wait.Condition))
      PostToMainThread(std::move(wait.Action));
    else
      PostToMainThreadWhen(std::move(wait.Condition), std::move(wait.Action));
  }
}

}  // namespace

void PostToMainThread(std::function<void()> action) {
  const std::lock_guard lock(State().Mutex);
  State().Actions.push_back(std::move(action));
}

void PostToMainThreadWhen(std::function<bool()> condition, std::function<void()> action) {
  const std::lock_guard lock(State().Mutex);
  State().Waits.push_back({std::move(condition), std::move(action)});
}

void RunPostedActions() {
  PostWhatIsDue();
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

void RegisterMainThread() { State().MainThread = std::this_thread::get_id(); }
bool IsMainThread() { return State().MainThread.load() == std::this_thread::get_id(); }

}  // namespace plom
