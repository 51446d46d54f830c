// How high the geoid, and so mean sea level, lies above the ellipsoid.
#pragma once

#include "GeoCoordinate.h"
#include "Routine.h"

namespace plom {

class IGeoidUndulationDetector {
 public:
  virtual ~IGeoidUndulationDetector() = default;
  virtual Routine DetectUndulation(
      const GeoCoordinate& location) = 0;  // double: metres; 0 when it cannot be told in time
};

}  // namespace plom
