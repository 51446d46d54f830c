#include "PhoneClock.h"

namespace plom {

PhoneClock::PhoneClock() : _trueClock(TrueClock()) {}

void PhoneClock::Set(double secondsAhead, double lostPerDay) {
  const std::lock_guard lock(_mutex);
  _secondsAhead = secondsAhead;
  _lostSecondsPerDay = lostPerDay;
  _clockSetAt = _trueClock.MonotonicSeconds();
}

void PhoneClock::SleepWithoutCounting(double seconds) {
  const std::lock_guard lock(_mutex);
  _uncountedSeconds += seconds;
}

UtcTime PhoneClock::UtcNow() const {
  constexpr double DAY = 86400;  // seconds
  const std::lock_guard lock(_mutex);
  return AddSeconds(_trueClock.UtcNow(),
                    _secondsAhead - _lostSecondsPerDay * (_trueClock.MonotonicSeconds() - _clockSetAt) / DAY);
}

double PhoneClock::MonotonicSeconds() const {
  const std::lock_guard lock(_mutex);
  return _trueClock.MonotonicSeconds() - _uncountedSeconds;
}

bool PhoneClock::SleepUntil(double monotonicSeconds, std::stop_token stop) {
  for (double remainingSeconds; (remainingSeconds = monotonicSeconds - MonotonicSeconds()) > 0;)
    if (!_trueClock.SleepUntil(_trueClock.MonotonicSeconds() + remainingSeconds, stop)) return false;
  return !stop.stop_requested();
}

Clock& TrueClock() {
  Clock& current = CurrentClock();
  const auto* phone = dynamic_cast<const PhoneClock*>(&current);
  return phone ? phone->_trueClock : current;
}

}  // namespace plom
