// The delay before a retry: ten seconds after the first failure, then twice as long each time, up to five minutes. If
// the network is not reachable, the delay lasts until it is, and the next one is short again.
#pragma once

#include "Routine.h"

namespace plom {

class RetryPause {
 public:
  static constexpr double FIRST_SECONDS = 10, MAX_SECONDS = 300;
  // Shorter first delays, for requests that the user is waiting for: the search for records, and the sign-in.
  static constexpr double SEARCH_SECONDS = 3, SIGN_IN_SECONDS = 5;

  explicit RetryPause(double firstSeconds = FIRST_SECONDS, double maxSeconds = MAX_SECONDS)
      : _firstPauseSeconds(firstSeconds), _maxPauseSeconds(maxSeconds), _nextPauseSeconds(firstSeconds) {}

  Routine Wait();                                           // this object must outlive the routine
  void Reset() { _nextPauseSeconds = _firstPauseSeconds; }  // call it after a success

 private:
  static Routine Wait(RetryPause* pause);

  const double _firstPauseSeconds, _maxPauseSeconds;
  double _nextPauseSeconds;
};

}  // namespace plom
