#include "Clock.h"

#include <condition_variable>
#include <mutex>
#include <set>

namespace plom {
namespace {

class MachineClock : public Clock {
 public:
  UtcTime UtcNow() const override {
    return std::chrono::floor<std::chrono::microseconds>(std::chrono::system_clock::now());
  }
  double MonotonicSeconds() const override {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - _start).count();
  }
  bool SleepUntil(double monotonicSeconds, std::stop_token stop) override {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any wake;
    const auto until = _start + std::chrono::duration_cast<std::chrono::steady_clock::duration>(
                                    std::chrono::duration<double>(monotonicSeconds));
    wake.wait_until(lock, stop, until, [] { return false; });
    return !stop.stop_requested();
  }
  std::shared_ptr<void> PauseWhileBusy() override { return nullptr; }

 private:
  const std::chrono::steady_clock::time_point _start = std::chrono::steady_clock::now();
};

struct ClockSlot {
  std::mutex Mutex;
  std::shared_ptr<Clock> Machine = std::make_shared<MachineClock>();
  std::shared_ptr<Clock> Current = Machine;
  std::vector<std::shared_ptr<Clock>> Retired;  // others may still hold a reference
};

ClockSlot& Slot() {
  static auto* slot = new ClockSlot;  // outlives every thread
  return *slot;
}

}  // namespace

void Clock::BeginFrame() {
  constexpr double LONGEST_DELTA = 1.0 / 3;
  const double now = MonotonicSeconds();
  _frameDelta = std::exchange(_hasBegun, true) ? std::min(now - _frameSeconds, LONGEST_DELTA) : 0;
  _frameSeconds = now;
}

Clock& CurrentClock() {
  const std::lock_guard lock(Slot().Mutex);
  return *Slot().Current;
}

void SetCurrentClock(std::shared_ptr<Clock> clock) {
  ClockSlot& slot = Slot();
  const std::lock_guard lock(slot.Mutex);
  slot.Retired.push_back(slot.Current);
  slot.Current = clock ? std::move(clock) : slot.Machine;
}

struct VirtualClock::State {
  std::mutex Mutex;
  std::condition_variable_any Changed;
  UtcTime Start;
  double HoldLimitSeconds = 0;
  double Seconds = 0;
  // On a busy machine little is done in a second: of the real time between two calls, only so much counts as waiting.
  static constexpr double MOST_COUNTED_SECONDS = 0.03;
  double WaitedSeconds = 0;
  std::chrono::steady_clock::time_point CountedUntil = std::chrono::steady_clock::now();
  std::multiset<double> HoldsUntil;  // in waited seconds

  bool IsHeld() {
    const auto now = std::chrono::steady_clock::now();
    WaitedSeconds += std::min(std::chrono::duration<double>(now - CountedUntil).count(), MOST_COUNTED_SECONDS);
    CountedUntil = now;
    HoldsUntil.erase(HoldsUntil.begin(), HoldsUntil.upper_bound(WaitedSeconds));
    return !HoldsUntil.empty();
  }
};

VirtualClock::VirtualClock(UtcTime start, double maxClockPauseSeconds) : _state(std::make_shared<State>()) {
  _state->Start = start;
  _state->HoldLimitSeconds = maxClockPauseSeconds;
}

double VirtualClock::Advance(double seconds) {
  constexpr auto MOMENT = std::chrono::milliseconds(1);
  std::unique_lock lock(_state->Mutex);
  if (_state->IsHeld()) _state->Changed.wait_for(lock, MOMENT, [&] { return !_state->IsHeld(); });
  if (_state->IsHeld()) return 0;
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
  if (_state->HoldLimitSeconds <= 0) return nullptr;
  const double until = _state->WaitedSeconds + _state->HoldLimitSeconds;
  _state->HoldsUntil.insert(until);
  return {nullptr, [state = _state, until](void*) {
            const std::lock_guard release(state->Mutex);
            if (const auto hold = state->HoldsUntil.find(until); hold != state->HoldsUntil.end())
              state->HoldsUntil.erase(hold);
            state->Changed.notify_all();
          }};
}

}  // namespace plom
