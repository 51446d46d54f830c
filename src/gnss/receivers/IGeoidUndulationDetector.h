// Finds the height of the geoid, which is mean sea level, above the ellipsoid.
#pragma once

#include "GeoCoordinate.h"
#include "Routine.h"

namespace plom {

class IGeoidUndulationDetector {
 public:
  virtual ~IGeoidUndulationDetector() = default;
  // Yields a double last: the height in metres, or 0 if it is not known in time.
  virtual RoutineOf<double> DetectUndulation(const GeoCoordinate& location) = 0;
};

}  // namespace plom
