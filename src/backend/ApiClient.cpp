/*
 * Turns nearby Wi-Fi access points into an estimated position, and fetches coverage tiles as image
 * bytes. Each of the two services has its own client, set up once from the application's settings.
 * GetLocationFromWifiPoints builds the JSON body and hands the request to LoadLocation, which
 * waits for the response and converts it. The bytes of a tile are passed on without conversion
 * here.
 */
#include "ApiClient.h"

#include "AppSettings.h"
#include "Places.h"

namespace plom {
namespace {

constexpr const char* GEOLOCATION_URL = "/geolocation/v1/geolocate?key={key}";
constexpr const char* COVERAGE_TILE_URL = "/mapslt?lyrs=svv&x={x}&y={y}&z={z}&w=256&h=256&style=40&scale=2";

// Wraps the list, because the body is an object: {"wifiAccessPoints": [...]}.
struct AccessPointList {
  std::vector<WiFiAccessPoint> Points;
};
PLOM_DESCRIBE(AccessPointList, (Points, "wifiAccessPoints"))

struct GeolocationResponse {
  std::optional<LocationViewModel> Location;
  double Accuracy = 0;
};
PLOM_DESCRIBE(GeolocationResponse, Location, Accuracy)

RoutineOf<DetectedLocation> LoadLocation(RoutineOf<GeolocationResponse> locationRequest) {
  const auto geolocationTask = AsTask(std::move(locationRequest));
  co_yield geolocationTask.Run();
  const GeolocationResponse response = geolocationTask.Result();
  // Location is dereferenced below, which would be undefined behaviour for an empty optional.
  if (!response.Location) throw std::runtime_error("The geolocation service returned no location.");
  DetectedLocation detectedLocation;
  detectedLocation.Coordinate = GeoCoordinate(response.Location->Latitude, response.Location->Longitude);
  detectedLocation.Accuracy = response.Accuracy;
  // RecommendedZoom keeps its default of 18, because the response holds no zoom.
  co_yield detectedLocation;
}

}  // namespace

ApiClient::ApiClient(SessionPtr executionContext)
    : _geolocationClient(AppSettings::Instance().GeolocationServerUrl, executionContext,
                         {{"key", AppSettings::Instance().GeolocationApiKey}}),
      _coverageClient(AppSettings::Instance().CoverageTilesServerUrl, executionContext) {}

RoutineOf<DetectedLocation> ApiClient::GetLocationFromWifiPoints(const std::vector<WiFiAccessPoint>& points) const {
  // The {key} of the URL isn't set here, because the constructor has given it to the client.
  return LoadLocation(_geolocationClient.Read<GeolocationResponse>(
      {.Method = "POST",
       .UrlTemplate = GEOLOCATION_URL,
       .RequiredArguments = {{"points", points, "List of points could not be null or empty"}},
       .Body = ToJson(AccessPointList{points}),
       .IsIdempotent = true,
       .IsAuthorized = false}));
}

RoutineOf<std::string> ApiClient::GetStreetViewCoverageImage(int x, int y, int zoom) const {
  return _coverageClient.LoadImageBytes(
      {.UrlTemplate = COVERAGE_TILE_URL,
       .Parameters = {{"x", std::to_string(x)}, {"y", std::to_string(y)}, {"z", std::to_string(zoom)}},
       .IsAuthorized = false});
}

}  // namespace plom
