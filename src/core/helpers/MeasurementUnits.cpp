/*
 * Turns lengths into short texts for display. Metric lengths are rounded to two decimals, or to
 * whole metres when they are long. Imperial lengths are converted to feet and then split into feet
 * and inches, or shown as feet alone when they are long.
 */
#include "MeasurementUnits.h"

#include "Culture.h"
#include "FloatingPoint.h"

namespace plom {
namespace {
constexpr double METRES_PER_FOOT = 0.3048;
constexpr double FEET_PER_INCH = 0.08333;        // slightly less than 1/12, so 0.99997 feet are shown as 12 inches
constexpr double FOOT_ROUNDING_ERROR = 0.00002;  // feet; a length that is so close to a whole number of feet is rounded
constexpr double MAX_METRES_WITH_DECIMALS = 20;
constexpr double MAX_FEET_WITH_INCHES = 50;
}  // namespace

double MeterToFeetConverter(double meters) { return meters / METRES_PER_FOOT; }
double FeetToInchesUnitsConverter(double feet) { return (feet - std::trunc(feet)) / FEET_PER_INCH; }
std::string MeasurmentUnitsToStringConverter(double unit) { return Format("{0:F0}", unit); }

std::string MeasurmentUnitsToStringConverter(double unit, bool truncate, int digits) {
  return FormatNumberForUser(truncate ? RoundToEven(unit, digits) : unit, "G");
}

std::string CentimetresOrInchesText(float centimetres, MeasurementSystem system) {
  return system == MeasurementSystem::Metric ? Format("{0:F0}CM", centimetres)
                                             : Format("{0:F0}\"", centimetres / CENTIMETRES_PER_INCH);
}

std::string MetersToMeasurementUnitsInText(double meters, MeasurementSystem system) {
  if (system == MeasurementSystem::Metric) {
    if (std::abs(meters) > MAX_METRES_WITH_DECIMALS) return MeasurmentUnitsToStringConverter(meters) + "m";
    return MeasurmentUnitsToStringConverter(meters, true, 2) + "m";
  }
  if (system != MeasurementSystem::Imperial) throw std::out_of_range("There is no such measurement system.");
  double feet = MeterToFeetConverter(meters);
  // Must come before the truncation below: a quotient of 5.9999999 would otherwise be shown as
  // 5'12" instead of 6'0".
  if (std::abs(feet - std::round(feet)) < FOOT_ROUNDING_ERROR) feet = std::round(feet);
  // 16 m is about 52.49 feet, so the text is 52'.
  if (std::abs(feet) > MAX_FEET_WITH_INCHES) return MeasurmentUnitsToStringConverter(feet) + "'";
  const double wholeFeet = std::trunc(feet), inches = std::trunc(FeetToInchesUnitsConverter(feet));
  // For -0.5 feet, wholeFeet is 0 and inches is -6, so the sign comes from the inches and the text
  // is -0'6".
  const char* sign = wholeFeet < 0 || inches < 0 ? "-" : "";  // wholeFeet has no sign if it is 0
  return Format("{0}{1:F0}'{2:F0}\"", sign, std::abs(wholeFeet), std::abs(inches));
}

}  // namespace plom
