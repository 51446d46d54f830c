/*
 * Answers height queries by forwarding them to two clients, and loads terrain tiles itself. Point
 * heights come from the geodata client, and elevation grids for a bounding box from the Bing
 * client. A tile takes three steps in LoadTerrainTile: ask the geodata client for the file's URL,
 * download that file, and decode it into heights. A failure in one step ends the routine, so a
 * tile is yielded only after it was decoded and found to be square.
 */
#include "LandscapeApiFacade.h"

#include "HttpCoroutineFactory.h"
#include "LercDecode.h"
#include "LogManager.h"

namespace plom {
namespace {

EllipsoidData DecodeTerrainTile(const std::string& blob, ILog& log) {
  // Logs the size along with the error, which helps to tell an empty or cut-off download from a
  // damaged one. The exception is then passed on unchanged, so the caller still sees its original
  // type.
  try {
    return LercToEllipsoidData(blob);
  } catch (const std::exception& error) {
    log.LogErrorFormat("Convert lerc to EllipsoidData failed, {0},data for converting was {1} bytes", error.what(),
                       blob.size());
    throw;
  }
}

// The session and the log are taken by value, so this coroutine does not depend on the facade
// while its requests run.
RoutineOf<EllipsoidData> LoadTerrainTile(RoutineOf<std::string> urlRequest, SessionPtr sessionProperties, LogPtr log) {
  const auto urlTask = AsTask(std::move(urlRequest));
  co_yield urlTask.Run();
  HttpRequest request;
  request.Url = urlTask.Result();  // exactly as the service returned it
  // Limits the download, as the size of the file is not known in advance.
  request.MaxResponseBytes = MAX_PICTURE_BYTES;
  const auto downloadTask = AsTask(HttpCoroutineFactory::CreateRestCoroutine(request, std::move(sessionProperties)));
  co_yield downloadTask.Run();

  EllipsoidData tile = DecodeTerrainTile(downloadTask.Result()->Body, *log);
  // A tile without any heights passes this check too, because the decoder sets Columns and Rows
  // even when it leaves Heights empty. Users of the tile must expect that case.
  if (tile.Columns != tile.Rows) {
    log->LogErrorFormat(
        "We expect that elevation data will be square, actual rows number is {0}, columns number is {1}", tile.Rows,
        tile.Columns);
    throw std::runtime_error("The terrain tile is not square.");
  }
  co_yield std::move(tile);
}

}  // namespace

LandscapeApiFacade::LandscapeApiFacade(std::string bingApiKey, std::string backendServerUrl,
                                       SessionPtr executionContext)
    : _log(LogManager::GetLogger<LandscapeApiFacade>()),
      _bingApiClient(std::move(bingApiKey), executionContext),
      _geodataApiClient(std::move(backendServerUrl), executionContext),
      _sessionProperties(executionContext) {}

RoutineOf<float> LandscapeApiFacade::GetGeoidUndulationAtPoint(const GeoCoordinate& coordinate) const {
  return _geodataApiClient.GetGeoidUndulationAtPoint(coordinate);
}

RoutineOf<float> LandscapeApiFacade::GetOrthometricHeightAtPoint(const std::string& companySlug,
                                                                 const GeoCoordinate& coordinate,
                                                                 std::optional<Guid> customElevationProvider) const {
  // Latitude comes first. Swapping the two numbers would still compile.
  return _geodataApiClient.GetOrthometricHeightAtPoint(companySlug, coordinate.Latitude, coordinate.Longitude,
                                                       customElevationProvider);
}

RoutineOf<float> LandscapeApiFacade::GetEllipsoidalHeightAtPoint(const std::string& companySlug,
                                                                 const GeoCoordinate& coordinate,
                                                                 std::optional<Guid> customElevationProvider) const {
  return _geodataApiClient.GetEllipsoidalHeightAtPoint(companySlug, coordinate, customElevationProvider);
}

RoutineOf<ElevationData> LandscapeApiFacade::GetElevationDataForBBox(double minLatitude, double minLongitude,
                                                                     double maxLatitude, double maxLongitude,
                                                                     int gridSize, ElevationType elevationType) const {
  return _bingApiClient.GetElevationDataForBBox(minLatitude, minLongitude, maxLatitude, maxLongitude, gridSize,
                                                elevationType);
}

RoutineOf<EllipsoidData> LandscapeApiFacade::GetTileData(const std::string& companySlug, TileDataType tileDataType,
                                                         std::optional<Guid> customElevationProvider,
                                                         const std::string& tileId) const {
  constexpr bool USE_DEFAULT_QUALITY = true;
  // This client takes the tile id before the data type, unlike the method here.
  return LoadTerrainTile(
      _geodataApiClient.GetTileData(companySlug, tileId, tileDataType, customElevationProvider, USE_DEFAULT_QUALITY),
      _sessionProperties, _log);
}

}  // namespace plom
