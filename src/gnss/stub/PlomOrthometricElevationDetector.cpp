#include "PlomOrthometricElevationDetector.h"

#include "ExecutionContext.h"
#include "LogManager.h"
#include "ThrowIfEmpty.h"

namespace plom {

PlomOrthometricElevationDetector::PlomOrthometricElevationDetector(
    std::shared_ptr<ILandscapeApiFacade> landscapeApiFacade, Component* host, int timeOutSeconds)
    : _heightDetector(
          [landscapeApiFacade](const GeoCoordinate& location) {
            const std::string companySlug = ExecutionContext::Instance().ActiveCompany()->Slug;
            return AsTask(landscapeApiFacade->GetOrthometricHeightAtPoint(companySlug, location, {}));
          },
          host, timeOutSeconds, LogManager::GetLogger<PlomOrthometricElevationDetector>(), "orthometric") {
  ThrowIfEmpty(landscapeApiFacade, "landscapeApiFacade");
}

}  // namespace plom
