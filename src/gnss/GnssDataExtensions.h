// When and where a fix was taken.
#pragma once

#include "GeoCoordinate.h"
#include "GnssData.h"
#include "INtpProvider.h"

namespace plom {

GeoCoordinate ToGeoCoordinate(const GnssData& data);  // std::out_of_range beyond ±90° and ±180°

// In network time: the fix's own time, else when its record was made.
UtcTime EstimateFixTime(const GnssData& data, const INtpProvider& ntpProvider);
// Seconds since then. Without network time, by the phone's own clock.
double AgeOf(const GnssData& data, const INtpProvider* ntpProvider);
// Metres within which the user may stand from a fix by chance. Farther off he is surely elsewhere.
double ErrorBound(const GnssData& data);
// What is dated more than a second ahead was taken when it arrived.
void CorrectFixTime(GnssData& data, const INtpProvider& ntpProvider);
// A time of day on the day that brings it nearest to now.
UtcTime FormFixTime(UtcTime currentDateTime, Duration fixTime);

}  // namespace plom
