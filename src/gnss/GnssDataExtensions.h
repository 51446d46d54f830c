// Functions that return the position, the time and the maximum error of a fix.
#pragma once

#include "GeoCoordinate.h"
#include "GnssData.h"
#include "INtpProvider.h"

namespace plom {

GeoCoordinate ToGeoCoordinate(const GnssData& data);  // throws std::out_of_range beyond ±90° or ±180°

// Returns the timestamp of the fix with its date, as network time. Without a timestamp, returns the time when the fix
// reached the phone.
UtcTime EstimateFixTime(const GnssData& data, const INtpProvider& ntpProvider);
// Returns the seconds since the fix was measured. If ntpProvider is null, the seconds since the fix reached the phone.
double AgeSeconds(const GnssData& data, const INtpProvider* ntpProvider);
// Returns the maximum error of the fix in metres. A user who is farther away contradicts the fix.
double MaxFixError(const GnssData& data);
// If the timestamp of the fix is more than a second in the future, replaces it by the time when the fix reached the
// phone.
void CorrectFixTime(GnssData& data, const INtpProvider& ntpProvider);
// Adds the date to a time of day, so that the result is as near as possible to currentDateTime.
UtcTime FormFixTime(UtcTime currentDateTime, Duration fixTime);

}  // namespace plom
