// The user's location in the scene and the newest fix, as a flat record for the organisation's telemetry and the log.
#pragma once

#include "ApplicationOptions.h"
#include "GeoCoordinate.h"
#include "GnssData.h"
#include "IGnssProvider.h"
#include "Json.h"
#include "Placement.h"

namespace plom {

struct LocationReport {
  Vector3 WorldPosition{0};          // of the phone, in metres from the world's origin
  double Heading = 0;                // degrees from north, by the rotation of the scene
  float CompassHeading = 0;          // degrees from north, by the compass
  GeoCoordinate UserLocation;        // in the scene; while the street view is open, the real location
  GeoCoordinate PhoneLocationByFix;  // the fix, moved from the antenna to the phone
  GnssData Fix;
  GnssDeviceInfo Device;
  plom::GnssMode GnssMode = plom::GnssMode::Internal;
  plom::AntennaPositionOffset AntennaPositionOffset;
};

// Returns all values as texts. Unknown values are empty.
JsonMap<std::string> GetUserLocationInformation(const LocationReport& report);

}  // namespace plom
