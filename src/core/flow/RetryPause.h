// The pause before something is tried again: ten seconds after the first failure, twice as long after each further one,
// up to five minutes. It is over as soon as a time without network ends, and short again then.
#pragma once

#include "Routine.h"

namespace plom {

class RetryPause {
 public:
  static constexpr double FIRST_SECONDS = 10, LONGEST_SECONDS = 300;
  // The first ones where a user sees nothing else meanwhile.
  static constexpr double SEARCH_SECONDS = 3, SIGN_IN_SECONDS = 5;

  explicit RetryPause(double firstSeconds = FIRST_SECONDS, double longestSeconds = LONGEST_SECONDS)
      : _first(firstSeconds), _longest(longestSeconds), _next(firstSeconds) {}

  Routine Wait();                   // which this must outlive
  void Reset() { _next = _first; }  // after a success

 private:
  static Routine Wait(RetryPause* pause);

  const double _first, _longest;
  double _next;
};

}  // namespace plom
