/*
 * Gets a tile's picture in two requests, the first for its address and the second for its bytes,
 * and then decodes the bytes in a job. The routine yields at each wait and yields the texture
 * last.
 */
#include "TileDataProvider.h"

#include "Task.h"

namespace plom {

// The parameters are taken by value because the routine goes on after the call returns, when
// references to the caller's variables could dangle.
RoutineOf<TexturePtr> DownloadTileImage(GeodataApiClient client, std::string companySlug, std::string tileId,
                                        TileDataType dataType, bool defaultQuality,
                                        std::optional<Guid> customMapProvider) {
  const auto addressRequest =
      AsTask(client.GetTileData(companySlug, tileId, dataType, customMapProvider, defaultQuality));
  co_yield addressRequest.Run();
  HttpRequest request;
  request.Url = addressRequest.Result();
  request.MaxResponseBytes = MAX_PICTURE_BYTES;
  const auto download = SendHttp(std::move(request));
  co_yield Operation(download);
  const HttpResponse& response = download->Response();
  // Without this check, the body of an error response would be decoded as a picture.
  if (response.Status < 200 || response.Status > 299)
    throw std::runtime_error(std::to_string(response.Status) + " " +
                             (response.Error.empty() ? response.Body : response.Error));
  // The job captures its own copy of the download handle, so it does not refer to a local variable
  // of this routine.
  const auto decodeJob = RunJob([download] { return Texture::Decode(download->Response().Body); });
  co_yield Operation(decodeJob);
  co_yield TexturePtr(decodeJob->Result());
}

TileDataProvider::TileDataProvider(const std::string& apiDomain, SessionPtr executionContext)
    : _client(apiDomain, std::move(executionContext)) {}

TileDataType TileDataProvider::MapTilesImageryType(TilesImageryType tilesImageryType) {
  switch (tilesImageryType) {
    case TilesImageryType::ArcGis: return TileDataType::ArcGisImagery;
    case TilesImageryType::Bing: return TileDataType::BingImagery;
    case TilesImageryType::ArcGisRoadsAndLabels: return TileDataType::ArcGisRoadsAndLabelsImagery;
    case TilesImageryType::BingRoadsAndLabels: return TileDataType::BingRoadsAndLabelsImagery;
    case TilesImageryType::Street: return TileDataType::StreetImagery;
  }
  throw std::invalid_argument(Format("There is not map tile data type for '{0}' imagery type.", tilesImageryType));
}

RoutineOf<TexturePtr> TileDataProvider::DownloadTileImage(const std::string& companySlug, const std::string& tileId,
                                                          TilesImageryType tilesImageryType,
                                                          bool defaultQuality) const {
  // The qualifier is needed because the method hides the free function of the same name. The
  // arguments are copied into that routine, so the caller's strings need not outlive this call.
  return plom::DownloadTileImage(_client, companySlug, tileId, MapTilesImageryType(tilesImageryType), defaultQuality,
                                 std::nullopt);
}

}  // namespace plom
