/*
 * Asks the geodata service for two kinds of answer: the URL of a tile's data, and a height. The
 * public methods only choose a URL template and fill in its parameters. The waiting happens in two
 * coroutines: LoadTileUrl takes the URL out of the JSON answer, and LoadValidHeight rejects
 * numbers that are not usable heights. Height requests go through GetHeight, so they share one
 * timeout and one validity check.
 */
#include "GeodataApiClient.h"

#include "HttpCoroutineFactory.h"
#include "LogManager.h"
#include "ObjectTypeData.h"
#include "ShownHeights.h"

namespace plom {
namespace {

// Used by GetHeight. GetOSMBuldings sets no timeout of its own and keeps the default of
// RestRequest.
constexpr double TIMEOUT_REQUEST = 30;                // seconds
constexpr double GET_TILE_DATA_TIMEOUT_REQUEST = 40;  // seconds

constexpr const char* API_TILE_DATA_URL =
    "/api/geodata/{companySlug}/tiledata/{tileId}/{dataType}?defaultQuality={defaultQuality}&api-version={api-version}"
    "&customProviderId={customProviderId}";
// Quality and custom maps are fixed in the text, so a caller supplies just the company and the
// tile.
constexpr const char* API_OSM_BUILDINGS_URL =
    "/api/geodata/{companySlug}/tiledata/{tileId}/OSMBuildings?defaultQuality=true&customMaps=false"
    "&api-version={api-version}";
constexpr const char* ELEVATION_URL = "/api/geodata/elevation?latitude={latitude}&longitude={longitude}";
// The one height template that is addressed by a tile instead of a latitude and longitude, so
// PointUrlParameters does not fit it.
constexpr const char* CUSTOM_ELEVATION_URL =
    "/api/geodata/{companySlug}/tiledata/{tileId}/BingElevation?customProviderId={customProviderId}";
constexpr const char* ORTOMETRIC_ELEVATION_URL =
    "/api/geodata/{companySlug}/elevation/orthometric?latitude={latitude}&longitude={longitude}"
    "&customProviderId={customProviderId}";
constexpr const char* ELLIPSOIDAL_ELEVATION_URL =
    "/api/geodata/{companySlug}/elevation/ellipsoidal?latitude={latitude}&longitude={longitude}"
    "&customProviderId={customProviderId}";
constexpr const char* EGM2008_UNDULATION_URL =
    "/api/geodata/elevation/undulation?latitude={latitude}&longitude={longitude}";

// Without a provider the query says customProviderId=null, so the placeholder is filled in either
// case.
std::string ProviderIdText(const std::optional<Guid>& providerId) { return providerId ? providerId->Text() : "null"; }

RestParameters PointUrlParameters(double latitude, double longitude) {
  return {{"latitude", NumberText(latitude)}, {"longitude", NumberText(longitude)}};
}

// Extends the overload for a bare point with the company and the provider. The keys must be
// spelled like the placeholders in the orthometric and ellipsoidal templates.
RestParameters PointUrlParameters(const std::string& companySlug, double latitude, double longitude,
                                  const std::optional<Guid>& providerId) {
  RestParameters parameters = PointUrlParameters(latitude, longitude);
  parameters.emplace_back("companySlug", companySlug);
  parameters.emplace_back("customProviderId", ProviderIdText(providerId));
  return parameters;
}

// Takes the request by value and moves it into a task in the coroutine's frame, so the request
// stays alive while the routine is suspended. The first co_yield waits for the task and the last
// one delivers the result.
RoutineOf<float> LoadValidHeight(RoutineOf<ValueViewModel<float>> heightRequest) {
  const auto heightTask = AsTask(std::move(heightRequest));
  co_yield heightTask.Run();
  const float height = heightTask.Result().Data;
  // The service can answer successfully with a number that means there is no data. Turning it into
  // an exception keeps callers from placing something at that height.
  if (!ValidHeight(height))
    throw std::runtime_error(Format("{0} m is not a valid height: there are no measurements.", height));
  co_yield height;
}

// Expects an answer such as {"Value": "<url>"} and yields the text of that member. The local
// response owns the body for as long as the document is being read.
RoutineOf<std::string> LoadTileUrl(RoutineOf<HttpResponsePtr> urlRequest) {
  const auto urlTask = AsTask(std::move(urlRequest));
  co_yield urlTask.Run();
  const HttpResponsePtr response = urlTask.Result();
  const JsonDocument document(response->Body);
  co_yield document.Root().RequiredMember("Value").AsText();
}

}  // namespace

GeodataApiClient::GeodataApiClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext),
              ApiVersionParameter(*LogManager::GetLogger<GeodataApiClient>())) {}

