// Limits repeated failures, such as requests without a network, to one log entry in ten minutes.
#pragma once

#include <map>
#include <string>

#include "Clock.h"

namespace plom {

class FailureLogThrottle {
 public:
  static constexpr double PAUSE_SECONDS = 600;

  // True if this failure was not logged in the last ten minutes. Call it only to decide if the failure is logged now.
  bool ShouldLog(const std::string& failure) {
    const double now = CurrentClock().MonotonicSeconds();
    std::erase_if(_lastLogTimes, [now](const auto& logged) { return now >= logged.second + PAUSE_SECONDS; });
    return _lastLogTimes.emplace(failure, now).second;
  }

 private:
  std::map<std::string, double> _lastLogTimes;  // monotonic seconds, by failure
};

}  // namespace plom
