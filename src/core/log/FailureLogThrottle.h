// Failures that come again and again, as all requests do offline: the same one is worth a line in ten minutes.
#pragma once

#include <map>
#include <string>

#include "Clock.h"

namespace plom {

class FailureLogThrottle {
 public:
  static constexpr double PAUSE_SECONDS = 600;

  // Whether to log it now.
  bool ShouldLog(const std::string& failure) {
    const double now = CurrentClock().MonotonicSeconds();
    std::erase_if(_loggedAt, [now](const auto& logged) { return now >= logged.second + PAUSE_SECONDS; });
    return _loggedAt.emplace(failure, now).second;
  }

 private:
  std::map<std::string, double> _loggedAt;
};

}  // namespace plom
