#include "FloatingPoint.h"

namespace plom {

double RoundToEven(double value, int decimals) {
  const double powerOfTen = std::pow(10.0, decimals);
  return std::nearbyint(value * powerOfTen) / powerOfTen;  // rounds halves to even by default
}

double RoundedDifference(float a, float b, int decimals) { return RoundToEven(static_cast<double>(a) - b, decimals); }

}  // namespace plom
