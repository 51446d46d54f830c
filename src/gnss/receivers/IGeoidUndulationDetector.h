// How high the geoid, and so mean sea level, lies above the ellipsoid.
#pragma once

#include "GeoCoordinate.h"
#include "Routine.h"

namespace plom {

class IGeoidUndulationDetector {
 public:
  virtual ~IGeoidUndulationDetector() = default;
  // Yields a double last: metres, or 0 when it cannot be told in time.
  virtual RoutineOf<double> DetectUndulation(const GeoCoordinate& location) = 0;
};

}  // namespace plom
