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
  bool SleepUntil(double monotonicSeconds, std::stop_token stop) override {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any wake;
    const auto until = _startTime + std::chrono::duration_cast<std::chrono::steady_clock::duration>(
                                        std::chrono::duration<double>(monotonicSeconds));
    wake.wait_until(lock, stop, until, [] { return false; });
    return !stop.stop_requested();
  }
  std::shared_ptr<void> PauseWhileBusy() override { return nullptr; }

 private:
  const std::chrono::steady_clock::time_point _startTime = std::chrono::steady_clock::now();
};

struct Clocks {
  std::mutex Mutex;
  std::shared_ptr<Clock> System = std::make_shared<SystemClock>();
  std::shared_ptr<Clock> Current = System;
  std::vector<std::shared_ptr<Clock>> Replaced;  // former clocks, which other threads may still use
};

Clocks& GlobalClocks() {
  static auto* clocks = new Clocks;  // never freed: threads may use it until the process ends
  return *clocks;
}

}  // namespace

void Clock::BeginFrame() {
  constexpr double MAX_DELTA = 1.0 / 3;
  const double now = MonotonicSeconds();
  _frameDelta = std::exchange(_hadFirstFrame, true) ? std::min(now - _frameSeconds, MAX_DELTA) : 0;
  _frameSeconds = now;
}

Clock& CurrentClock() {
  const std::lock_guard lock(GlobalClocks().Mutex);
  return *GlobalClocks().Current;
}

void SetCurrentClock(std::shared_ptr<Clock> clock) {
  Clocks& clocks = GlobalClocks();
  const std::lock_guard lock(clocks.Mutex);
  clocks.Replaced.push_back(clocks.Current);
  clocks.Current = clock ? std::move(clock) : clocks.System;
}

struct VirtualClock::State {
  std::mutex Mutex;
  std::condition_variable_any Changed;
  UtcTime Start;
  double MaxPauseSeconds = 0;
  double Seconds = 0;
  // A pause ends after MaxPauseSeconds of real time. Between two calls of IsPaused(), at most this many seconds count,
  // because jobs make little progress on a busy machine.
  static constexpr double MAX_COUNTED_SECONDS = 0.03;
  double CountedSeconds = 0;
  std::chrono::steady_clock::time_point CountedAt = std::chrono::steady_clock::now();
  std::multiset<double> PauseEnds;  // values of CountedSeconds at which the pauses end

  bool IsPaused() {
    const auto now = std::chrono::steady_clock::now();
    CountedSeconds += std::min(std::chrono::duration<double>(now - CountedAt).count(), MAX_COUNTED_SECONDS);
    CountedAt = now;
    PauseEnds.erase(PauseEnds.begin(), PauseEnds.upper_bound(CountedSeconds));
    return !PauseEnds.empty();
  }
};

VirtualClock::VirtualClock(UtcTime start, double maxClockPauseSeconds) : _state(std::make_shared<State>()) {
  _state->Start = start;
  _state->MaxPauseSeconds = maxClockPauseSeconds;
}

double VirtualClock::Advance(double seconds) {
  constexpr auto MAX_WAIT = std::chrono::milliseconds(1);
  std::unique_lock lock(_state->Mutex);
  if (_state->IsPaused()) _state->Changed.wait_for(lock, MAX_WAIT, [&] { return !_state->IsPaused(); });
  if (_state->IsPaused()) return 0;
  _state->Seconds += seconds;
  _state->Changed.notify_all();
  return seconds;
}

UtcTime VirtualClock::UtcNow() const {
  const std::lock_guard lock(_state->Mutex);
  return AddSeconds(_state->Start, _state->Seconds);
}

double VirtualClock::MonotonicSeconds() const {
  const std::lock_guard lock(_state->Mutex);
  return _state->Seconds;
}

bool VirtualClock::SleepUntil(double monotonicSeconds, std::stop_token stop) {
  const auto state = _state;
  std::unique_lock lock(state->Mutex);
  return state->Changed.wait(lock, stop, [&] { return state->Seconds >= monotonicSeconds; }) && !stop.stop_requested();
}

std::shared_ptr<void> VirtualClock::PauseWhileBusy() {
  const std::lock_guard lock(_state->Mutex);
  if (_state->MaxPauseSeconds <= 0) return nullptr;
  const double until = _state->CountedSeconds + _state->MaxPauseSeconds;
  _state->PauseEnds.insert(until);
  return {nullptr, [state = _state, until](void*) {
            const std::lock_guard pauseLock(state->Mutex);
            if (const auto pauseEnd = state->PauseEnds.find(until); pauseEnd != state->PauseEnds.end())
              state->PauseEnds.erase(pauseEnd);
            state->Changed.notify_all();
          }};
}

}  // namespace plom
