// Limits the log of a repeatedly measured height to its changes.
#pragma once

#include <cmath>
#include <limits>

namespace plom {

class HeightLogFilter {
 public:
  // True for the first height, and if the height differs by at least 1 cm from the last logged height. If true, log the
  // height now: it already counts as logged.
  bool ShouldLog(float metres) {
    constexpr float MIN_HEIGHT_DIFFERENCE = 0.01f;  // metres
    if (std::abs(metres - _lastLoggedHeight) < MIN_HEIGHT_DIFFERENCE) return false;
    _lastLoggedHeight = metres;
    return true;
  }

 private:
  float _lastLoggedHeight = std::numeric_limits<float>::quiet_NaN();
};

}  // namespace plom
