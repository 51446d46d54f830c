// Formats lengths for the user, in metric or imperial units.
#pragma once

#include <string>

#include "ApplicationOptions.h"

namespace plom {

// Returns texts such as "26m" and "1.23m", or "51'" and "5'10"" for feet and inches. Throws std::out_of_range for an
// unknown measurement system.
std::string MetersToMeasurementUnitsInText(double meters, MeasurementSystem system);

std::string CentimetresText(float centimetres, MeasurementSystem system);  // "170CM", or in inches "67""

inline constexpr float CENTIMETRES_PER_INCH = 2.54f;
double MeterToFeetConverter(double meters);
double FeetToInchesUnitsConverter(double feet);             // inches beyond the whole feet: 5.5 gives about 6
std::string MeasurmentUnitsToStringConverter(double unit);  // without decimals
std::string MeasurmentUnitsToStringConverter(double unit, bool truncate, int digits);
inline float MetersToCentimeters(float meters) { return meters * 100; }
inline float CentimetersToMeters(float centimeters) { return centimeters / 100; }

}  // namespace plom
