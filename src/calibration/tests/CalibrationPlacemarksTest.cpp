/*
 * Checks that the calibration map shows each placemark of a tile exactly once, even if the tile is
 * crowded. The test builds a small map by hand, loads one tile repeatedly through
 * CalibrationPlacemarkProvider and counts the objects in its point container. Between the loads it
 * adds manholes through the server, so the last count shows whether the provider fetched them all.
 */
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
  auto& placemarkProvider = map.Add<CalibrationPlacemarkProvider>();
  placemarkProvider.PointPlacemarkContainer = SceneObject::Create("Points", &map);
  placemarkProvider.LinePlacemarksContainer = SceneObject::Create("Lines", &map);
  placemarkProvider.ScalingTransform = &map;
  placemarkProvider.MapPositionController =
      std::make_shared<MapPositionController>(MapTile::GetMercatorBounds(tile).Center, 18, map.Add<RectTransformer>());
  // Loads the same tile again on each call and returns how many points the container holds
  // afterwards.
  const auto countShownPoints = [&] {
    EXPECT_FALSE(Run(placemarkProvider.CreatePlacemarks(tile, *Layers->Options)).IsFaulted());
    return placemarkProvider.PointPlacemarkContainer->Children().size();
  };
  const std::size_t countBefore = countShownPoints();
  // With no points at first, the repeated load below could not reveal duplicates.
  EXPECT_GT(countBefore, 0u);
  EXPECT_EQ(countShownPoints(), countBefore);

  std::string manholeLayerId;
  for (const auto& creationTemplate : FromJson<std::vector<PlacemarkCreationTemplateViewModel>>(
           Server.SendColleagueRequest("GET", "/companies/acme/teams/north/placemarktemplates").Body))
    if (creationTemplate.FeatureLayerName == "Manhole")
      manholeLayerId = creationTemplate.FeatureLayerConfigurationId.Text();
  constexpr int MANHOLE_COUNT = 1200;
  const GeoCoordinate &from = tile.SouthWest(), &to = tile.NorthEast();
  for (int i = 1; i <= MANHOLE_COUNT; ++i) {
    // East runs through 35 columns from 1/37 to 35/37, and north rises with each manhole from
    // 1/1201 to 1200/1201. All points therefore differ and lie inside the tile, not on its edge,
    // where a neighbouring tile could claim them.
    const double eastShare = static_cast<double>(i % 35 + 1) / 37,
                 northShare = static_cast<double>(i) / (MANHOLE_COUNT + 1);
    const NewPosition manholeLocation{std::lerp(from.Latitude, to.Latitude, northShare),
                                      std::lerp(from.Longitude, to.Longitude, eastShare), 0};
    Server.SendColleagueRequest("POST",
                                "/companies/acme/teams/north/sources/sewer/layer/" + manholeLayerId + "/placemarks",
                                ToJson(NewPlacemarkCreateViewModel{std::make_shared<PointDto>(manholeLocation), {}}));
  }
  // A lost part of the answer would make the count too low, and points kept from the earlier loads
  // would make it too high.
  EXPECT_EQ(countShownPoints(), countBefore + MANHOLE_COUNT);
}

}  // namespace
}  // namespace plom
