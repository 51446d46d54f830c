/*
 * Derives the phone's two times from the true clock. The time of day gets an offset and a daily
 * drift counted from _clockSetAt, and the monotonic time leaves out the uncounted sleep.
 * SleepUntil() waits on the true clock but measures the remaining time with the phone's.
 */
#include "PhoneClock.h"

namespace plom {

PhoneClock::PhoneClock() : _trueClock(TrueClock()) {}

void PhoneClock::SetSecondsAhead(double secondsAhead, double lostSecondsPerDay) {
  const std::lock_guard lock(_mutex);
  _secondsAhead = secondsAhead;
  _lostSecondsPerDay = lostSecondsPerDay;
  _clockSetAt = _trueClock.MonotonicSeconds();
}

void PhoneClock::SleepWithStoppedTime(double seconds) {
  const std::lock_guard lock(_mutex);
  _uncountedSleepSeconds += seconds;
}

UtcTime PhoneClock::UtcNow() const {
  constexpr double SECONDS_PER_DAY = 86400;
  const std::lock_guard lock(_mutex);
  // With 86.4 lost seconds per day, the clock has lost 1 s when 1000 true seconds have passed
  // since it was set.
  return AddSeconds(
      _trueClock.UtcNow(),
      _secondsAhead - _lostSecondsPerDay * (_trueClock.MonotonicSeconds() - _clockSetAt) / SECONDS_PER_DAY);
}

double PhoneClock::MonotonicSeconds() const {
  const std::lock_guard lock(_mutex);
  return _trueClock.MonotonicSeconds() - _uncountedSleepSeconds;
}

bool PhoneClock::SleepUntil(double monotonicSeconds, std::stop_token stop) {
  // Measures again after each wait, because SleepWithStoppedTime() can lengthen the remaining time
  // meanwhile.
  for (double remainingSeconds; (remainingSeconds = monotonicSeconds - MonotonicSeconds()) > 0;)
    if (!_trueClock.SleepUntil(_trueClock.MonotonicSeconds() + remainingSeconds, stop)) return false;
  return !stop.stop_requested();
}

Clock& TrueClock() {
  Clock& currentClock = CurrentClock();
  const auto* phoneClock = dynamic_cast<const PhoneClock*>(&currentClock);
  return phoneClock ? phoneClock->_trueClock : currentClock;
}

}  // namespace plom
