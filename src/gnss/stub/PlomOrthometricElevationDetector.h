// Requests the ground's height above mean sea level from the backend, for the active company.
#pragma once

#include "HeightDetector.h"
#include "ILandscapeApiFacade.h"

namespace plom {

class PlomOrthometricElevationDetector {
 public:
  PlomOrthometricElevationDetector(std::shared_ptr<ILandscapeApiFacade> landscapeApiFacade, Component* host,
                                   int timeOutSeconds = HeightDetector::DEFAULT_TIMEOUT_SECONDS);

  RoutineOf<double> DetectHeight(const GeoCoordinate& location) { return _heightDetector.Detect(location); }

 private:
  HeightDetector _heightDetector;
};

}  // namespace plom
