// What the phone's own clocks show: its user and its network set the time of day, and the count of seconds may stand
// still while it sleeps. The street, the receivers and the time server keep the true time.
#pragma once

#include <mutex>

#include "Clock.h"

namespace plom {

class PhoneClock : public Clock {
 public:
  PhoneClock();  // right at first

  // From now on the time of day is so many seconds ahead of the true one, and loses some each day.
  void Set(double secondsAhead, double lostADay = 0);
  // The count has stood still for so long.
  void StandStill(double seconds);

  UtcTime UtcNow() const override;
  double MonotonicSeconds() const override;
  bool SleepUntil(double monotonicSeconds, std::stop_token stop = {}) override;
  std::shared_ptr<void> HoldWhileBusy() override { return _true.HoldWhileBusy(); }

 private:
  friend Clock& TrueClock();

  Clock& _true;
  mutable std::mutex _mutex;
  double _ahead = 0, _lostADay = 0;
  double _setAt = 0;  // on the true clock
  double _stoodStill = 0;
};

// Behind the phone's clock, if that is the current one.
Clock& TrueClock();

}  // namespace plom
