#include "LoaderController.h"
#include "NotificationController.h"
#include "NotificationManager.h"
#include "OnSurface.h"
#include "SceneRig.h"
#include "VertexRenderer.h"

namespace plom {
namespace {

TEST_F(SceneTest, PlacemarksHaveRecordedPositions) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  Rig.RunFrames(2);
  EXPECT_GT(PlacemarkCount(), 250u);
  const auto ground = [&](const Vector3& position) { return Scene->GetLandscape().GetSurfacePoint(position).y; };

  const struct {
    const char* Title;
    float Depth, North;  // of the line's first loaded vertex, in metres
  } lines[]{{"Water main", 1.2f, -2.5f}, {"Sewer", 2.6f, 0.8f}, {"Gas main", 0.8f, 5.4f}};
  for (const auto& [title, depth, north] : lines) {
    SCOPED_TRACE(title);
    const PlacemarkRefPtr line = Find(title);
    ASSERT_TRUE(line);
    const Vector3 vertex = line->Placemark().ToWorld(line->Placemark().Get<VertexRenderer>()->Vertices().front());
    EXPECT_NEAR(vertex.z, north, 0.02f);
    EXPECT_NEAR(ground(vertex) - vertex.y, depth, 0.03f);
    EXPECT_TRUE(line->IsUnderground());
  }
  const PlacemarkRefPtr hydrant = Find("Hydrant 4");
  ASSERT_TRUE(hydrant);
  const Vector3 position = hydrant->Placemark().Position();
  EXPECT_NEAR(position.x, -1, 0.02f);
  EXPECT_NEAR(position.z, -4.9f, 0.02f);
  EXPECT_NEAR(position.y, ground(position), 0.02f);
  EXPECT_FALSE(hydrant->IsUnderground());
  const PlacemarkRefPtr shaft = Find("Inspection shaft 9");
  ASSERT_TRUE(shaft);
  EXPECT_FALSE(shaft->IsUnderground());  // its cover is at street level
}

TEST_F(SceneTest, FailedReloadKeepsPlacemarks) {
  ASSERT_TRUE(Load());
  auto& selector = SingletonOf<PlacemarkSelector>();
  selector.SelectPlacemark(Find("Hydrant 4"));
  int eventCount = 0;
  const auto subscription = selector.OnPlacemarkSelected.Subscribe([&](const PlacemarkPtr&) { ++eventCount; });
  const auto placemarksBefore = Placemarks->GetAllPlacemasks();
  CameraObject->SetPosition({44, 0, 0});
  Rig.Wait(2);
  EXPECT_EQ(Placemarks->GetAllPlacemasks(), placemarksBefore);

  Server.Fail({.Path = "/placemarks/inradius", .Status = 500, .Times = 1});
  CameraObject->SetPosition({50, 0, 0});
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == 1; }));
  EXPECT_EQ(Placemarks->GetAllPlacemasks(), placemarksBefore);
  const int searches = RequestCount("/placemarks/inradius");
  Rig.Wait(9);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searches);  // the request is not repeated at once

  ASSERT_TRUE(Rig.RunUntil([&] { return Placemarks->IsComplete(); }));
  Rig.Wait(2);
  EXPECT_EQ(Rig.LogCount("Scene preload start"), 1);
  const PlacemarkRefPtr farthest = *std::ranges::min_element(
      placemarksBefore, {}, [](const PlacemarkRefPtr& placemark) { return placemark->Extent.Minimum.x; });
  EXPECT_FALSE(farthest->PlacemarkContainer);
  EXPECT_EQ(selector.GetCurrentPlacemark(), Find("Hydrant 4"));
  EXPECT_TRUE(Find("Hydrant 4")->IsHighlighted());
  EXPECT_EQ(eventCount, 0);
  EXPECT_GT(PlacemarkCount(), 250u);
}

TEST_F(SceneTest, WalkingOfflineLogsLittle) {
  ASSERT_TRUE(Load());
  Rig.ClearLog();
  SetHttpOffline(true);
  CameraObject->SetPosition({50, 0, 0});
  Rig.Wait(300, 1);
  EXPECT_EQ(Rig.LogCount("Scene preload start"), 1);
  EXPECT_LT(Rig.LogCount("there is no network"), 15);

  Phone.System->HasNetwork = false;
  Rig.ClearLog();
  Rig.Wait(300, 1);
  EXPECT_EQ(Rig.LogCount("Scene preload start"), 0);
  CameraObject->SetPosition({100, 0, 0});  // a street that was never loaded
  Rig.Wait(60, 1);
  EXPECT_EQ(Rig.LogCount("Scene preload start"), 1);
  Rig.ClearLog();
  SetHttpOffline(false);
  Phone.System->HasNetwork = true;
  EXPECT_FALSE(Placemarks->IsComplete());
  Rig.Wait(5);
  EXPECT_TRUE(Placemarks->IsComplete());
  EXPECT_FALSE(Placemarks->NeedLoad(Location->GetUserLocation()));
}

