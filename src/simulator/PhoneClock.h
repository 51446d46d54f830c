// The clock of the phone, which may be wrong. The user and the network can set its time of day, and its monotonic time
// may stop while the phone sleeps. The simulated street, receivers and time server use TrueClock() instead.
#pragma once

#include <mutex>

#include "Clock.h"

namespace plom {

class PhoneClock : public Clock {
 public:
  PhoneClock();  // has the true time until SetSecondsAhead() is called

  // Sets the time of day ahead of the true time. From then on, the clock loses lostSecondsPerDay.
  void SetSecondsAhead(double secondsAhead, double lostSecondsPerDay = 0);
  // Simulates that the phone has slept for this time while MonotonicSeconds() did not advance.
  void SleepWithStoppedTime(double seconds);

  UtcTime UtcNow() const override;
  double MonotonicSeconds() const override;
  bool SleepUntil(double monotonicSeconds, std::stop_token stop = {}) override;
  std::shared_ptr<void> PauseWhileBusy() override { return _trueClock.PauseWhileBusy(); }

 private:
  friend Clock& TrueClock();

  Clock& _trueClock;
  mutable std::mutex _mutex;
  double _secondsAhead = 0, _lostSecondsPerDay = 0;
  double _clockSetAt = 0;  // monotonic seconds of the true clock
  double _uncountedSleepSeconds = 0;
};

// Returns the clock with the true time, also if CurrentClock() is the phone's clock.
Clock& TrueClock();

}  // namespace plom
