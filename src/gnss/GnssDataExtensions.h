// Functions that return the position, the time and the maximum error of a fix.
#pragma once

#include "GeoCoordinate.h"
#include "GnssData.h"
#include "INtpProvider.h"

namespace plom {

GeoCoordinate ToGeoCoordinate(const GnssData& data);  // throws std::out_of_range beyond ±90° or ±180°

// The fix's own timestamp, as network time. If it has none, the time when it reached the phone.
UtcTime EstimateFixTime(const GnssData& data, const INtpProvider& ntpProvider);
// The age of the fix in seconds. If ntpProvider is null, the seconds since it reached the phone.
double AgeOf(const GnssData& data, const INtpProvider* ntpProvider);
// The maximum error of the fix, in metres. If the user is farther away, the fix contradicts the user's position.
double ErrorBound(const GnssData& data);
// If the timestamp is more than a second in the future, replaces it by the time when the fix reached the phone.
void CorrectFixTime(GnssData& data, const INtpProvider& ntpProvider);
// Adds the date to a time of day, so that the result is as near as possible to currentDateTime.
UtcTime FormFixTime(UtcTime currentDateTime, Duration fixTime);

}  // namespace plom
