// Takes off where the antenna sits, turned by the way the user faces.
#pragma once

#include "IAntennaOffsetDetector.h"

namespace plom {

class AntennaOffsetDetector : public IAntennaOffsetDetector {
 public:
  void UpdateAntennaConfiguration(AntennaPlacement antennaPlacement, const Vector3& offsetFromDevice) override;
  GeoCoordinate ApplyOffset(const GeoCoordinate& originalAntennaLocation, double userBearing) const override;
  Vector2d ApplyOffsetToTheDevice(const Vector2d& originalDeviceLocation, double userBearing) const override;

 private:
  Vector3 TurnedOffset(double userBearing) const;  // x east, y up, z north

  AntennaPlacement _antennaPlacement = AntennaPlacement::NearDevice;  // the offset says it all
  Vector3 _offsetFromDevice{0};
};

// For screens that have not been given the real one yet: antenna and phone are in one place.
class AntennaOffsetDetectorStub : public IAntennaOffsetDetector {
 public:
  void UpdateAntennaConfiguration(AntennaPlacement, const Vector3&) override {}
  GeoCoordinate ApplyOffset(const GeoCoordinate& location, double) const override { return location; }
  Vector2d ApplyOffsetToTheDevice(const Vector2d& location, double) const override { return location; }
};

}  // namespace plom
