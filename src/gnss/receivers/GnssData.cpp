#include "GnssData.h"

#include <cmath>
#include <stdexcept>

#include "Clock.h"

namespace plom {
namespace {

// Throws if the value is NaN, infinite, or as large as the largest float. Many programs write the largest number for an
// unknown value, and the scene uses floats.
void ExpectFinite(double value, const char* name) {
  if (!(std::abs(value) < std::numeric_limits<float>::max()))
    throw std::invalid_argument(std::string(name) + " should be finite (zero, normal or subnormal double)");
}

}  // namespace

GnssData::GnssData(double latitude, double longitude, std::optional<double> altitude, GnssMetaInfo metaInfo)
    : Latitude(latitude),
      Longitude(longitude),
      Altitude(altitude),
      MetaInfo(std::move(metaInfo)),
      CreationTimeUtc(CurrentClock().UtcNow()),
      MeasuredAt(CurrentClock().MonotonicSeconds()) {
  ExpectFinite(latitude, "latitude");
  ExpectFinite(longitude, "longitude");
  if (altitude) ExpectFinite(*altitude, "altitude");
}

GnssData GnssData::InvalidData(double latitude, double longitude) {
  GnssMetaInfo meta;
  meta.HorizontalAccuracy = PRECISION_LIMIT;
  meta.IsTrusted = false;
  return {latitude, longitude, {}, std::move(meta)};
}

bool GnssData::IsValid() const {
  constexpr double TOLERANCE = 1e-8;  // degrees
  if (std::abs(Latitude) < TOLERANCE && std::abs(Longitude) < TOLERANCE) return false;
  return MetaInfo.IsValid;
}

}  // namespace plom
