#include "FloatingPoint.h"

namespace plom {

double RoundToEven(double value, int decimals) {
  const double scale = std::pow(10.0, decimals);
  return std::nearbyint(value * scale) / scale;  // in the default rounding mode, halves are rounded to even
}

double RoundedDifference(float a, float b, int precision) { return RoundToEven(static_cast<double>(a) - b, precision); }

}  // namespace plom
