/*
 * Provides the current time to the whole program, either from the system or from a virtual clock
 * that moves only on request. The current clock is a global behind a mutex, and callers get a
 * plain reference to it, so replaced clocks are kept alive. Threads that sleep on the virtual
 * clock wait for a condition that each advance signals. Pause tokens hold the virtual clock still
 * while real work runs, until they are released or their time limit ends.
 */
#include "Clock.h"

#include <condition_variable>
#include <mutex>
#include <set>

namespace plom {
namespace {

class SystemClock : public Clock {
 public:
  UtcTime UtcNow() const override {
    return std::chrono::floor<std::chrono::microseconds>(std::chrono::system_clock::now());
  }
  double MonotonicSeconds() const override {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - _startTime).count();
  }
  // The mutex and condition are local, so nothing can notify them. The predicate is always false,
  // so a spurious wake-up does not end the sleep: only the deadline or a stop request does.
  bool SleepUntil(double monotonicSeconds, std::stop_token stop) override {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any wakeCondition;
    const auto wakeTime = _startTime + std::chrono::duration_cast<std::chrono::steady_clock::duration>(
                                           std::chrono::duration<double>(monotonicSeconds));
    wakeCondition.wait_until(lock, stop, wakeTime, [] { return false; });
    return !stop.stop_requested();
  }
  std::shared_ptr<void> PauseWhileBusy() override { return nullptr; }

 private:
  // Zero point of MonotonicSeconds(). SleepUntil() adds its argument to the same point, so both
  // use one time scale.
  const std::chrono::steady_clock::time_point _startTime = std::chrono::steady_clock::now();
};

struct Clocks {
  std::mutex Mutex;
  std::shared_ptr<Clock> System = std::make_shared<SystemClock>();
  // Must be declared after System, as members are initialised in the order of their declaration.
  std::shared_ptr<Clock> Current = System;
  std::vector<std::shared_ptr<Clock>> FormerClocks;  // other threads may still use them
};

Clocks& GlobalClocks() {
  static auto* clocks = new Clocks;  // never freed: threads may use it until the process ends
  return *clocks;
}

}  // namespace

void Clock::BeginFrame() {
  constexpr double MAX_FRAME_SECONDS = 1.0 / 3;
  const double now = MonotonicSeconds();
  // The first frame has no predecessor, so its delta is 0. After a stall of 5 s the delta is 1/3
  // s. The rest is dropped, not carried over, as _frameStartedAt takes the real time.
  _frameDelta = std::exchange(_hadFirstFrame, true) ? std::min(now - _frameStartedAt, MAX_FRAME_SECONDS) : 0;
  _frameStartedAt = now;
}

Clock& CurrentClock() {
  const std::lock_guard lock(GlobalClocks().Mutex);
  return *GlobalClocks().Current;
}

void SetCurrentClock(std::shared_ptr<Clock> clock) {
  Clocks& clocks = GlobalClocks();
  const std::lock_guard lock(clocks.Mutex);
  // CurrentClock() returns a reference that is used after the mutex is unlocked, so the replaced
  // clock must not be destroyed here.
  clocks.FormerClocks.push_back(clocks.Current);
  clocks.Current = clock ? std::move(clock) : clocks.System;
}

// Shared by the clock, its pause tokens and its sleeping threads, so tokens may outlive the clock.
// Mutex guards all fields that change.
struct VirtualClock::State {
  std::mutex Mutex;
  std::condition_variable_any StateChangedCondition;
  UtcTime StartTime;
  double MaxPauseSeconds = 0;
  double ElapsedSeconds = 0;
  // PauseTimerSeconds measures real time, to end each pause after MaxPauseSeconds. Each call of IsPaused() adds the
  // time since the previous call, but at most MAX_TIMER_STEP_SECONDS. The calls are rare on a busy machine, so the
  // timer runs slower there, just like the jobs.
  static constexpr double MAX_TIMER_STEP_SECONDS = 0.03;
  double PauseTimerSeconds = 0;
  std::chrono::steady_clock::time_point PauseTimerUpdatedAt = std::chrono::steady_clock::now();
  // A multiset, because two pauses that start between two calls of IsPaused() get the same end
  // time and need an entry each.
  std::multiset<double> PauseEndTimes;  // values of PauseTimerSeconds at which the pauses end

  // The caller must hold Mutex. Each call also moves the pause timer and removes expired pauses.
  // If the calls are a second apart, each adds only 0.03 s, so a limit of 2 s lasts for 67 calls.
  bool IsPaused() {
    const auto now = std::chrono::steady_clock::now();
    PauseTimerSeconds +=
        std::min(std::chrono::duration<double>(now - PauseTimerUpdatedAt).count(), MAX_TIMER_STEP_SECONDS);
    PauseTimerUpdatedAt = now;
    PauseEndTimes.erase(PauseEndTimes.begin(), PauseEndTimes.upper_bound(PauseTimerSeconds));
    return !PauseEndTimes.empty();
  }
};

VirtualClock::VirtualClock(UtcTime start, double maxClockPauseSeconds) : _state(std::make_shared<State>()) {
  _state->StartTime = start;
  _state->MaxPauseSeconds = maxClockPauseSeconds;
}

double VirtualClock::Advance(double seconds) {
  constexpr auto MAX_PAUSE_WAIT = std::chrono::milliseconds(1);
  std::unique_lock lock(_state->Mutex);
  if (_state->IsPaused())
    _state->StateChangedCondition.wait_for(lock, MAX_PAUSE_WAIT, [&] { return !_state->IsPaused(); });
  // The wait unlocks the mutex, so a token can be released meanwhile. This check covers both a
  // wait that timed out and one that succeeded.
  if (_state->IsPaused()) return 0;
  _state->ElapsedSeconds += seconds;
  _state->StateChangedCondition.notify_all();
  return seconds;
}

UtcTime VirtualClock::UtcNow() const {
  const std::lock_guard lock(_state->Mutex);
  return AddSeconds(_state->StartTime, _state->ElapsedSeconds);
}

double VirtualClock::MonotonicSeconds() const {
  const std::lock_guard lock(_state->Mutex);
  return _state->ElapsedSeconds;
}

bool VirtualClock::SleepUntil(double monotonicSeconds, std::stop_token stop) {
  // This copy keeps the mutex and the condition alive while the thread waits, even if the clock is
  // destroyed.
  const auto state = _state;
  std::unique_lock lock(state->Mutex);
  return state->StateChangedCondition.wait(lock, stop, [&] { return state->ElapsedSeconds >= monotonicSeconds; }) &&
         !stop.stop_requested();
}

std::shared_ptr<void> VirtualClock::PauseWhileBusy() {
  const std::lock_guard lock(_state->Mutex);
  if (_state->MaxPauseSeconds <= 0) return nullptr;
  const double pauseEndTime = _state->PauseTimerSeconds + _state->MaxPauseSeconds;
  _state->PauseEndTimes.insert(pauseEndTime);
  // The token holds a null pointer, but its deleter still runs when the last copy is released.
  // Testing the token for null therefore does not tell whether the clock is paused.
  return {nullptr, [state = _state, pauseEndTime](void*) {
            const std::lock_guard pauseLock(state->Mutex);
            // The time limit may have removed the entry already. Erasing by iterator removes one
            // entry, whereas erasing by value would also end other pauses with the same end time.
            if (const auto foundEndTime = state->PauseEndTimes.find(pauseEndTime);
                foundEndTime != state->PauseEndTimes.end())
              state->PauseEndTimes.erase(foundEndTime);
            state->StateChangedCondition.notify_all();
          }};
}

}  // namespace plom
