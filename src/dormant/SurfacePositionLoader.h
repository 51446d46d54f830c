// Lowers its object from the ellipsoid to the geoid, as soon as the undulation at its place is known.
#pragma once

#include <memory>

#include "IGeoidUndulationDetector.h"
#include "SceneObject.h"

namespace plom {

class SurfacePositionLoader : public Component {
 public:
  void Init(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector, const GeoCoordinate& coordinate);

 private:
  Routine Lower(std::shared_ptr<IGeoidUndulationDetector> detector, GeoCoordinate coordinate);
};

}  // namespace plom
