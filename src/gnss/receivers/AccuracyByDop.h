// How exact a fix is by the satellites' places alone, for receivers that do not say it themselves.
#pragma once

#include <cmath>

#include "GnssData.h"

namespace plom {

// Metres for a dilution of precision. One that is missing or 0 tells nothing, and must not read as perfect.
inline double AccuracyByDop(double dop) {
  constexpr double METRES_PER_DOP = 4.7;
  return std::isfinite(dop) && dop > 0 ? dop * METRES_PER_DOP : GnssData::PRECISION_LIMIT;
}

}  // namespace plom
