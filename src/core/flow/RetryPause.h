// The delay before a retry. By default, it is ten seconds at first, and doubles after each failure, up to five minutes.
// Without a network, the delay lasts until the network is back. The next delay is then as short as the first.
#pragma once

#include "Routine.h"

namespace plom {

class RetryPause {
 public:
  static constexpr double FIRST_PAUSE_SECONDS = 10, MAX_PAUSE_SECONDS = 300;
  // Shorter delays for requests that the user is waiting for, such as a place search or the sign-in.
  static constexpr double SEARCH_PAUSE_SECONDS = 3, SIGN_IN_PAUSE_SECONDS = 5;

  explicit RetryPause(double firstSeconds = FIRST_PAUSE_SECONDS, double maxSeconds = MAX_PAUSE_SECONDS)
      : _firstPauseSeconds(firstSeconds), _maxPauseSeconds(maxSeconds), _nextPauseSeconds(firstSeconds) {}

  Routine Wait();                                           // this object must outlive the routine
  void Reset() { _nextPauseSeconds = _firstPauseSeconds; }  // call it after a success

 private:
  static Routine Wait(RetryPause* pause);

  const double _firstPauseSeconds, _maxPauseSeconds;
  double _nextPauseSeconds;
};

}  // namespace plom
