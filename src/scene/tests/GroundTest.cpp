#include "SceneRig.h"

namespace plom {
namespace {

constexpr float CENTIMETRE = 0.01f;

using GroundTest = SceneTest;

// The demo site rises by 6 mm a metre to the east.
TEST_F(GroundTest, HeightsCountFromTheGroundAsItIsShownOrAsItIs) {
  Scene->SetLandscapeMode(false);
  ASSERT_TRUE(Load());
  const Vector3 point(100, 0, 0);
  EXPECT_NEAR(Scene->HeightAboveShownGround(point), USER_HEIGHT, CENTIMETRE);
  EXPECT_NEAR(Scene->HeightAboveTrueGround(point), USER_HEIGHT - 0.6f, CENTIMETRE);
  Scene->SetLandscapeMode(true);
  EXPECT_NEAR(Scene->HeightAboveShownGround(point), USER_HEIGHT - 0.6f, CENTIMETRE);
  EXPECT_NEAR(Scene->HeightAboveTrueGround(point), USER_HEIGHT - 0.6f, CENTIMETRE);

  const GeoCoordinate place = Location->GetLocation(point).IgnoreAltitude();
  EXPECT_LT(glm::distance(Scene->PointOf(place), {100, -USER_HEIGHT + 0.6f, 0}), CENTIMETRE);
  EXPECT_LT(glm::distance(Scene->PointOf({place.Latitude, place.Longitude, 46}), {100, -USER_HEIGHT, 0}), 0.02f);
}

TEST_F(GroundTest, WithoutTerrainItLiesAtTheUsersFeet) {
  Server.Fail({.Path = "/tiledata/", .Status = 500});
  EXPECT_FALSE(Load());
  const Vector3 point(100, 0, 0);
  EXPECT_NEAR(Scene->HeightAboveShownGround(point), USER_HEIGHT, CENTIMETRE);
  EXPECT_NEAR(Scene->HeightAboveTrueGround(point), USER_HEIGHT, CENTIMETRE);
}

TEST_F(GroundTest, TheReliefIsShownWhileAnybodyNeedsIt) {
  int changes = 0;
  const auto listening = Scene->GetOnSurfaceModeChanged().Subscribe([&] { ++changes; });
  std::shared_ptr<void> placement = Scene->HoldRelief(), pit = Scene->HoldRelief();
  EXPECT_FALSE(Scene->IsSurfaceFlat());
  placement = nullptr;
  EXPECT_FALSE(Scene->IsSurfaceFlat());
  pit = nullptr;
  EXPECT_TRUE(Scene->IsSurfaceFlat());
  EXPECT_EQ(changes, 2);

  pit = Scene->HoldRelief();
  Scene->SetLandscapeMode(true);  // the user's choice counts afterwards
  pit = nullptr;
  EXPECT_FALSE(Scene->IsSurfaceFlat());
}

}  // namespace
}  // namespace plom
