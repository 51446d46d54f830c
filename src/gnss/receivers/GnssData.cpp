#include "GnssData.h"

#include <cmath>
#include <stdexcept>

#include "Clock.h"

namespace plom {
namespace {

// Many a program writes the largest number for what it does not know. The scene is in single precision, whose largest
// one counts as well.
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
  GnssMetaInfo nothing;
  nothing.HorizontalAccuracy = PRECISION_LIMIT;
  nothing.IsTrusted = false;
  return {latitude, longitude, {}, std::move(nothing)};
}

bool GnssData::IsValid() const {
  constexpr double NOWHERE = 1e-8;  // degrees
  if (std::abs(Latitude) < NOWHERE && std::abs(Longitude) < NOWHERE) return false;
  return MetaInfo.IsValid;
}

}  // namespace plom
