#include "Constants.h"
#include "CustomRayCast.h"
#include "GpsUtils.h"
#include "SceneRig.h"

namespace plom {
namespace {

TEST(CustomRayCast, InterpolatesHeightInGrid) {
  const struct {
    float Offset;
    int CellNumber;
  } cells[]{{0, 1}, {1, 1}, {2.00005f, 2}, {2.0002f, 3}};
  for (const auto& [offset, cellNumber] : cells)
    EXPECT_EQ(CustomRayCast::GetIndexOfSection(1, offset), cellNumber) << offset;

  const std::vector<float> heights{0, 1, 2, 3, 4, 5, 6, 7, 8};
  const struct {
    Vector3 Position;
    float Height;
  } positions[]{{{-1, 0, 1}, 0}, {{1, 0, -1}, 8}, {{0, 0, 0}, 4}, {{-0.5f, 0, 1}, 0.5f}, {{1, 0, 0.5f}, 3.5f}};
  for (const auto& [position, height] : positions)
    EXPECT_NEAR(CustomRayCast::GetHeightAtPoint(position, {-1, 0, 1}, heights, 2, 3), height, 1e-5f)
        << ToJson(position);
}

TEST(SurfaceTile, HasHeightsOnlyInsideTile) {
  TestRig rig;
  const auto tile = SceneObject::Create("Tile");
  tile->SetPosition({10, 5, 0});
  auto& surface = tile->Add<Surface>();
  surface.Initialize(2, {});
  surface.SetHeights({0, 0, 0, 0, 1, 0, 0, 0, 0}, 3);  // a hill in the centre
  EXPECT_EQ(surface.FindSurfacePoint({10, 0, 0}), Vector3(10, 5, 0));
  surface.ElevateMesh();
  EXPECT_EQ(surface.FindSurfacePoint({10, 0, 0}), Vector3(10, 6, 0));
  EXPECT_TRUE(surface.FindSurfacePoint({11, 0, 0}));
  EXPECT_EQ(surface.GetSurfacePoint({11.001f, 0, 0}), Constants::OUT_OF_BOUNDS_POINT);

  Vector3 hit;
  EXPECT_TRUE(surface.RaycastToHighPoly({{10, 20, 0}, -UP}, 100, hit));
  EXPECT_NEAR(hit.y, 6, 1e-4f);
  RayHit rayHit;
  EXPECT_FALSE(CastRay({{10, 20, 0}, -UP}, 100, ALL_LAYERS & ~LayerMask("Ignore Raycast"), rayHit));
}

// The drawn mesh has fewer vertices than the height data.
TEST(SurfaceTile, RaycastIsMoreExactThanMesh) {
  TestRig rig;
  auto& surface = SceneObject::Create("Tile")->Add<Surface>();
  surface.Initialize(160, {});
  constexpr int GRID_SIZE = 33;  // heights in a row, 5 m apart
  std::vector<float> heights(GRID_SIZE * GRID_SIZE);
  for (int row = 0; row < GRID_SIZE; ++row)
    heights[static_cast<std::size_t>(row * GRID_SIZE + 18)] = 1;  // a ridge 10 m east of the centre
  surface.SetHeights(std::move(heights), GRID_SIZE);
  surface.ElevateMesh();
  Vector3 hit;
  ASSERT_TRUE(surface.RaycastToHighPoly({{0, 1.5f, 0}, glm::normalize(Vector3(10, -1, 0))}, 50, hit));
  EXPECT_LT(glm::distance(hit, {8.333f, 0.667f, 0}), 0.002f);
  EXPECT_FALSE(surface.RaycastToHighPoly({{0, 1.5f, 0}, glm::normalize(Vector3(10, 0.1f, 0))}, 50, hit));
}

TEST_F(SceneTest, LoadsTerrainRoundUser) {
  LandscapeProvider& terrain = Scene->GetLandscapeProvider();
  ASSERT_TRUE(Load());
  Scene->SetLandscapeMode(true);
  EXPECT_EQ(RequestCount("/tiledata/"), 9);
  EXPECT_NEAR(terrain.GetSurfacePoint({}).y, -USER_HEIGHT, 1e-3f);
  // The demo site rises by 6 mm per metre to the east, and falls by 4 mm per metre to the north.
  EXPECT_NEAR(terrain.GetSurfacePoint({50, 0, 0}).y, -USER_HEIGHT + 0.3f, 0.02f);
  EXPECT_NEAR(terrain.GetSurfacePoint({0, 0, -50}).y, -USER_HEIGHT + 0.2f, 0.02f);
  // Where no terrain is loaded, the surface is the flat ground.
  EXPECT_EQ(terrain.GetSurfacePoint({5000, 7, 0}), Vector3(5000, -USER_HEIGHT, 0));

  CameraObject->SetPosition({200, 0, 0});  // in the next tile
  terrain.CheckLoadNeeded();
  terrain.CheckLoadNeeded();
  EXPECT_TRUE(Rig.RunUntil([&] { return RequestCount("/tiledata/") == 12; }));
  Rig.Wait(0.4);
  EXPECT_EQ(RequestCount("/tiledata/"), 12);

  CameraObject->SetPosition({1000, 0, 0});  // 1 km away, the curvature of the Earth lowers the ground by 8 cm
  terrain.CheckLoadNeeded();
  EXPECT_TRUE(Rig.RunUntil([&] { return terrain.FindSurfacePoint({1000, 0, 0}).has_value(); }));
  EXPECT_NEAR(terrain.GetSurfacePoint({1000, 0, 0}).y, -USER_HEIGHT + 6 - 0.078f, 0.01f);
}

// Distant terrain must have its exact position. On a steep hill, an error of some metres to the side would make heights
// wrong by decimetres.
TEST_F(SceneTest, DistantTerrainHasCorrectPosition) {
  LandscapeProvider& terrain = Scene->GetLandscapeProvider();
  ASSERT_TRUE(Load());
  const Vector3 distantPosition(2000, 0, -3000);
  CameraObject->SetPosition(distantPosition);
  terrain.CheckLoadNeeded();
  ASSERT_TRUE(Rig.RunUntil([&] { return terrain.IsTerrainComplete(); }));
  const TileId tile = TileId::CoordinateToTileId(LocationManager->GetUserLocation(), LandscapeProvider::ZOOM_LEVEL);
  const SceneObject* tileObject = FindDeepChild(Scene->GetSceneRootContainer(), Format("Landscape_{0}", tile));
  ASSERT_TRUE(tileObject);
  EXPECT_LT(
      GeoCoordinate::Distance(LocationManager->GetLocation(tileObject->Position()).IgnoreAltitude(), tile.Center()),
      0.01);
  for (float x = -150; x < 150; x += 0.7f)  // also at the borders of tiles
    for (float z = -150; z < 150; z += 7.3f)
      ASSERT_TRUE(terrain.FindSurfacePoint(distantPosition + Vector3(x, 0, z))) << x << " " << z;
}

TEST_F(SceneTest, GridModesMakeTerrainVisible) {
  ASSERT_TRUE(Load());
  const auto& tileRenderer = *FindComponent<Surface>()->Object().Get<MeshRenderer>();
  const auto isTerrainVisible = [&] {
    return tileRenderer.IsActiveAndEnabled() && tileRenderer.SharedMaterial()->MainColour().A > 0;
  };
  using enum SurfaceGridMode;
  EXPECT_FALSE(isTerrainVisible());
  for (const SurfaceGridMode mode : {Radius, None, Visible, RadiusWithoutGlobalTransparency, None}) {
    Scene->SetSurfaceGridMode(mode);
    EXPECT_EQ(isTerrainVisible(), mode != None) << ToText(mode);
  }
  Scene->GetLandscapeProvider().TileMaterials().Default->SetMainColour({0, 1, 0, 1});  // green, as for debugging
  EXPECT_TRUE(isTerrainVisible());
}

TEST_F(SceneTest, FindsGroundAtTileEdge) {
  const TileId tile = TileId::CoordinateToTileId(Site, LandscapeProvider::ZOOM_LEVEL);
  const auto longitudeOfColumn = [](double column) {
    return column / (1 << LandscapeProvider::ZOOM_LEVEL) * 360 - 180;
  };
  for (const double edgeLongitude : {longitudeOfColumn(tile.X()) + 1e-7, longitudeOfColumn(tile.X() + 1) - 1e-7}) {
    SceneLoadRequest request = LoadRequestAtSite();
    request.StartLocation.Longitude = edgeLongitude;
    Run<bool>(Scene->LoadSceneAfterProcessesStop(request));
    EXPECT_NEAR(Scene->GetLandscape().GetSurfacePoint({0, 100, 0}).y, -USER_HEIGHT, 1e-3f) << edgeLongitude;
  }
}

TEST_F(SceneTest, GroundHeightIsCorrectWithoutTerrain) {
  Server.AddFault({.Path = "/tiledata/", .Status = 500});
  EXPECT_FALSE(Load());
  EXPECT_NEAR(Scene->GetEllipsoidalHeightOfThePoint({0, -USER_HEIGHT, 0}, 0), 46, 0.02);

  Server.AddFault({.Path = "/elevation/ellipsoidal", .Status = 500});
  EXPECT_FALSE(Load());
  EXPECT_EQ(Rig.LogCount("Elevation can't be detected, 0 will be used"), 1);
  Server.ClearFaults();
  Scene->SetLandscapeMode(true);
  CameraObject->SetPosition({200, 0, 0});  // in the next tile, whose terrain can be loaded
  Scene->GetLandscapeProvider().CheckLoadNeeded();
  ASSERT_TRUE(Rig.RunUntil([&] { return Scene->GetLandscape().FindSurfacePoint({200, 0, 0}).has_value(); }));
  EXPECT_NEAR(Scene->GetLandscape().GetSurfacePoint({200, 0, 0}).y, -USER_HEIGHT, 3);
}

TEST_F(SceneTest, LoadsMissingTerrainLater) {
  Server.AddFault({.Path = "/tiledata/", .Status = 500});
  Server.AddFault({.Path = "/elevation/ellipsoidal", .Status = 500});
  EXPECT_FALSE(Load());
  const int searchCount = RequestCount("/placemarks/inradius");
  int surfaceChangeCount = 0;
  const auto subscription = Scene->GetOnSurfaceModeChanged().Subscribe([&] { ++surfaceChangeCount; });
  Rig.Wait(16.7);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searchCount);  // all placemarks were loaded with the first request
  EXPECT_EQ(surfaceChangeCount, 0);                              // no object has to change its height
  Server.ClearFaults();
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == 1; }));
  EXPECT_NEAR(Scene->GetEllipsoidalHeightOfThePoint({0, -USER_HEIGHT, 0}, 0), 46, 0.02);
  EXPECT_TRUE(Scene->GetLandscape().FindSurfacePoint({}).has_value());
  EXPECT_EQ(Rig.LogCount("Elevation can't be detected"), 1);
}

