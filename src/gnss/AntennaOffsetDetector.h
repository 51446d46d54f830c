// Adds the antenna's offset to the phone's position, or subtracts it from the antenna's position. Rotates the offset by
// the user's heading.
#pragma once

#include "IAntennaOffsetDetector.h"

namespace plom {

class AntennaOffsetDetector : public IAntennaOffsetDetector {
 public:
  void UpdateAntennaConfiguration(AntennaPlacement antennaPlacement, const Vector3& offsetFromDevice) override;
  GeoCoordinate ApplyOffset(const GeoCoordinate& originalAntennaLocation, double userBearing) const override;
  Vector2d ApplyOffsetToTheDevice(const Vector2d& originalDeviceLocation, double userBearing) const override;

 private:
  Vector3 RotatedOffset(double userBearing) const;  // z points to bearing 0, x to bearing 90, y up

  AntennaPlacement _antennaPlacement = AntennaPlacement::NearDevice;  // stored but not used: the offset is enough
  Vector3 _offsetFromDevice{0};
};

// Returns all positions unchanged, as if antenna and phone were in the same place.
class AntennaOffsetDetectorStub : public IAntennaOffsetDetector {
 public:
  void UpdateAntennaConfiguration(AntennaPlacement, const Vector3&) override {}
  GeoCoordinate ApplyOffset(const GeoCoordinate& location, double) const override { return location; }
  Vector2d ApplyOffsetToTheDevice(const Vector2d& location, double) const override { return location; }
};

}  // namespace plom
