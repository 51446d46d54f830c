/*
 * Asks the elevation service for the height at a point, for the geoid's offset at a point, or for
 * a grid of heights in a box. The public methods only fill in a URL template and pass the
 * unfinished request to LoadFirstHeight or LoadHeightGrid. These wait for the response and use
 * ParseHeights, which takes the name of the list to read, because the responses differ in it. The
 * client adds the key, so the requests don't mention it.
 */
#include "BingApiClient.h"

#include "AppSettings.h"

namespace plom {
namespace {

constexpr int MAXIMUM_GRID_SIZE = 31;
constexpr const char* POINT_HEIGHT_URL =
    "REST/v1/Elevation/List?points={latitude},{longitude}&key={key}&heights={heights}";
constexpr const char* GEOID_UNDULATION_URL = "REST/v1/Elevation/SeaLevel?points={latitude},{longitude}&key={key}";
constexpr const char* HEIGHT_GRID_URL =
    "REST/v1/Elevation/Bounds?bounds={minLatitude},{minLongitude},{maxLatitude},{maxLongitude}&rows={rows}&cols={cols}"
    "&key={key}&heights={heights}";

// Follows the path resourceSets[0].resources[0] and reads the list memberName there. Throws
// JsonError if one of the two outer lists is empty. An empty list of heights is returned as it is,
// and the callers decide what it means.
std::vector<float> ParseHeights(const std::string& response, std::string_view memberName) {
  const auto firstElementOf = [](const JsonValue& list) {
    std::optional<JsonValue> element;
    // The visit doesn't stop at the first element, so an element that is already set must be kept
    // when later ones come.
    list.ForEachElement([&](const JsonValue& value) { element = element ? element : value; });
    if (!element) throw JsonError("The elevation service returned no heights.");
    return *element;
  };
  const JsonDocument document(response);
  const JsonValue resources =
      firstElementOf(document.Root().RequiredMember("resourceSets")).RequiredMember("resources");
  return firstElementOf(resources).RequiredMember(memberName).As<std::vector<float>>();
}

RoutineOf<float> LoadFirstHeight(RoutineOf<HttpResponsePtr> heightRequest, std::string_view memberName) {
  const auto heightTask = AsTask(std::move(heightRequest));
  co_yield heightTask.Run();
  const std::vector<float> heights = ParseHeights(heightTask.Result()->Body, memberName);
  // An empty list counts as height 0 here, whereas LoadHeightGrid treats it as an error.
  co_yield heights.empty() ? 0.0f : heights.front();
}

RoutineOf<ElevationData> LoadHeightGrid(RoutineOf<HttpResponsePtr> gridRequest, int gridSize) {
  // Checked before the request is run. The largest gridSize, 31, gives 32 points per side, which
  // is 1024 heights.
  if (gridSize > MAXIMUM_GRID_SIZE)
    throw std::out_of_range("Bing maps don't support grids bigger than 31x31: gridSize");
  const auto gridTask = AsTask(std::move(gridRequest));
  co_yield gridTask.Run();
  ElevationData heightGrid;
  // gridSize counts the cells between the points: a gridSize of 2 needs 3 rows and 3 columns. This
  // must match pointsPerSide in GetElevationDataForBBox, which is what the service is asked for.
  heightGrid.Columns = heightGrid.Rows = gridSize + 1;
  heightGrid.Heights = ParseHeights(gridTask.Result()->Body, "elevations");
  // For an empty list, minmax_element returns the end iterator, which must not be dereferenced.
  if (heightGrid.Heights.empty()) throw std::runtime_error("The elevation service returned no heights.");
  const auto [lowestHeight, highestHeight] = std::minmax_element(heightGrid.Heights.begin(), heightGrid.Heights.end());
  heightGrid.Min = *lowestHeight;
  heightGrid.Max = *highestHeight;
  co_yield std::move(heightGrid);
}

// heightReference fills {heights}. GEOID_UNDULATION_URL has no such placeholder, so its caller
// passes an empty text.
RestRequest BuildPointHeightRequest(const char* urlTemplate, const GeoCoordinate& coordinate,
                                    const char* heightReference) {
  return {.UrlTemplate = urlTemplate,
          .Parameters = {{"latitude", NumberText(coordinate.Latitude)},
                         {"longitude", NumberText(coordinate.Longitude)},
                         {"heights", heightReference}},
          .IsAuthorized = false};
}

}  // namespace

BingApiClient::BingApiClient(std::string bingApiKey, SessionPtr executionContext)
    : _client(AppSettings::Instance().ElevationServerUrl, std::move(executionContext),
              {{"key", std::move(bingApiKey)}}) {}

RoutineOf<float> BingApiClient::GetOrthometricHeightAtPoint(const GeoCoordinate& coordinate) const {
  return LoadFirstHeight(_client.Send(BuildPointHeightRequest(POINT_HEIGHT_URL, coordinate, "sealevel")), "elevations");
}

RoutineOf<float> BingApiClient::GetEllipsoidalHeightAtPoint(const GeoCoordinate& coordinate) const {
  return LoadFirstHeight(_client.Send(BuildPointHeightRequest(POINT_HEIGHT_URL, coordinate, "ellipsoid")),
                         "elevations");
}

RoutineOf<float> BingApiClient::GetGeoidUndulationAtPoint(const GeoCoordinate& coordinate) const {
  // This response holds its values in "offsets", not in "elevations".
  return LoadFirstHeight(_client.Send(BuildPointHeightRequest(GEOID_UNDULATION_URL, coordinate, "")), "offsets");
}

RoutineOf<ElevationData> BingApiClient::GetElevationDataForBBox(double minLatitude, double minLongitude,
                                                                double maxLatitude, double maxLongitude, int gridSize,
                                                                ElevationType elevationType) const {
  const std::string pointsPerSide = std::to_string(gridSize + 1);
  return LoadHeightGrid(
      _client.Send({.UrlTemplate = HEIGHT_GRID_URL,
                    .Parameters = {{"minLatitude", NumberText(minLatitude)},
                                   {"minLongitude", NumberText(minLongitude)},
                                   {"maxLatitude", NumberText(maxLatitude)},
                                   {"maxLongitude", NumberText(maxLongitude)},
                                   {"rows", pointsPerSide},
                                   {"cols", pointsPerSide},
                                   {"heights", elevationType == ElevationType::Orthometric ? "seaLevel" : "ellipsoid"}},
                    .IsAuthorized = false}),
      gridSize);
}

}  // namespace plom
