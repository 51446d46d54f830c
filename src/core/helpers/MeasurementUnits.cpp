#include "MeasurementUnits.h"

#include "Culture.h"
#include "FloatingPoint.h"

namespace plom {
namespace {
constexpr double METRES_IN_A_FOOT = 0.3048;
constexpr double FEET_IN_AN_INCH = 0.08333;    // short of 1/12: a hair below a whole foot reads as 12 inches
constexpr double WHOLE_FOOT_WITHIN = 0.00002;  // what single precision leaves of one
constexpr double WHOLE_METRES_ABOVE = 20;
constexpr double WHOLE_FEET_ABOVE = 50;
}  // namespace

double MeterToFeetConverter(double meters) { return meters / METRES_IN_A_FOOT; }
double FeetToInchesUnitsConverter(double feet) { return (feet - std::trunc(feet)) / FEET_IN_AN_INCH; }
std::string MeasurmentUnitsToStringConverter(double unit) { return Format("{0:F0}", unit); }

std::string MeasurmentUnitsToStringConverter(double unit, bool truncate, int digits) {
  return NumberForUser(truncate ? RoundToEven(unit, digits) : unit, "G");
}

std::string CentimetresText(float centimetres, MeasurementSystem system) {
  return system == MeasurementSystem::Metric ? Format("{0:F0}CM", centimetres)
                                             : Format("{0:F0}\"", centimetres / CENTIMETRES_PER_INCH);
}

std::string MetersToMeasurementUnitsInText(double meters, MeasurementSystem system) {
  if (system == MeasurementSystem::Metric) {
    if (std::abs(meters) > WHOLE_METRES_ABOVE) return MeasurmentUnitsToStringConverter(meters) + "m";
    return MeasurmentUnitsToStringConverter(meters, true, 2) + "m";
  }
  if (system != MeasurementSystem::Imperial) throw std::out_of_range("There is no such measurement system.");
  double feet = MeterToFeetConverter(meters);
  if (std::abs(feet - std::round(feet)) < WHOLE_FOOT_WITHIN) feet = std::round(feet);
  if (std::abs(feet) > WHOLE_FEET_ABOVE) return MeasurmentUnitsToStringConverter(feet) + "'";
  const double whole = std::trunc(feet), inches = std::trunc(FeetToInchesUnitsConverter(feet));
  const char* sign = whole < 0 || inches < 0 ? "-" : "";  // the whole feet alone lose it below one foot
  return Format("{0}{1:F0}'{2:F0}\"", sign, std::abs(whole), std::abs(inches));
}

}  // namespace plom
