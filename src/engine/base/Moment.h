// A point in time. Moments are ordered by the monotonic clock. As that may stop while the phone sleeps, the age is also
// measured in UTC. If the phone's clock was set back, so that a moment is in the future, it counts as old.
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
    const double utcAge = SecondsBetween(Time, now.Time);
    return utcAge < 0 || std::max(utcAge, now.Seconds - Seconds) >= seconds;
  }
  auto operator<=>(const Moment& other) const { return Seconds <=> other.Seconds; }
};

}  // namespace plom
