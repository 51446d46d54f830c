// Clocks for special cases: one that does not pause while requests run, and one of a phone that has slept.
#pragma once

#include "Clock.h"

namespace plom {

struct UnpausedClock : Clock {
  explicit UnpausedClock(Clock& clock) : WrappedClock(clock) {}
  UtcTime UtcNow() const override { return WrappedClock.UtcNow(); }
  double MonotonicSeconds() const override { return WrappedClock.MonotonicSeconds(); }
  bool SleepUntil(double seconds, std::stop_token stop) override { return WrappedClock.SleepUntil(seconds, stop); }
  std::shared_ptr<void> PauseWhileBusy() override { return PausesWhileBusy ? WrappedClock.PauseWhileBusy() : nullptr; }
  Clock& WrappedClock;
  bool PausesWhileBusy = false;  // if true, requests that start from now on pause the clock
};

struct SleepingPhoneClock : UnpausedClock {
  using UnpausedClock::UnpausedClock;
  UtcTime UtcNow() const override { return AddSeconds(WrappedClock.UtcNow(), SecondsAsleep); }
  double SecondsAsleep = 0;  // seconds that MonotonicSeconds() does not count
};

}  // namespace plom
