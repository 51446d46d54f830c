// Requests heights from the public elevation service.
#pragma once

#include "GeoCoordinate.h"
#include "Geodata.h"
#include "RestClient.h"

namespace plom {

class BingApiClient {
 public:
  BingApiClient(std::string bingApiKey, SessionPtr executionContext);

  // Returns the height above the geoid in metres.
  RoutineOf<float> GetOrthometricHeightAtPoint(const GeoCoordinate& coordinate) const;
  RoutineOf<float> GetEllipsoidalHeightAtPoint(const GeoCoordinate& coordinate) const;
  RoutineOf<float> GetGeoidUndulationAtPoint(const GeoCoordinate& coordinate) const;

  // The result has gridSize + 1 rows and columns. A gridSize above 31 throws std::out_of_range.
  RoutineOf<ElevationData> GetElevationDataForBBox(double minLatitude, double minLongitude, double maxLatitude,
                                                   double maxLongitude, int gridSize,
                                                   ElevationType elevationType) const;

 private:
  RestClient _client;
};

}  // namespace plom