RoutineOf<std::string> GeodataApiClient::GetTileData(const std::string& companySlug, const std::string& tileId,
                                                     TileDataType dataType, std::optional<Guid> customMapProvider,
                                                     bool defaultQuality) const {
  // The client only builds this request. It is sent through the factory's authorised routine, so
  // the session has to be passed along here. The quality flag is written as True or False, with a
  // capital letter.
  HttpRequest request = _client.Build({.UrlTemplate = API_TILE_DATA_URL,
                                       .Parameters = {{"companySlug", companySlug},
                                                      {"tileId", tileId},
                                                      {"dataType", ToText(dataType)},
                                                      {"defaultQuality", defaultQuality ? "True" : "False"},
                                                      {"customProviderId", ProviderIdText(customMapProvider)}},
                                       .TimeoutSeconds = GET_TILE_DATA_TIMEOUT_REQUEST});
  return LoadTileUrl(
      HttpCoroutineFactory::CreateAuthorizedHttpCoroutine(std::move(request), _client.SessionProperties()));
}

RoutineOf<float> GeodataApiClient::GetOrthometricHeightAtPoint(const std::string& companySlug, double latitude,
                                                               double longitude,
                                                               std::optional<Guid> customProviderId) const {
  return GetHeight(ORTOMETRIC_ELEVATION_URL, PointUrlParameters(companySlug, latitude, longitude, customProviderId));
}

RoutineOf<float> GeodataApiClient::GetEllipsoidalHeightAtPoint(const std::string& companySlug,
                                                               const GeoCoordinate& coordinate,
                                                               std::optional<Guid> customProviderId) const {
  return GetHeight(ELLIPSOIDAL_ELEVATION_URL,
                   PointUrlParameters(companySlug, coordinate.Latitude, coordinate.Longitude, customProviderId));
}

// The undulation depends on the point alone, so there is no company or provider. It still has to
// pass the same validity check as a height.
RoutineOf<float> GeodataApiClient::GetGeoidUndulationAtPoint(const GeoCoordinate& coordinate) const {
  return GetHeight(EGM2008_UNDULATION_URL, PointUrlParameters(coordinate.Latitude, coordinate.Longitude));
}

RoutineOf<std::string> GeodataApiClient::GetOSMBuldings(const std::string& companySlug,
                                                        const std::string& tileId) const {
  // Unlike GetTileData, this lets the client send the request itself. The answer must have the
  // same Value member, as LoadTileUrl reads both.
  return LoadTileUrl(_client.Send(
      {.UrlTemplate = API_OSM_BUILDINGS_URL, .Parameters = {{"companySlug", companySlug}, {"tileId", tileId}}}));
}

RoutineOf<float> GeodataApiClient::GetElevation(double latitude, double longitude) const {
  return GetHeight(ELEVATION_URL, PointUrlParameters(latitude, longitude));
}

RoutineOf<float> GeodataApiClient::GetCustomElevationTileData(const std::string& companySlug, const std::string& tileId,
                                                              std::optional<Guid> customProviderId) const {
  return GetHeight(
      CUSTOM_ELEVATION_URL,
      {{"companySlug", companySlug}, {"tileId", tileId}, {"customProviderId", ProviderIdText(customProviderId)}});
}

// Takes the parameters by value so that they can be moved into the request. The template is one of
// the literals above, so the pointer stays valid however long the request runs.
RoutineOf<float> GeodataApiClient::GetHeight(const char* urlTemplate, RestParameters parameters) const {
  return LoadValidHeight(_client.Read<ValueViewModel<float>>(
      {.UrlTemplate = urlTemplate, .Parameters = std::move(parameters), .TimeoutSeconds = TIMEOUT_REQUEST}));
}

}  // namespace plom
