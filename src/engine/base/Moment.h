// When something happened. Which of two came first, the count of seconds tells; how old one is, the time of day as
// well, as that count may stand still while the phone sleeps. What lies ahead is old, too: somebody has set the clock.
#pragma once

#include <algorithm>

#include "Clock.h"

namespace plom {

struct Moment {
  double Seconds = 0;  // monotonic
  UtcTime Time{};

  static Moment Now() { return {CurrentClock().MonotonicSeconds(), CurrentClock().UtcNow()}; }
  bool IsOlderThan(double seconds) const {
    const Moment now = Now();
    const double byDay = SecondsBetween(Time, now.Time);
    return byDay < 0 || std::max(byDay, now.Seconds - Seconds) >= seconds;
  }
  auto operator<=>(const Moment& other) const { return Seconds <=> other.Seconds; }
};

}  // namespace plom
