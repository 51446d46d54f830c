// Converts between the positions of antenna and phone. The antenna may be on a pole or on the user's shoulder.
#pragma once

#include "ApplicationOptions.h"
#include "GeoCoordinate.h"
#include "Placement.h"
#include "Vector2d.h"

namespace plom {

class IAntennaOffsetDetector {
 public:
  virtual ~IAntennaOffsetDetector() = default;
  // offsetFromDevice leads from the phone to the antenna, in metres. For the user, x points right, y up and z forward.
  virtual void UpdateAntennaConfiguration(AntennaPlacement antennaPlacement, const Vector3& offsetFromDevice) = 0;
  // Returns where the phone is if the antenna is at this location. userBearing is the user's heading, in degrees
  // clockwise from north.
  virtual GeoCoordinate ApplyOffset(const GeoCoordinate& originalAntennaLocation, double userBearing) const = 0;
  // Returns where the antenna is if the phone is at this location. Both locations are in metres. userBearing is the
  // user's heading, in degrees clockwise from the y axis, which may not point north.
  virtual Vector2d ApplyOffsetToTheDevice(const Vector2d& originalDeviceLocation, double userBearing) const = 0;
};

}  // namespace plom
