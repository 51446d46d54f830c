// Heights from the public elevation service.
#pragma once

#include "GeoCoordinate.h"
#include "Geodata.h"
#include "RestClient.h"

namespace plom {

class BingApiClient {
 public:
  BingApiClient(std::string bingApiKey, SessionPtr executionContext);

  // float, in metres.
  Routine GetOrthometricHeightAtPoint(const GeoCoordinate& coordinate) const;
  Routine GetEllipsoidalHeightAtPoint(const GeoCoordinate& coordinate) const;
  Routine GetGeoidUndulationAtPoint(const GeoCoordinate& coordinate) const;

  // ElevationData of gridSize + 1 rows and columns. The service knows no grids beyond 31.
  Routine GetElevationDataForBBox(double minLatitude, double minLongitude, double maxLatitude, double maxLongitude,
                                  int gridSize, ElevationType elevationType) const;

 private:
  RestClient _client;
};

}  // namespace plom
