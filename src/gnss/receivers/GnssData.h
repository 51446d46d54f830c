// One fix: where the antenna was, as a source of positions reports it.
#pragma once

#include <limits>
#include <optional>

#include "DateTime.h"
#include "GnssMetaInfo.h"

namespace plom {

struct GnssData {
  // Metres that stand for no accuracy at all.
  static constexpr std::int32_t PRECISION_LIMIT = std::numeric_limits<std::int32_t>::max();

  GnssData() : GnssData(InvalidData(0, 0)) {}
  // Numbers that are not finite are an std::invalid_argument; degrees out of range are not.
  GnssData(double latitude, double longitude, std::optional<double> altitude, GnssMetaInfo metaInfo);

  static GnssData InvalidData(double latitude, double longitude);

  // A fix at 0, 0 never is.
  bool IsValid() const;

  double Latitude;
  double Longitude;
  std::optional<double> Altitude;  // metres above the ellipsoid
  GnssMetaInfo MetaInfo;
  UtcTime CreationTimeUtc;  // when it reached the phone, by the phone's clock
  // Monotonic seconds, as IGnssManager tells them: a source may repeat an old fix as a new one. Until then as above.
  double MeasuredAt;
};

}  // namespace plom