TEST_F(SceneTest, SecondLoadReplacesFirst) {
  auto& overlay = SceneObject::Create("Loader")->Add<LoaderController>();
  Scene->Loader = &overlay;
  const Task<bool> first(Scene->LoadSceneAfterProcessesStop(RequestAtSite()));
  RunCoroutine(first, *Location);
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("placemarks from server") == 1; }));
  EXPECT_TRUE(overlay.IsShown());
  ASSERT_TRUE(Load());
  EXPECT_FALSE(overlay.IsShown());
  EXPECT_TRUE(first.IsCompleted());
  EXPECT_FALSE(first.Result());
  const std::size_t count = PlacemarkCount();
  Rig.Wait(2);
  EXPECT_EQ(PlacemarkCount(), count);  // the first load, which was stopped, adds nothing
  EXPECT_EQ(static_cast<std::size_t>(Scene->GetLandscapeRelatedPlacemarksContainer().ChildCount()) +
                Scene->GetEllipsoidalPlacemarksContainer().ChildCount(),
            count);

  Scene->StopAndCleanScene();
  Rig.Wait(3);
  EXPECT_EQ(PlacemarkCount(), 0u);
  EXPECT_TRUE(Scene->IsClearScene());
}

TEST_F(SceneTest, StoppedLoadHidesOverlayAndMessages) {
  auto& overlay = SceneObject::Create("Loader")->Add<LoaderController>();
  Scene->Loader = &overlay;
  const auto screen = SceneObject::Create("Screen");
  screen->Add<Canvas>();
  Instantiate(&BuildNotificationArea, "Notifications", screen.Get());
  const Task<bool> stopped(Scene->LoadSceneAfterProcessesStop(RequestAtSite()));
  RunCoroutine(stopped, *Location);
  ASSERT_TRUE(Rig.RunUntil([] { return FindComponent<NotificationController>() != nullptr; }));
  EXPECT_TRUE(overlay.IsShown());
  Scene->StopAndCleanScene();
  Rig.RunFrames(2);
  EXPECT_FALSE(FindComponent<NotificationController>());
  EXPECT_FALSE(overlay.IsShown());

  Destroy(CameraObject);
  const Task<bool> failed = Run<bool>(Scene->LoadSceneAfterProcessesStop(RequestAtSite()));
  EXPECT_FALSE(failed.Result());
  EXPECT_FALSE(overlay.IsShown());
}

TEST_F(SceneTest, LoadReportsMissingPlacemarks) {
  ASSERT_TRUE(Load());
  // After a deletion, the next load must request the layer again, although this location was loaded before.
  Placemarks->DeletePlacemark(*Find("Water main"));
  Server.Fail({.Path = "/placemarks/inradius", .Status = 500, .Times = 1});
  EXPECT_FALSE(Load());
  EXPECT_FALSE(Scene->IsClearScene());
  EXPECT_TRUE(Rig.RunUntil([&] { return PlacemarkCount() > 250; }));  // retries load the missing ones
}

TEST_F(SceneTest, ShowsOnlyActiveLayers) {
  ASSERT_TRUE(Load());
  auto& layers = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> allLayers = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  const std::size_t count = PlacemarkCount();
  const int searches = RequestCount("/placemarks/inradius");
  layers.SetActiveLayersForGroup(LayersGroup::All, {allLayers[0]});
  Rig.Wait(0.4);
  EXPECT_LT(PlacemarkCount(), count / 2);
  EXPECT_TRUE(Find("Water main"));
  EXPECT_FALSE(Find("Sewer"));
  Placemarks->StartSceneLayersHandlers(false);  // a second call has no effect
  layers.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  EXPECT_TRUE(Rig.RunUntil([&] { return PlacemarkCount() == count; }));
  Rig.Wait(1);
  EXPECT_EQ(PlacemarkCount(), count);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searches);  // the layers were cached

  CameraObject->SetPosition({50, 0, 0});
  Rig.ClearLog();
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("placemarks from server") == 1; }));
  // Switches off all layers except the first one while they are being loaded.
  layers.SetActiveLayersForGroup(LayersGroup::All, {allLayers[0]});
  for (const int loads : {1, 2}) {
    ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == loads; }));
    EXPECT_TRUE(Find("Water main"));
    EXPECT_FALSE(Find("Sewer"));
    CameraObject->Translate({50, 0, 0});
  }
}

TEST_F(SceneTest, SwitchingLayerDuringBuildCreatesNoDuplicates) {
  ASSERT_TRUE(Load());
  const std::size_t count = PlacemarkCount();
  auto& layers = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> allLayers = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  const Task<bool> again(Scene->LoadSceneAfterProcessesStop(RequestAtSite()));
  RunCoroutine(again, *Location);
  ASSERT_TRUE(Rig.RunUntil([&] { return PlacemarkCount() == 101; }));
  layers.SetActiveLayersForGroup(LayersGroup::All, {});
  EXPECT_EQ(PlacemarkCount(), 0u);
  Rig.RunFrames(2);
  layers.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  ASSERT_TRUE(Rig.RunUntil([&] { return again.IsCompleted(); }));
  Rig.Wait(3);
  EXPECT_EQ(PlacemarkCount(), count);
}

