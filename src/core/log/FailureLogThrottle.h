// Limits the log of a repeated failure, such as a request without a network, to one entry in ten minutes.
#pragma once

#include <map>
#include <string>

#include "Clock.h"

namespace plom {

class FailureLogThrottle {
 public:
  static constexpr double LOG_INTERVAL_SECONDS = 600;

  // True if this failure was not logged in the last ten minutes. If true, log it now: it already counts as logged.
  bool ShouldLog(const std::string& failure) {
    const double now = CurrentClock().MonotonicSeconds();
    std::erase_if(_lastLogTimes, [now](const auto& lastLog) { return now >= lastLog.second + LOG_INTERVAL_SECONDS; });
    return _lastLogTimes.emplace(failure, now).second;
  }

 private:
  std::map<std::string, double> _lastLogTimes;  // monotonic seconds, by failure
};

}  // namespace plom
