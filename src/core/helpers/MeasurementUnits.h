// Formats lengths for the user, in metric or imperial units.
#pragma once

#include <string>

#include "ApplicationOptions.h"

namespace plom {

// Returns a text such as "26m" or "1.23m", or in feet and inches "51'" or "5'10"". Throws std::out_of_range for an
// unknown measurement system.
std::string MetersToMeasurementUnitsInText(double meters, MeasurementSystem system);

std::string CentimetresOrInchesText(float centimetres, MeasurementSystem system);  // "170CM", or in inches "67""

inline constexpr float CENTIMETRES_PER_INCH = 2.54f;
double MeterToFeetConverter(double meters);
double FeetToInchesUnitsConverter(double feet);             // inches of the incomplete foot: about 6 for 5.5 feet
std::string MeasurmentUnitsToStringConverter(double unit);  // without decimals
// Writes the number in the user's language. With truncate, first rounds it to this number of decimals.
std::string MeasurmentUnitsToStringConverter(double unit, bool truncate, int digits);
inline float MetersToCentimeters(float meters) { return meters * 100; }
inline float CentimetersToMeters(float centimeters) { return centimeters / 100; }

}  // namespace plom
