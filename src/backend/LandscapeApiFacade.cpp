#include "LandscapeApiFacade.h"

#include "HttpCoroutineFactory.h"
#include "LercDecode.h"
#include "LogManager.h"

namespace plom {
namespace {

ILog& Log() {
  static const LogPtr log = LogManager::GetLogger<LandscapeApiFacade>();
  return *log;
}

EllipsoidData Decode(const std::string& blob) {
  try {
    return LercToEllipsoidData(blob);
  } catch (const std::exception& error) {
    Log().LogErrorFormat("Convert lerc to EllipsoidData failed, {0},data for converting was {1} bytes", error.what(),
                         blob.size());
    throw;
  }
}

Routine LoadTile(Routine findingAddress, SessionPtr session) {
  const auto finding = AsTask<std::string>(std::move(findingAddress));
  co_yield finding.Run();
  HttpRequest request;
  request.Url = finding.Result();  // as received
  const auto loading = AsTask<HttpResponsePtr>(HttpCoroutineFactory::CreateRestCoroutine(request, std::move(session)));
  co_yield loading.Run();

  EllipsoidData data = Decode(loading.Result()->Body);
  if (data.Columns != data.Rows) {
    Log().LogErrorFormat(
        "We expect that elevation data will be square, actual rows number is {0}, columns number is {1}", data.Rows,
        data.Columns);
    throw std::runtime_error("The terrain tile is not square.");
  }
  co_yield std::move(data);
}

}  // namespace

LandscapeApiFacade::LandscapeApiFacade(std::string bingApiKey, std::string backendServerUrl,
                                       SessionPtr executionContext)
    : _bingApiClient(std::move(bingApiKey), executionContext),
      _geodataApiClient(std::move(backendServerUrl), executionContext),
      _session(executionContext) {}

Routine LandscapeApiFacade::GetGeoidUndulationAtPoint(const GeoCoordinate& coordinate) const {
  return _geodataApiClient.GetGeoidUndulationAtPoint(coordinate);
}

Routine LandscapeApiFacade::GetOrthometricHeightAtPoint(const std::string& companySlug, const GeoCoordinate& coordinate,
                                                        std::optional<Guid> customElevationProvider) const {
  return _geodataApiClient.GetOrthometricHeightAtPoint(companySlug, coordinate.Latitude, coordinate.Longitude,
                                                       customElevationProvider);
}

Routine LandscapeApiFacade::GetEllipsoidalHeightAtPoint(const std::string& companySlug, const GeoCoordinate& coordinate,
                                                        std::optional<Guid> customElevationProvider) const {
  return _geodataApiClient.GetEllipsoidalHeightAtPoint(companySlug, coordinate, customElevationProvider);
}

Routine LandscapeApiFacade::GetElevationDataForBBox(double minLatitude, double minLongitude, double maxLatitude,
                                                    double maxLongitude, int gridSize,
                                                    ElevationType elevationType) const {
  return _bingApiClient.GetElevationDataForBBox(minLatitude, minLongitude, maxLatitude, maxLongitude, gridSize,
                                                elevationType);
}

Routine LandscapeApiFacade::GetTileData(const std::string& companySlug, TileDataType tileDataType,
                                        std::optional<Guid> customElevationProvider, const std::string& tileId) const {
  constexpr bool DEFAULT_QUALITY = true;
  return LoadTile(
      _geodataApiClient.GetTileData(companySlug, tileId, tileDataType, customElevationProvider, DEFAULT_QUALITY),
      _session);
}

}  // namespace plom
