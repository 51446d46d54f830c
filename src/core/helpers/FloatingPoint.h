// Compares two numbers approximately: rounds their difference to a number of decimals, and compares it with 0.
#pragma once

namespace plom {

double RoundedDifference(float a, float b, int decimals);  // a - b, rounded to this number of decimals

inline bool LessThan(float a, float b, int decimals) { return RoundedDifference(a, b, decimals) < 0; }
inline bool LessThanOrEqualTo(float a, float b, int decimals) { return RoundedDifference(a, b, decimals) <= 0; }
inline bool GreaterThan(float a, float b, int decimals) { return RoundedDifference(a, b, decimals) > 0; }
inline bool GreaterThanOrEqualTo(float a, float b, int decimals) { return RoundedDifference(a, b, decimals) >= 0; }
inline bool AlmostEquals(float a, float b, int decimals) { return RoundedDifference(a, b, decimals) == 0; }

// Rounds to this number of decimals. Halves are rounded to even: 2.5 becomes 2.
double RoundToEven(double value, int decimals);

}  // namespace plom
