// Leads from the antenna, which may sit on a pole or a shoulder, to the phone and back.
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
  // Metres from the phone as its user holds it: x right, y up, z forward.
  virtual void UpdateAntennaConfiguration(AntennaPlacement antennaPlacement, const Vector3& offsetFromDevice) = 0;
  // The phone's place from the antenna's.
  virtual GeoCoordinate ApplyOffset(const GeoCoordinate& originalAntennaLocation, double userBearing) const = 0;
  // The antenna's scene position from the phone's: x, z and, as Altitude, y.
  virtual Vector2d ApplyOffsetToTheDevice(const Vector2d& originalDeviceLocation, double userBearing) const = 0;
};

}  // namespace plom
