// Where the user is and by which fix: one flat record, for the organisation's telemetry and for the log.
#pragma once

#include "ApplicationOptions.h"
#include "GeoCoordinate.h"
#include "GnssData.h"
#include "IGnssProvider.h"
#include "Json.h"
#include "Placement.h"

namespace plom {

struct LocationReport {
  Vector3 WorldPosition{0};    // of the phone in the scene
  double Heading = 0;          // degrees from north, by the scene
  float CompassHeading = 0;    // degrees from north, by the compass
  GeoCoordinate UserLocation;  // by the scene
  GeoCoordinate FixAtPhone;    // the fix, moved from the antenna to the phone
  GnssData Fix;
  GnssDeviceInfo Device;
  plom::GnssMode GnssMode = plom::GnssMode::Internal;
  plom::AntennaPositionOffset AntennaPositionOffset;
};

// What is not known is empty text.
JsonMap<std::string> GetUserLocationInformation(const LocationReport& report);

}  // namespace plom
