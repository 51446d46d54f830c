// Where a tile's data lies, and heights at a point.
#pragma once

#include "GeoCoordinate.h"
#include "Geodata.h"
#include "RestClient.h"

namespace plom {

class GeodataApiClient {
 public:
  GeodataApiClient(std::string apiDomain, SessionPtr executionContext);

  // std::string: the address of the data, to be requested exactly as it is. The tile's id is its ToText.
  Routine GetTileData(const std::string& companySlug, const std::string& tileId, TileDataType dataType,
                      std::optional<Guid> customMapProvider, bool defaultQuality) const;

  // float, in metres. A custom provider is the company's own source of heights.
  Routine GetOrthometricHeightAtPoint(const std::string& companySlug, double latitude, double longitude,
                                      std::optional<Guid> customProviderId) const;
  Routine GetEllipsoidalHeightAtPoint(const std::string& companySlug, const GeoCoordinate& coordinate,
                                      std::optional<Guid> customProviderId) const;
  Routine GetGeoidUndulationAtPoint(const GeoCoordinate& coordinate) const;

  Routine GetOSMBuldings(const std::string& companySlug, const std::string& tileId) const;  // std::string: an address
  Routine GetElevation(double latitude, double longitude) const;                            // float
  Routine GetCustomElevationTileData(const std::string& companySlug, const std::string& tileId,
                                     std::optional<Guid> customProviderId) const;  // float

 private:
  Routine GetHeight(const char* resource, RestParameters parameters) const;

  RestClient _client;
};

}  // namespace plom
