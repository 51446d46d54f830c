// Loads heights from the backend and the elevation service, and terrain tiles from compressed files.
#pragma once

#include "BingApiClient.h"
#include "GeodataApiClient.h"
#include "ILandscapeApiFacade.h"

namespace plom {

// The height methods pass their arguments straight to a client. GetTileData adds the download and
// the decoding.
class LandscapeApiFacade : public ILandscapeApiFacade {
 public:
  LandscapeApiFacade(std::string bingApiKey, std::string backendServerUrl, SessionPtr executionContext);

  // By definition, the undulation is the ellipsoidal height minus the orthometric height: 140 m
  // and 100 m give 40 m.
  RoutineOf<float> GetGeoidUndulationAtPoint(const GeoCoordinate& coordinate) const override;
  RoutineOf<float> GetOrthometricHeightAtPoint(const std::string& companySlug, const GeoCoordinate& coordinate,
                                               std::optional<Guid> customElevationProvider) const override;
  RoutineOf<float> GetEllipsoidalHeightAtPoint(const std::string& companySlug, const GeoCoordinate& coordinate,
                                               std::optional<Guid> customElevationProvider) const override;
  // The corners are given as minimum latitude and longitude, then maximum latitude and longitude.
  RoutineOf<ElevationData> GetElevationDataForBBox(double minLatitude, double minLongitude, double maxLatitude,
                                                   double maxLongitude, int gridSize,
                                                   ElevationType elevationType) const override;
  // May yield a tile whose Heights is empty, if no cell has a height. Fails if the tile is not
  // square.
  RoutineOf<EllipsoidData> GetTileData(const std::string& companySlug, TileDataType tileDataType,
                                       std::optional<Guid> customElevationProvider,
                                       const std::string& tileId) const override;

 private:
  LogPtr _log;
  BingApiClient _bingApiClient;
  GeodataApiClient _geodataApiClient;
  // Shared with both clients, and used here for the tile download.
  SessionPtr _sessionProperties;
};

}  // namespace plom