TEST_F(SceneTest, LateTerrainMakesPipesUnderground) {
  Server.AddFault({.Path = "/tiledata/", .Status = 500});
  EXPECT_FALSE(Load());
  Server.ClearFaults();
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == 1; }));
  for (const char* title : {"Gas main", "Gas connection 3", "Water main"})
    EXPECT_TRUE(Find(title)->IsUnderground()) << title;
}

// The scene starts beside a hill whose tile is loaded later. The gas main along the street crosses the border of this
// tile.
TEST_F(SceneTest, RebuildsOnlyPlacemarksWithoutTerrain) {
  SceneLoadRequest request = LoadRequestAtSite();
  const GeoCoordinate degreesFromSite = GpsUtils::ConvertMetersToGeodetic(60, 90, 0, Site.Latitude);
  request.StartLocation = {Site.Latitude + degreesFromSite.Latitude, Site.Longitude + degreesFromSite.Longitude};
  LocationManager->UpdateOriginLocation(request.StartLocation);
  const TileId hillTile = TileId::CoordinateToTileId(Site, LandscapeProvider::ZOOM_LEVEL);
  Server.AddFault({.Path = "/tiledata/" + ToText(hillTile), .Status = 500});
  EXPECT_TRUE(Run<bool>(Scene->LoadSceneAfterProcessesStop(request)).Result());
  const auto areGasMainsUnderground = [&] {
    return std::ranges::all_of(Placemarks->GetAllPlacemasks(), [](const PlacemarkRefPtr& placemark) {
      return placemark->PlacemarkViewModel->Title != "Gas main" || placemark->IsUnderground();
    });
  };
  EXPECT_FALSE(areGasMainsUnderground());  // the hill's height is not known yet
  const PlacemarkRefPtr manholeNearStart = Find("Manhole 9"), drainOnHill = Find("Storm drain");
  ASSERT_TRUE(manholeNearStart && drainOnHill);
  Server.ClearFaults();
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == 1; }));
  EXPECT_TRUE(areGasMainsUnderground());
  EXPECT_TRUE(manholeNearStart->PlacemarkContainer);
  EXPECT_FALSE(drainOnHill->PlacemarkContainer);
}

TEST_F(SceneTest, UsesTerrainIfHeightServiceFails) {
  Server.AddFault({.Path = "/elevation/ellipsoidal", .Status = 500});
  ASSERT_TRUE(Load());
  EXPECT_NEAR(Scene->GetEllipsoidalHeightOfThePoint({0, -USER_HEIGHT, 0}, 0), 46, 0.02);
  Scene->SetLandscapeMode(true);
  // The ground is at the user's feet, not 46 m higher, which is its height above the ellipsoid.
  EXPECT_NEAR(Scene->GetLandscape().GetSurfacePoint({}).y, -USER_HEIGHT, 0.02f);
  EXPECT_EQ(Rig.LogCount("Elevation can't be detected"), 0);
}

}  // namespace
}  // namespace plom
