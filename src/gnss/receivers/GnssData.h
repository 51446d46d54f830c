// A fix: the position of the antenna, as a source reports it.
#pragma once

#include <limits>
#include <optional>

#include "DateTime.h"
#include "GnssMetaInfo.h"

namespace plom {

struct GnssData {
  // The accuracy of a fix whose accuracy is unknown, in metres.
  static constexpr std::int32_t PRECISION_LIMIT = std::numeric_limits<std::int32_t>::max();

  GnssData() : GnssData(InvalidData(0, 0)) {}
  // Throws std::invalid_argument if a number is not finite. The degrees may be out of range.
  GnssData(double latitude, double longitude, std::optional<double> altitude, GnssMetaInfo metaInfo);

  static GnssData InvalidData(double latitude, double longitude);

  // False if the source reports the fix as invalid, or if it is at 0, 0.
  bool IsValid() const;

  double Latitude;
  double Longitude;
  std::optional<double> Altitude;  // metres above the ellipsoid
  GnssMetaInfo MetaInfo;
  UtcTime CreationTimeUtc;  // when it reached the phone, by the phone's clock
  // When the fix was measured, in monotonic seconds. IGnssManager sets it, because a source may repeat an old fix.
  // Before that, it is the time of creation.
  double MeasuredAt;
};

}  // namespace plom
