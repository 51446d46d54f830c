// Returns terrain, heights, geoid undulations and map tiles.
#include "DemoService.h"

namespace plom {
namespace {

// The width of the tiles from GetMapTile. GetCoverageTile takes its size from the request instead.
constexpr int MAP_TILE_PIXELS = 1024;

// Wraps the numbers in the nested lists that the elevation routes return. Doubled braces in the
// format stand for single ones. The member "offsets" gives
// {"resourceSets":[{"resources":[{"offsets":[...]}]}]}.
std::string HeightsResponse(const char* memberName, const std::vector<double>& heights) {
  return Format(R"({{"resourceSets":[{{"resources":[{{"{0}":{1}}}]}}]}})", memberName, ToJson(heights));
}

// Answers from the site's terrain model and from Pictures. GetTileUrl only hands out addresses,
// which lead back to GetTerrain and GetMapTile.
class GeodataService : public DemoService {
 public:
  explicit GeodataService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    AddRoute("GET", "/api/geodata/{}/tiledata/{}/{}", Identity, &GeodataService::GetTileUrl);
    AddRoute("GET", "/api/geodata/elevation/undulation", Identity, &GeodataService::GetUndulation);
    AddRoute("GET", "/api/geodata/{}/elevation/{}", Identity, &GeodataService::GetHeight);
    AddRoute("GET", "/terrain/{}", Session, &GeodataService::GetTerrain, CONCURRENT_ROUTE);
    AddRoute("GET", "/tiles/{}/{}", Everyone, &GeodataService::GetMapTile, CONCURRENT_ROUTE);
    AddRoute("GET", "/mapslt", Session, &GeodataService::GetCoverageTile, CONCURRENT_ROUTE);
    AddRoute("GET", "/REST/v1/Elevation/List", Session, &GeodataService::ListHeights);
    AddRoute("GET", "/REST/v1/Elevation/SeaLevel", Session, &GeodataService::ListUndulations);
    AddRoute("GET", "/REST/v1/Elevation/Bounds", Session, &GeodataService::ListHeightsInBounds);
  }

 private:
  // Returns zoom, x and y in this order, so "3-4-2" is zoom 3, x 4 and y 2. TileId and DrawMapTile
  // take the zoom after x and y, so callers must reorder them.
  static std::array<int, 3> ParseTileId(const std::string& tile) {
    const std::vector<std::string> numberTexts = Split(tile, '-');
    std::array<int, 3> tileId{};
    for (std::size_t i = 0; i < tileId.size(); ++i) {
      // A wrong count of parts is treated like a part that is not a number. "3-4" therefore fails
      // in the first round, before numberTexts is read beyond its end.
      const auto number = numberTexts.size() == tileId.size() ? ParseInteger(numberTexts[i]) : std::nullopt;
      if (!number) throw HttpError{400, "A tile is zoom-x-y, not " + tile + "."};
      tileId[i] = static_cast<int>(*number);
    }
    return tileId;
  }

  ServiceResponse GetTileUrl(const ApiCall& apiCall) {
    // Called only for its check: a malformed tile gets an error 400 here instead of an address
    // that fails later.
    ParseTileId(apiCall.PathArguments[1]);
    // The folder must match the routes above. For the layer "Roads" and the tile "3-4-2", the
    // address ends in "/tiles/Roads/3-4-2", and GetMapTile then gets these two texts as its path
    // arguments.
    const std::string urlFolder =
        apiCall.PathArguments[2] == "BingElevation" ? "terrain" : "tiles/" + apiCall.PathArguments[2];
    return {200, Format(R"({{"Value":{0}}})", ToJson(ServerUrl() + "/" + urlFolder + "/" + apiCall.PathArguments[1]))};
  }

  ServiceResponse GetTerrain(const ApiCall& apiCall) {
    const auto [zoom, x, y] = ParseTileId(apiCall.PathArguments[0]);
    return {200, Pictures.CreateTerrainTile(TileId(x, y, zoom)), "application/octet-stream"};
  }
  ServiceResponse GetMapTile(const ApiCall& apiCall) {
    const auto [zoom, x, y] = ParseTileId(apiCall.PathArguments[1]);
    return {
        200,
        Pictures.DrawMapTile(x, y, zoom, apiCall.PathArguments[0].find("Roads") != std::string::npos, MAP_TILE_PIXELS),
        PNG_MIME_TYPE};
  }
  // Draws the same map as GetMapTile, always with the flag that GetMapTile sets for road layers.
  // The size is the product of two parameters: a w of 256 and a scale of 2 give 512 pixels.
  ServiceResponse GetCoverageTile(const ApiCall& apiCall) {
    const auto integerParameter = [&](const char* name) { return static_cast<int>(apiCall.QueryNumber(name)); };
    return {200,
            Pictures.DrawMapTile(integerParameter("x"), integerParameter("y"), integerParameter("z"), true,
                                 integerParameter("w") * integerParameter("scale")),
            PNG_MIME_TYPE};
  }

