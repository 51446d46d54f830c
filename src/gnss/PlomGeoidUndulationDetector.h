// Requests the geoid's height above the ellipsoid from the backend.
#pragma once

#include "HeightDetector.h"
#include "IGeoidUndulationDetector.h"
#include "ILandscapeApiFacade.h"

namespace plom {

class PlomGeoidUndulationDetector : public IGeoidUndulationDetector {
 public:
  PlomGeoidUndulationDetector(std::shared_ptr<ILandscapeApiFacade> landscapeApiFacade, Component* host,
                              int timeOutSeconds = HeightDetector::DEFAULT_TIMEOUT_SECONDS);

  RoutineOf<double> DetectUndulation(const GeoCoordinate& location) override {
    return _heightDetector.Detect(location);
  }

 private:
  HeightDetector _heightDetector;
};

}  // namespace plom
