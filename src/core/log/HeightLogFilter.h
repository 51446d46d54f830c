// Limits the log entries of a height that is measured repeatedly.
#pragma once

#include <cmath>
#include <limits>

namespace plom {

class HeightLogFilter {
 public:
  // True if the height differs by at least 1 cm from the last one for which this returned true.
  bool ShouldLog(float metres) {
    constexpr float MIN_DIFFERENCE = 0.01f;  // metres
    if (std::abs(metres - _lastLoggedHeight) < MIN_DIFFERENCE) return false;
    _lastLoggedHeight = metres;
    return true;
  }

 private:
  float _lastLoggedHeight = std::numeric_limits<float>::quiet_NaN();
};

}  // namespace plom
