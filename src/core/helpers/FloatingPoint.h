// Comparisons of numbers that count a difference only from a given decimal on.
#pragma once

namespace plom {

double RoundedDifference(float a, float b, int precision);  // a - b with that many decimals, halves to even

inline bool LessThan(float a, float b, int precision) { return RoundedDifference(a, b, precision) < 0; }
inline bool LessThanOrEqualTo(float a, float b, int precision) { return RoundedDifference(a, b, precision) <= 0; }
inline bool GreaterThan(float a, float b, int precision) { return RoundedDifference(a, b, precision) > 0; }
inline bool GreaterThanOrEqualTo(float a, float b, int precision) { return RoundedDifference(a, b, precision) >= 0; }
inline bool AlmostEquals(float a, float b, int precision) { return RoundedDifference(a, b, precision) == 0; }

// The number with that many decimals, halves to even.
double RoundToEven(double value, int decimals);

}  // namespace plom
