// A point in time. Moments are ordered by the monotonic clock. The age also uses UTC, as the monotonic clock may stop
// while the phone sleeps. A moment in the future counts as old: the phone's clock has been set back.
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
