// Lengths as the user reads them.
#pragma once

#include <string>

#include "ApplicationOptions.h"

namespace plom {

// "26m" or "1.23m"; "51'" or "5'10"" in feet and inches. std::out_of_range for any other system.
std::string MetersToMeasurementUnitsInText(double meters, MeasurementSystem system);

std::string CentimetresText(float centimetres, MeasurementSystem system);  // "170CM", or whole inches: "67""

inline constexpr float CENTIMETRES_PER_INCH = 2.54f;
double MeterToFeetConverter(double meters);
double FeetToInchesUnitsConverter(double feet);             // of the part behind the whole feet
std::string MeasurmentUnitsToStringConverter(double unit);  // a whole number
std::string MeasurmentUnitsToStringConverter(double unit, bool truncate, int digits);
inline float MetersToCentimeters(float meters) { return meters * 100; }
inline float CentimetersToMeters(float centimeters) { return centimeters / 100; }

}  // namespace plom
