// When and where a fix was taken, and where the antenna is now.
#pragma once

#include "GnssData.h"
#include "IAntennaOffsetDetector.h"
#include "INtpProvider.h"
#include "ITimeMachine.h"
#include "SceneObject.h"

namespace plom {

GeoCoordinate ToGeoCoordinate(const GnssData& data);  // std::out_of_range beyond ±90° and ±180°

// The fix's place moved by the way since; a fix without a time of its own stays where it is.
GeoCoordinate CalculateCoordinateNow(const GnssData& data, const ITimeMachine& timeMachine,
                                     const Vector3& cameraPosition);
GeoCoordinate CalculateCoordinateNow(const GnssData& data, const ITimeMachine& timeMachine, UtcTime currentDateTime,
                                     const Vector3& cameraPosition);

// Where the phone is now: the antenna's offset is taken off, turned as its user held it when the fix was taken. The
// bearing is his now.
GeoCoordinate CalculatePhoneNow(const GnssData& data, const ITimeMachine& timeMachine,
                                const IAntennaOffsetDetector& antenna, const SceneObject& camera, double userBearing);

// In network time: the fix's own time, else when its record was made.
UtcTime EstimateFixTime(const GnssData& data, const INtpProvider& ntpProvider);
// A time of day on the day that brings it nearest to now.
UtcTime FormFixTime(UtcTime currentDateTime, Duration fixTime);

}  // namespace plom
