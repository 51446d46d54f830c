// A point in time. Moments are compared by the monotonic clock. This clock may stop while the phone sleeps, so
// IsOlderThan() also measures the age in UTC. If the UTC clock was set back to a time before the moment, the age is
// unknown, and IsOlderThan() returns true.
#pragma once

#include <algorithm>

#include "Clock.h"

namespace plom {

struct Moment {
  double MonotonicSeconds = 0;
  UtcTime Time{};

  static Moment Now() { return {CurrentClock().MonotonicSeconds(), CurrentClock().UtcNow()}; }
  bool IsOlderThan(double seconds) const {
    const Moment now = Now();
    const double utcAge = SecondsBetween(Time, now.Time);
    return utcAge < 0 || std::max(utcAge, now.MonotonicSeconds - MonotonicSeconds) >= seconds;
  }
  auto operator<=>(const Moment& other) const { return MonotonicSeconds <=> other.MonotonicSeconds; }
};

}  // namespace plom
