// Lowers its object by the geoid undulation at a coordinate. This converts a height above the ellipsoid to a height
// above sea level.
#pragma once

#include <memory>

#include "IGeoidUndulationDetector.h"
#include "SceneObject.h"

namespace plom {

class SurfacePositionLoader : public Component {
 public:
  void Init(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector, const GeoCoordinate& coordinate);

 private:
  Routine LowerObjectByUndulation(std::shared_ptr<IGeoidUndulationDetector> detector, GeoCoordinate coordinate);
};

}  // namespace plom
