// Converts between the positions of antenna and phone. The antenna may be on a pole or on the user's shoulder.
#pragma once

#include "ApplicationOptions.h"
#include "GeoCoordinate.h"
#include "Placement.h"
#include "Vector2d.h"

namespace plom {

// Bearings are degrees clockwise from north.
class IAntennaOffsetDetector {
 public:
  virtual ~IAntennaOffsetDetector() = default;
  // The offset is in metres from the phone to the antenna, as the user holds it: x right, y up, z forward.
  virtual void UpdateAntennaConfiguration(AntennaPlacement antennaPlacement, const Vector3& offsetFromDevice) = 0;
  // Returns the phone's position for a position of the antenna.
  virtual GeoCoordinate ApplyOffset(const GeoCoordinate& originalAntennaLocation, double userBearing) const = 0;
  // Returns the antenna's scene position for a position of the phone. Both contain x, z and, as Altitude, y.
  virtual Vector2d ApplyOffsetToTheDevice(const Vector2d& originalDeviceLocation, double userBearing) const = 0;
};

}  // namespace plom
