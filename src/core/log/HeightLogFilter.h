// A height that is measured again and again: worth a line only when it differs by a centimetre from the last one's.
#pragma once

#include <cmath>
#include <limits>

namespace plom {

class HeightLogFilter {
 public:
  // Whether to log it now.
  bool ShouldLog(float metres) {
    constexpr float LEAST_DIFFERENCE = 0.01f;
    if (std::abs(metres - _last) < LEAST_DIFFERENCE) return false;
    _last = metres;
    return true;
  }

 private:
  float _last = std::numeric_limits<float>::quiet_NaN();
};

}  // namespace plom
