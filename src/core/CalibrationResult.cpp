/*
 * Compares and prints the location and heading of a calibration, allowing for a heading that is
 * unknown.
 */
#include "CalibrationResult.h"

#include "Text.h"

namespace plom {

bool GnssDataViewModel::operator==(const GnssDataViewModel& other) const {
  // NaN differs even from itself, so without this check two records with unknown azimuths would
  // never be equal.
  const bool areBothAzimuthsUnknown = std::isnan(Azimuth) && std::isnan(other.Azimuth);
  return Location == other.Location && (areBothAzimuthsUnknown || Azimuth == other.Azimuth);
}

std::string ToText(const GnssDataViewModel& data) {
  return Format("Lat: {0:0.#######}; Lng: {1:0.#######}; Alt: {2:0.##}; Az: {3:0.##}; Acc: {4:0.###}",
                data.Location.Latitude, data.Location.Longitude, data.Location.Altitude, data.Azimuth, data.Accuracy);
}

}  // namespace plom
