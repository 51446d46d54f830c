// Where the user stood and looked when the scene was calibrated.
#pragma once

#include "GeoCoordinate.h"
#include "Placement.h"

namespace plom {

struct GnssDataViewModel {
  GeoCoordinate Location;
  double Azimuth = 0;   // degrees
  double Accuracy = 0;  // metres; takes no part in equality

  bool operator==(const GnssDataViewModel& other) const;
};
std::string ToText(const GnssDataViewModel& data);  // "Lat: 45.1234568; Lng: -75.5; Alt: 10.46; Az: 0; Acc: 0.013"

struct CalibrationResult {
  GnssDataViewModel GnssData;
  Vector3 UserPosition{0};     // scene
  Vector3 UserRotation{0};     // Euler degrees
  bool IsPlaceKnown = true;    // by the user, the phone or a trusted scene; else he stands anywhere
  bool IsHeadingKnown = true;  // else he looks anywhere
};

}  // namespace plom
