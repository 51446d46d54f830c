// Moves its object down from the ellipsoid to the geoid, when the geoid undulation at its position has been determined.
#pragma once

#include <memory>

#include "IGeoidUndulationDetector.h"
#include "SceneObject.h"

namespace plom {

class SurfacePositionLoader : public Component {
 public:
  void Init(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector, const GeoCoordinate& coordinate);

 private:
  Routine MoveToGeoid(std::shared_ptr<IGeoidUndulationDetector> detector, GeoCoordinate coordinate);
};

}  // namespace plom
