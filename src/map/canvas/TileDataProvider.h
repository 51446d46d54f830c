// Downloads the pictures of map tiles.
#pragma once

#include "GeodataApiClient.h"
#include "Texture.h"

namespace plom {

// Requests the picture's address from the organisation's server and downloads the picture. Throws if either request
// fails.
RoutineOf<TexturePtr> DownloadTileImage(GeodataApiClient client, std::string companySlug, std::string tileId,
                                        TileDataType dataType, bool defaultQuality,
                                        std::optional<Guid> customMapProvider);

enum class TilesImageryType { Bing, ArcGis, BingRoadsAndLabels, ArcGisRoadsAndLabels, Street };
PLOM_DESCRIBE_ENUM(TilesImageryType, Bing, ArcGis, BingRoadsAndLabels, ArcGisRoadsAndLabels, Street)

class TileDataProvider {
 public:
  // Throws std::invalid_argument if the address or session is missing.
  TileDataProvider(const std::string& apiDomain, SessionPtr executionContext);

  static TileDataType MapTilesImageryType(TilesImageryType tilesImageryType);
  RoutineOf<TexturePtr> DownloadTileImage(const std::string& companySlug, const std::string& tileId,
                                          TilesImageryType tilesImageryType, bool defaultQuality) const;

 private:
  GeodataApiClient _client;
};

}  // namespace plom