TEST_F(SceneTest, ReplacesAndDeletesPlacemarks) {
  ASSERT_TRUE(Load());
  const PlacemarkRefPtr main = Find("Sewer");
  const auto longerSewer = std::make_shared<PlacemarkBaseDataViewModel>(*main->PlacemarkViewModel);
  const std::size_t count = PlacemarkCount();
  std::vector<Guid> changedLayers;
  Placemarks->LayerChanged.AddListener(&*Owner, [&](const Guid& layer) { changedLayers.push_back(layer); });
  Placemarks->AddPlacemark(longerSewer, Site);
  EXPECT_EQ(PlacemarkCount(), count);
  EXPECT_FALSE(main->PlacemarkContainer);
  const PlacemarkRefPtr replacement = Find("Sewer");
  auto& selector = SingletonOf<PlacemarkSelector>();
  selector.SelectPlacemark(replacement);
  EXPECT_EQ(selector.GetCurrentPlacemark(), replacement);
  Placemarks->DeletePlacemark(*replacement);
  EXPECT_EQ(PlacemarkCount(), count - 1);
  selector.DeselectPlacemark();
  EXPECT_EQ(Placemarks->FindPlacemarkRef(longerSewer->DataSourceId, longerSewer->Id), nullptr);
  EXPECT_EQ(changedLayers, std::vector(2, longerSewer->SceneLayer));

  // Deletes a placemark while its layer is being built from an older response.
  CameraObject->SetPosition({50, 0, 0});
  Rig.ClearLog();
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("placemarks from server") == 1; }));
  const PlacemarkRefPtr chamber = Find("Valve chamber 2");
  Placemarks->DeletePlacemark(*chamber);
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == 1; }));
  EXPECT_FALSE(Find("Valve chamber 2"));
}

TEST_F(SceneTest, NewPlacemarksUsePresentRenderMode) {
  Scene->SetRenderMode(RenderMode::PitViewClippingMode, true);
  ASSERT_TRUE(Load());
  for (const auto& [title, mode] : {std::pair{"Water main", RenderMode::PitViewClippingMode},
                                    {"Manhole 5", RenderMode::PitViewClippingMode},
                                    {"Settling tank 1", RenderMode::TransparentMode}}) {
    const auto& renderer = *Find(title)->Placemark().GetInChildren<MeshRenderer>(true);
    EXPECT_EQ(renderer.SharedMaterial()->Shader(), ShaderOf(mode)) << title;
  }
}

TEST_F(SceneTest, SceneFollowsCalibrationAndCorrections) {
  SceneLoadRequest request = RequestAtSite();
  request.AzimuthDegrees = 90;
  request.InitialUserPosition = {1, 0, 2};
  request.InitialUserRotationAngles = {0, 30, 0};
  CameraObject->SetPosition({1, 0, 2});
  ASSERT_TRUE(Run<bool>(Scene->LoadSceneAfterProcessesStop(request)).Result());
  EXPECT_NEAR(Scene->GetSceneRootRotation(), 300, 1e-3f);
  EXPECT_NEAR(GeoCoordinate::Distance(Location->GetUserLocation(), Site), 0, 0.02);

  const auto heights = [&] {
    return std::pair(Scene->GetLandscapeRelatedRootContainer().Position().y,
                     Scene->GetEllipsoidalRootContainer().Position().y);
  };
  const auto [terrain, ellipsoid] = heights();
  Scene->LiftSceneRoot(1);
  EXPECT_NEAR(heights().first, terrain + 1, 1e-4f);
  EXPECT_NEAR(heights().second, ellipsoid + 1, 1e-4f);
  Scene->UpdateSurfaceOffset(2);
  EXPECT_NEAR(heights().second, ellipsoid - 1, 1e-4f);
  Scene->OnGnssModeChanged(GnssMode::ExternalOnly);
  // With the receiver's heights, the surface offset is ignored, and lifts do not move the ellipsoid.
  Scene->OnIsGnssElevationEnabledChanged(true);
  Run(Scene->LiftSceneRootWithAnimation(1));
  EXPECT_NEAR(heights().first, terrain + 2, 1e-4f);
  EXPECT_NEAR(heights().second, ellipsoid + 1, 1e-4f);
  Scene->SetGnssHeightsAvailable(false);  // the ellipsoid stays, but moves with the ground from now on
  Scene->LiftSceneRoot(-1);
  EXPECT_NEAR(heights().second, ellipsoid, 1e-4f);
  Scene->OnGnssModeChanged(GnssMode::Internal);
  EXPECT_NEAR(heights().second, ellipsoid - 2, 1e-4f);

  const GeoCoordinate target(Site.Latitude + 0.0002, Site.Longitude);
  Scene->TranslateSceneRoot(target, true);
  EXPECT_NEAR(GeoCoordinate::Distance(Location->GetUserLocation(), target), 0, 0.05);
}

}  // namespace
}  // namespace plom