  // The terrain model's heights are ellipsoidal. Heights above sea level are lower by the geoid
  // undulation: with a model height of 95 and an undulation of 45, the result is 95 or 50.
  double TerrainHeightAt(double latitude, double longitude, bool isEllipsoidal) const {
    return Site.TerrainModelHeight(Site.ToSitePoint(latitude, longitude)) -
           (isEllipsoidal ? 0 : Site.GeoidUndulation());
  }
  // This route spells the ellipsoidal kind "ellipsoidal" in its path, while the list routes expect
  // "ellipsoid" in the query. Other words select heights above sea level.
  ServiceResponse GetHeight(const ApiCall& apiCall) {
    const double terrainHeight = TerrainHeightAt(apiCall.QueryNumber("latitude"), apiCall.QueryNumber("longitude"),
                                                 apiCall.PathArguments[1] == "ellipsoidal");
    return JsonResponse(ValueViewModel<double>{terrainHeight});
  }
  ServiceResponse GetUndulation(const ApiCall&) { return JsonResponse(ValueViewModel<double>{Site.GeoidUndulation()}); }

  ServiceResponse ListHeights(const ApiCall& apiCall) {
    const std::vector<double> coordinates = ParseNumbers(apiCall.QueryParameter("points"));
    std::vector<double> heights;
    // The numbers are pairs of latitude and longitude: 47, 8, 48, 9 give two heights. The
    // condition ignores a last number without a partner, and adding to i instead of subtracting
    // from the unsigned size keeps an empty list from wrapping around.
    for (std::size_t i = 0; i + 1 < coordinates.size(); i += 2)
      heights.push_back(
          TerrainHeightAt(coordinates[i], coordinates[i + 1], apiCall.QueryParameter("heights") == "ellipsoid"));
    return {200, HeightsResponse("elevations", heights)};
  }
  // The undulation is the same for the whole site, so only the count of points matters. Integer
  // division drops a number without a partner, as in ListHeights.
  ServiceResponse ListUndulations(const ApiCall& apiCall) {
    return {200,
            HeightsResponse("offsets", std::vector<double>(ParseNumbers(apiCall.QueryParameter("points")).size() / 2,
                                                           Site.GeoidUndulation()))};
  }
  // Returns a grid of heights, row by row. The rows go from south to north, the columns from west to east.
  ServiceResponse ListHeightsInBounds(const ApiCall& apiCall) {
    // The order is south, west, north, east: numbers 0 and 2 are latitudes, 1 and 3 longitudes.
    const std::vector<double> bounds = ParseNumbers(apiCall.QueryParameter("bounds"));
    const int rowCount = static_cast<int>(apiCall.QueryNumber("rows")),
              columnCount = static_cast<int>(apiCall.QueryNumber("cols"));
    // Each direction needs two points, because the loop below divides by the count minus 1. The
    // product limits the size of the response.
    if (bounds.size() != 4 || rowCount < 2 || columnCount < 2 || rowCount * columnCount > 1024)
      throw HttpError{400, "The bounds or the grid are wrong."};
    std::vector<double> heights;
    // The first and last rows and columns lie exactly on the bounds. Three rows between 47 and 48
    // have the fractions 0, 0.5 and 1, which gives 47, 47.5 and 48. Subtracting 1.0 rather than 1
    // keeps the division from being rounded down to 0.
    for (int row = 0; row < rowCount; ++row)
      for (int column = 0; column < columnCount; ++column)
        heights.push_back(TerrainHeightAt(std::lerp(bounds[0], bounds[2], row / (rowCount - 1.0)),
                                          std::lerp(bounds[1], bounds[3], column / (columnCount - 1.0)),
                                          apiCall.QueryParameter("heights") == "ellipsoid"));
    return {200, HeightsResponse("elevations", heights)};
  }
};

}  // namespace

// Gives other files access to the service, whose class is local to this file.
std::unique_ptr<DemoService> MakeGeodataService(DemoOrganisation& organisation) {
  return std::make_unique<GeodataService>(organisation);
}

}  // namespace plom
