/*
 * Converts between antenna and phone positions with one stored offset, which RotatedOffset turns
 * to the user's heading for both directions. Until a configuration arrives the offset is zero and
 * positions stay as they are.
 */
#include "AntennaOffsetDetector.h"

#include "GpsUtils.h"

namespace plom {

void AntennaOffsetDetector::UpdateAntennaConfiguration(AntennaPlacement antennaPlacement,
                                                       const Vector3& offsetFromDevice) {
  _antennaPlacement = antennaPlacement;
  _offsetFromDevice = offsetFromDevice;
}

Vector3 AntennaOffsetDetector::RotatedOffset(double userBearing) const {
  // An offset of 1 m forwards, {0, 0, 1}, becomes {1, 0, 0} at bearing 90, so it points east.
  return FromEuler({0, static_cast<float>(userBearing), 0}) * _offsetFromDevice;
}

GeoCoordinate AntennaOffsetDetector::ApplyOffset(const GeoCoordinate& originalAntennaLocation,
                                                 double userBearing) const {
  const Vector3 offset = RotatedOffset(userBearing);
  // The order is north, east, up. The latitude is needed because a degree of longitude gets
  // shorter towards the poles.
  return originalAntennaLocation -
         GpsUtils::ConvertMetersToGeodetic(offset.z, offset.x, offset.y, originalAntennaLocation.Latitude);
}

Vector2d AntennaOffsetDetector::ApplyOffsetToTheDevice(const Vector2d& originalDeviceLocation,
                                                       double userBearing) const {
  const Vector3 offset = RotatedOffset(userBearing);
  return {originalDeviceLocation.x + offset.x, originalDeviceLocation.y + offset.z,
          originalDeviceLocation.Altitude + offset.y};
}

}  // namespace plom
