// The user's position and heading when the scene was calibrated.
#pragma once

#include "GeoCoordinate.h"
#include "Placement.h"

namespace plom {

struct GnssDataViewModel {
  GeoCoordinate Location;
  double Azimuth = 0;   // degrees
  double Accuracy = 0;  // metres; operator== ignores it

  bool operator==(const GnssDataViewModel& other) const;
};
std::string ToText(const GnssDataViewModel& data);  // "Lat: 45.1234568; Lng: -75.5; Alt: 10.46; Az: 0; Acc: 0.013"

struct CalibrationResult {
  GnssDataViewModel GnssData;
  Vector3 UserPosition{0};         // world position of the camera
  Vector3 UserRotation{0};         // world rotation of the camera, as Euler angles in degrees
  bool IsPositionReliable = true;  // if false, the user may be far from GnssData.Location
  bool IsHeadingReliable = true;   // if false, GnssData.Azimuth may be wrong
};

}  // namespace plom
