// The pause before something is tried again: twice as long after each failure, up to five minutes unless told
// otherwise. It is over as soon as a time without network ends, and short again then.
#pragma once

#include "Routine.h"

namespace plom {

class RetryPause {
 public:
  static constexpr double LONGEST_SECONDS = 300;

  explicit RetryPause(double firstSeconds, double longestSeconds = LONGEST_SECONDS)
      : _first(firstSeconds), _longest(longestSeconds), _next(firstSeconds) {}

  Routine Wait();                   // which this must outlive
  void Reset() { _next = _first; }  // after a success

 private:
  static Routine Wait(RetryPause* pause);

  const double _first, _longest;
  double _next;
};

}  // namespace plom
