// Returns terrain, heights, geoid undulations and map tiles.
#include "DemoService.h"

namespace plom {
namespace {

constexpr int MAP_TILE_PIXELS = 1024;

std::string HeightsResponse(const char* memberName, const std::vector<double>& heights) {
  return Format(R"({{"resourceSets":[{{"resources":[{{"{0}":{1}}}]}}]}})", memberName, ToJson(heights));
}

class GeodataService : public DemoService {
 public:
  explicit GeodataService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    AddRoute("GET", "/api/geodata/{}/tiledata/{}/{}", Identity, &GeodataService::GetTileUrl);
    AddRoute("GET", "/api/geodata/elevation/undulation", Identity, &GeodataService::GetUndulation);
    AddRoute("GET", "/api/geodata/{}/elevation/{}", Identity, &GeodataService::GetHeight);
    AddRoute("GET", "/terrain/{}", Session, &GeodataService::GetTerrain, CONCURRENT);
    AddRoute("GET", "/tiles/{}/{}", Everyone, &GeodataService::GetMapTile, CONCURRENT);
    AddRoute("GET", "/mapslt", Session, &GeodataService::GetCoverageTile, CONCURRENT);
    AddRoute("GET", "/REST/v1/Elevation/List", Session, &GeodataService::ListHeights);
    AddRoute("GET", "/REST/v1/Elevation/SeaLevel", Session, &GeodataService::ListUndulations);
    AddRoute("GET", "/REST/v1/Elevation/Bounds", Session, &GeodataService::ListHeightsInBounds);
  }

 private:
  static std::array<int, 3> ParseTileId(const std::string& tile) {
    const std::vector<std::string> numberTexts = Split(tile, '-');
    std::array<int, 3> tileId{};
    for (std::size_t i = 0; i < tileId.size(); ++i) {
      const auto number = numberTexts.size() == tileId.size() ? ParseInteger(numberTexts[i]) : std::nullopt;
      if (!number) throw HttpError{400, "A tile is zoom-x-y, not " + tile + "."};
      tileId[i] = static_cast<int>(*number);
    }
    return tileId;
  }

  ServiceResponse GetTileUrl(const Call& call) {
    ParseTileId(call.Arguments[1]);
    const std::string urlFolder = call.Arguments[2] == "BingElevation" ? "terrain" : "tiles/" + call.Arguments[2];
    return {200, Format(R"({{"Value":{0}}})", ToJson(Url() + "/" + urlFolder + "/" + call.Arguments[1]))};
  }

  ServiceResponse GetTerrain(const Call& call) {
    const auto [zoom, x, y] = ParseTileId(call.Arguments[0]);
    return {200, Pictures.TerrainTile(TileId(x, y, zoom)), "application/octet-stream"};
  }
  ServiceResponse GetMapTile(const Call& call) {
    const auto [zoom, x, y] = ParseTileId(call.Arguments[1]);
    return {200, Pictures.MapTile(x, y, zoom, call.Arguments[0].find("Roads") != std::string::npos, MAP_TILE_PIXELS),
            PNG_TYPE};
  }
  ServiceResponse GetCoverageTile(const Call& call) {
    const auto integerParameter = [&](const char* name) { return static_cast<int>(call.NumberParameter(name)); };
    return {200,
            Pictures.MapTile(integerParameter("x"), integerParameter("y"), integerParameter("z"), true,
                             integerParameter("w") * integerParameter("scale")),
            PNG_TYPE};
  }

  double HeightAt(double latitude, double longitude, bool isEllipsoidal) const {
    return Site.TerrainModelHeight(Site.PointOf(latitude, longitude)) - (isEllipsoidal ? 0 : Site.GeoidUndulation());
  }
  ServiceResponse GetHeight(const Call& call) {
    const double height = HeightAt(call.NumberParameter("latitude"), call.NumberParameter("longitude"),
                                   call.Arguments[1] == "ellipsoidal");
    return JsonResponse(ValueViewModel<double>{height});
  }
  ServiceResponse GetUndulation(const Call&) { return JsonResponse(ValueViewModel<double>{Site.GeoidUndulation()}); }

  ServiceResponse ListHeights(const Call& call) {
    const std::vector<double> coordinates = ParseNumbers(call.Parameter("points"));
    std::vector<double> heights;
    for (std::size_t i = 0; i + 1 < coordinates.size(); i += 2)
      heights.push_back(HeightAt(coordinates[i], coordinates[i + 1], call.Parameter("heights") == "ellipsoid"));
    return {200, HeightsResponse("elevations", heights)};
  }
  ServiceResponse ListUndulations(const Call& call) {
    return {200, HeightsResponse("offsets", std::vector<double>(ParseNumbers(call.Parameter("points")).size() / 2,
                                                                Site.GeoidUndulation()))};
  }
  // Returns a grid of heights, row by row. The rows go from south to north, the columns from west to east.
  ServiceResponse ListHeightsInBounds(const Call& call) {
    const std::vector<double> bounds = ParseNumbers(call.Parameter("bounds"));
    const int rows = static_cast<int>(call.NumberParameter("rows")),
              columns = static_cast<int>(call.NumberParameter("cols"));
    if (bounds.size() != 4 || rows < 2 || columns < 2 || rows * columns > 1024)
      throw HttpError{400, "The bounds or the grid are wrong."};
    std::vector<double> heights;
    for (int row = 0; row < rows; ++row)
      for (int column = 0; column < columns; ++column)
        heights.push_back(HeightAt(std::lerp(bounds[0], bounds[2], row / (rows - 1.0)),
                                   std::lerp(bounds[1], bounds[3], column / (columns - 1.0)),
                                   call.Parameter("heights") == "ellipsoid"));
    return {200, HeightsResponse("elevations", heights)};
  }
};

}  // namespace

std::unique_ptr<DemoService> MakeGeodataService(DemoOrganisation& organisation) {
  return std::make_unique<GeodataService>(organisation);
}

}  // namespace plom
