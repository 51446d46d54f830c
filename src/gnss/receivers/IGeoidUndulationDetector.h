// Finds the height of the geoid, which is mean sea level, above the ellipsoid.
#pragma once

#include "GeoCoordinate.h"
#include "Routine.h"

namespace plom {

class IGeoidUndulationDetector {
 public:
  virtual ~IGeoidUndulationDetector() = default;
  // The routine's result is the height in metres, or 0 if the height is unknown.
  virtual RoutineOf<double> DetectUndulation(const GeoCoordinate& location) = 0;
};

}  // namespace plom
