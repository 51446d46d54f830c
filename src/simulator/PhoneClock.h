// What the phone's own clocks show: its user and its network set the time of day, and the count of seconds may stand
// still while it sleeps. The street, the receivers and the time server keep the true time.
#pragma once

#include <mutex>

#include "Clock.h"

namespace plom {

class PhoneClock : public Clock {
 public:
  PhoneClock();  // shows the true time until somebody sets it

  // The time of day is set so many seconds ahead of the true one; from then on its clock loses some each day.
  void Set(double secondsAhead, double lostADay = 0);
  // The phone has slept for so long, and its count of seconds stood still meanwhile.
  void SleepWithoutCounting(double seconds);

  UtcTime UtcNow() const override;
  double MonotonicSeconds() const override;
  bool SleepUntil(double monotonicSeconds, std::stop_token stop = {}) override;
  std::shared_ptr<void> PauseWhileBusy() override { return _true.PauseWhileBusy(); }

 private:
  friend Clock& TrueClock();

  Clock& _true;
  mutable std::mutex _mutex;
  double _ahead = 0, _lostADay = 0;
  double _setAt = 0;  // on the true clock
  double _stoodStill = 0;
};

// The clock that shows the true time, also while the application is given the phone's.
Clock& TrueClock();

}  // namespace plom
