#include "PlomGeoidUndulationDetector.h"

#include "LogManager.h"
#include "ThrowIfEmpty.h"

namespace plom {

PlomGeoidUndulationDetector::PlomGeoidUndulationDetector(std::shared_ptr<ILandscapeApiFacade> landscapeApiFacade,
                                                         Component* host, int timeOutSeconds)
    : _heightDetector(
          [landscapeApiFacade](const GeoCoordinate& location) {
            return AsTask(landscapeApiFacade->GetGeoidUndulationAtPoint(location));
          },
          host, timeOutSeconds, LogManager::GetLogger("GnssManager"), "geoid") {
  ThrowIfEmpty(landscapeApiFacade, "landscapeApiFacade");
}

}  // namespace plom
