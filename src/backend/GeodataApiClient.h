// Requests the URLs of tile data, and heights at a point.
#pragma once

#include "GeoCoordinate.h"
#include "Geodata.h"
#include "RestClient.h"

namespace plom {

class GeodataApiClient {
 public:
  GeodataApiClient(std::string apiDomain, SessionPtr executionContext);

  // Returns the URL from which the tile can be downloaded. Use this URL unchanged, without encoding it again. For the
  // tileId, pass ToText() of a TileId.
  RoutineOf<std::string> GetTileData(const std::string& companySlug, const std::string& tileId, TileDataType dataType,
                                     std::optional<Guid> customMapProvider, bool defaultQuality) const;

  // Heights are in metres. A custom provider is the company's own source of heights.
  RoutineOf<float> GetOrthometricHeightAtPoint(const std::string& companySlug, double latitude, double longitude,
                                               std::optional<Guid> customProviderId) const;
  RoutineOf<float> GetEllipsoidalHeightAtPoint(const std::string& companySlug, const GeoCoordinate& coordinate,
                                               std::optional<Guid> customProviderId) const;
  RoutineOf<float> GetGeoidUndulationAtPoint(const GeoCoordinate& coordinate) const;

  RoutineOf<std::string> GetOSMBuldings(const std::string& companySlug, const std::string& tileId) const;  // a URL
  RoutineOf<float> GetElevation(double latitude, double longitude) const;
  RoutineOf<float> GetCustomElevationTileData(const std::string& companySlug, const std::string& tileId,
                                              std::optional<Guid> customProviderId) const;

 private:
  RoutineOf<float> GetHeight(const char* urlTemplate, RestParameters parameters) const;

  RestClient _client;
};

}  // namespace plom
