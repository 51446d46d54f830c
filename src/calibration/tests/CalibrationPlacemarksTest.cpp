#include "CalibrationPlacemarkProvider.h"
#include "MapTile.h"
#include "OrganisationTest.h"
#include "Templates.h"
#include "Widgets.h"

namespace plom {
namespace {

// The tile has more manholes than one response may contain. All must be shown: the user may recognise any of them.
TEST_F(OrganisationTest, ShowsCrowdedTileCompletelyWithoutDuplicates) {
  const TileId tile = TileId::CoordinateToTileId(Site, 18);
  const auto canvas = SceneObject::Create("Canvas");
  canvas->Add<Canvas>();
  SceneObject& map = AddRectangle(*canvas, "Map");
  map.Add<TransformGesture>();
  auto& placemarks = map.Add<CalibrationPlacemarkProvider>();
  placemarks.PointPlacemarkContainer = SceneObject::Create("Points", &map);
  placemarks.LinePlacemarksContainer = SceneObject::Create("Lines", &map);
  placemarks.ScalingTransform = &map;
  placemarks.MapPositionController =
      std::make_shared<MapPositionController>(MapTile::GetMercatorBounds(tile).Center, 18, map.Add<RectTransformer>());
  const auto countShownPoints = [&] {
    EXPECT_FALSE(Run(placemarks.CreatePlacemarks(tile, *Layers->Options)).IsFaulted());
    return placemarks.PointPlacemarkContainer->Children().size();
  };
  const std::size_t countBefore = countShownPoints();
  EXPECT_GT(countBefore, 0u);
  EXPECT_EQ(countShownPoints(), countBefore);

  std::string layer;
  for (const auto& entry : FromJson<std::vector<PlacemarkCreationTemplateViewModel>>(
           Server.Ask("GET", "/companies/acme/teams/north/placemarktemplates").Body))
    if (entry.FeatureLayerName == "Manhole") layer = entry.FeatureLayerConfigurationId.Text();
  constexpr int MANHOLE_COUNT = 1200;
  const GeoCoordinate &from = tile.SouthWest(), &to = tile.NorthEast();
  for (int i = 1; i <= MANHOLE_COUNT; ++i) {
    const double across = static_cast<double>(i % 35 + 1) / 37, up = static_cast<double>(i) / (MANHOLE_COUNT + 1);
    const NewPosition place{std::lerp(from.Latitude, to.Latitude, up), std::lerp(from.Longitude, to.Longitude, across),
                            0};
    Server.Ask("POST", "/companies/acme/teams/north/sources/sewer/layer/" + layer + "/placemarks",
               ToJson(NewPlacemarkCreateViewModel{std::make_shared<PointDto>(place), {}}));
  }
  EXPECT_EQ(countShownPoints(), countBefore + MANHOLE_COUNT);
}

}  // namespace
}  // namespace plom
