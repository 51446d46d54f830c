// Estimates the accuracy of a fix from its dilution of precision (DOP), for receivers that do not report an accuracy.
#pragma once

#include <cmath>

#include "GnssData.h"

namespace plom {

// Converts a dilution of precision (DOP) to metres. If the DOP is missing or 0, the accuracy is unknown.
inline double AccuracyByDop(double dop) {
  constexpr double METRES_PER_DOP = 4.7;
  return std::isfinite(dop) && dop > 0 ? dop * METRES_PER_DOP : GnssData::PRECISION_LIMIT;
}

}  // namespace plom
