#include "PhoneClock.h"

namespace plom {

PhoneClock::PhoneClock() : _true(TrueClock()) {}

void PhoneClock::Set(double secondsAhead, double lostADay) {
  const std::lock_guard lock(_mutex);
  _ahead = secondsAhead;
  _lostADay = lostADay;
  _setAt = _true.MonotonicSeconds();
}

void PhoneClock::SleepWithoutCounting(double seconds) {
  const std::lock_guard lock(_mutex);
  _stoodStill += seconds;
}

UtcTime PhoneClock::UtcNow() const {
  constexpr double DAY = 86400;  // seconds
  const std::lock_guard lock(_mutex);
  return AddSeconds(_true.UtcNow(), _ahead - _lostADay * (_true.MonotonicSeconds() - _setAt) / DAY);
}

double PhoneClock::MonotonicSeconds() const {
  const std::lock_guard lock(_mutex);
  return _true.MonotonicSeconds() - _stoodStill;
}

bool PhoneClock::SleepUntil(double monotonicSeconds, std::stop_token stop) {
  for (double left; (left = monotonicSeconds - MonotonicSeconds()) > 0;)
    if (!_true.SleepUntil(_true.MonotonicSeconds() + left, stop)) return false;
  return !stop.stop_requested();
}

Clock& TrueClock() {
  Clock& current = CurrentClock();
  const auto* phone = dynamic_cast<const PhoneClock*>(&current);
  return phone ? phone->_true : current;
}

}  // namespace plom
