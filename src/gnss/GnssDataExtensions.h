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
// Returns how many seconds ago the fix was measured. If its timestamp or ntpProvider is missing, returns how many
// seconds ago the fix reached the phone.
double FixAgeSeconds(const GnssData& data, const INtpProvider* ntpProvider);
// Returns the maximum error of the fix in metres. If another estimate of the position is farther away, the fix or the
// estimate is wrong.
double MaxFixError(const GnssData& data);
// If the timestamp of the fix is more than a second later than the time when the fix reached the phone, replaces the
// timestamp by that time.
void CorrectFixTime(GnssData& data, const INtpProvider& ntpProvider);
// Adds the date to a time of day, so that the result is as near as possible to currentDateTime.
UtcTime FormFixTime(UtcTime currentDateTime, Duration fixTime);

}  // namespace plom
