// The pictures of map tiles.
#pragma once

#include "GeodataApiClient.h"
#include "Texture.h"

namespace plom {

// The organisation tells where the picture lies; what is no success there throws.
RoutineOf<TexturePtr> DownloadTileImage(GeodataApiClient client, std::string companySlug, std::string tileId,
                                        TileDataType dataType, bool defaultQuality,
                                        std::optional<Guid> customMapProvider);

enum class TilesImageryType { Bing, ArcGis, BingRoadsAndLabels, ArcGisRoadsAndLabels, Street };
PLOM_DESCRIBE_ENUM(TilesImageryType, Bing, ArcGis, BingRoadsAndLabels, ArcGisRoadsAndLabels, Street)

class TileDataProvider {
 public:
  // A missing address or session is an std::invalid_argument.
  TileDataProvider(const std::string& apiDomain, SessionPtr executionContext);

  static TileDataType MapTilesImageryType(TilesImageryType tilesImageryType);
  RoutineOf<TexturePtr> DownloadTileImage(const std::string& companySlug, const std::string& tileId,
                                          TilesImageryType tilesImageryType, bool defaultQuality) const;

 private:
  GeodataApiClient _client;
};

}  // namespace plom
