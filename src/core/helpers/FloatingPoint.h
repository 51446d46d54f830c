// Compares numbers after rounding their difference to a given number of decimals.
#pragma once

namespace plom {

double RoundedDifference(float a, float b, int precision);  // a - b, rounded to this number of decimals

inline bool LessThan(float a, float b, int precision) { return RoundedDifference(a, b, precision) < 0; }
inline bool LessThanOrEqualTo(float a, float b, int precision) { return RoundedDifference(a, b, precision) <= 0; }
inline bool GreaterThan(float a, float b, int precision) { return RoundedDifference(a, b, precision) > 0; }
inline bool GreaterThanOrEqualTo(float a, float b, int precision) { return RoundedDifference(a, b, precision) >= 0; }
inline bool AlmostEquals(float a, float b, int precision) { return RoundedDifference(a, b, precision) == 0; }

// Rounds to this number of decimals. Halves are rounded to even: 2.5 becomes 2.
double RoundToEven(double value, int decimals);

}  // namespace plom
