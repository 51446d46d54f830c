/*
 * Checks how the scene loads, keeps, replaces and removes placemarks, and how calibration and
 * height corrections move it. Tests start a load with Load or as a coroutine of their own, then
 * let frames run until a log message, a request count or a number of placemarks shows the state
 * they need. Log counts add up over a test, so they hold from its start or from the last ClearLog.
 * Moving the camera far enough makes the scene load again by itself, and server faults or offline
 * mode make such loads fail.
 */
#include "LoaderController.h"
#include "NotificationController.h"
#include "NotificationManager.h"
#include "OnSurface.h"
#include "SceneRig.h"
#include "VertexRenderer.h"

namespace plom {
namespace {

// With azimuth 0 and the site as origin, x points east and z north: the hydrant at x = -1 and z =
// -4.9 stands 1 m west and 4.9 m south of the site. A pipe's depth is the ground height at its
// first vertex minus the height of that vertex.
TEST_F(SceneTest, PlacemarksHaveRecordedPositions) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  Rig.RunFrames(2);
  EXPECT_GT(PlacemarkCount(), 250u);
  const auto groundHeightAt = [&](const Vector3& position) {
    return Scene->GetLandscape().GetSurfacePoint(position).y;
  };

  const struct {
    const char* Title;
    float Depth, North;  // of the pipe's first loaded vertex, in metres
  } pipes[]{{"Water main", 1.2f, -2.5f}, {"Sewer", 2.6f, 0.8f}, {"Gas main", 0.8f, 5.4f}};
  for (const auto& [title, expectedDepth, expectedNorth] : pipes) {
    SCOPED_TRACE(title);
    const PlacemarkRefPtr pipe = Find(title);
    ASSERT_TRUE(pipe);
    const Vector3 firstVertex = pipe->Placemark().ToWorld(pipe->Placemark().Get<VertexRenderer>()->Vertices().front());
    EXPECT_NEAR(firstVertex.z, expectedNorth, 0.02f);
    EXPECT_NEAR(groundHeightAt(firstVertex) - firstVertex.y, expectedDepth, 0.03f);
    EXPECT_TRUE(pipe->IsUnderground());
  }
  const PlacemarkRefPtr hydrant = Find("Hydrant 4");
  ASSERT_TRUE(hydrant);
  const Vector3 hydrantPosition = hydrant->Placemark().Position();
  EXPECT_NEAR(hydrantPosition.x, -1, 0.02f);
  EXPECT_NEAR(hydrantPosition.z, -4.9f, 0.02f);
  EXPECT_NEAR(hydrantPosition.y, groundHeightAt(hydrantPosition), 0.02f);
  EXPECT_FALSE(hydrant->IsUnderground());
  const PlacemarkRefPtr shaft = Find("Inspection shaft 9");
  ASSERT_TRUE(shaft);
  EXPECT_FALSE(shaft->IsUnderground());  // its cover is at street level
}

TEST_F(SceneTest, FailedReloadKeepsPlacemarks) {
  ASSERT_TRUE(Load());
  auto& selector = SingletonOf<PlacemarkSelector>();
  selector.SelectPlacemark(Find("Hydrant 4"));
  int selectionEventCount = 0;
  // Subscribed after the first selection, so the count of 0 below means that the reload kept the
  // selection without raising the event again.
  const auto subscription = selector.OnPlacemarkSelected.Subscribe([&](const PlacemarkPtr&) { ++selectionEventCount; });
  const auto placemarksBefore = Placemarks->GetAllPlacemasks();
  // A walk of 44 m is too short to start a load; the 50 m below are enough.
  CameraObject->SetPosition({44, 0, 0});
  Rig.Wait(2);
  EXPECT_EQ(Placemarks->GetAllPlacemasks(), placemarksBefore);

  Server.AddFault({.Path = "/placemarks/inradius", .Status = 500, .Times = 1});
  CameraObject->SetPosition({50, 0, 0});
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == 1; }));
  EXPECT_EQ(Placemarks->GetAllPlacemasks(), placemarksBefore);
  const int searchCount = RequestCount("/placemarks/inradius");
  Rig.Wait(9);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searchCount);  // the request is not repeated at once

  ASSERT_TRUE(Rig.RunUntil([&] { return Placemarks->AreLayersComplete(); }));
  Rig.Wait(2);
  // The log was not cleared, so this covers the whole test: neither the 44 m walk nor the retry
  // started another preload.
  EXPECT_EQ(Rig.LogCount("Scene preload start"), 1);
  // The user walked towards +x, so the placemark that reaches farthest towards -x is the one to
  // drop out. The list placemarksBefore keeps its PlacemarkRef alive, but the object it refers to
  // must be gone.
  const PlacemarkRefPtr farthestPlacemark = *std::ranges::min_element(
      placemarksBefore, {}, [](const PlacemarkRefPtr& placemark) { return placemark->Extent.Minimum.x; });
  EXPECT_FALSE(farthestPlacemark->PlacemarkContainer);
  EXPECT_EQ(selector.GetCurrentPlacemark(), Find("Hydrant 4"));
  EXPECT_TRUE(Find("Hydrant 4")->IsHighlighted());
  EXPECT_EQ(selectionEventCount, 0);
  EXPECT_GT(PlacemarkCount(), 250u);
}

TEST_F(SceneTest, LogsFewFailuresWhileOffline) {
  ASSERT_TRUE(Load());
  Rig.ClearLog();
  // The phone still reports a network here, but requests fail. The 300 s must pass with a single
  // preload, and with retries rare enough to keep the log below 15 messages.
  SetHttpOffline(true);
  CameraObject->SetPosition({50, 0, 0});
  Rig.Wait(300, 1);
  EXPECT_EQ(Rig.LogCount("Scene preload start"), 1);
  EXPECT_LT(Rig.LogCount("there is no network"), 15);

  // Now the phone itself reports no network: standing still starts no preload, and a move to new
  // ground starts one.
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
  // No frame has run since the network came back, so the layers are still incomplete. They must
  // then complete without another move.
  EXPECT_FALSE(Placemarks->AreLayersComplete());
  Rig.Wait(5);
  EXPECT_TRUE(Placemarks->AreLayersComplete());
  EXPECT_FALSE(Placemarks->NeedLoad(LocationManager->GetUserLocation()));
}

TEST_F(SceneTest, SecondLoadReplacesFirst) {
  auto& loaderOverlay = SceneObject::Create("Loader")->Add<LoaderController>();
  Scene->Loader = &loaderOverlay;
  // Started without waiting for its result, so that the second load can interrupt it once the
  // placemarks have arrived.
  const Task<bool> firstLoad(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite()));
  RunCoroutine(firstLoad, *LocationManager);
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("placemarks from server") == 1; }));
  EXPECT_TRUE(loaderOverlay.IsShown());
  ASSERT_TRUE(Load());
  EXPECT_FALSE(loaderOverlay.IsShown());
  // An interrupted load must complete with false; if it stayed pending, code that waits for it
  // would never go on.
  EXPECT_TRUE(firstLoad.IsCompleted());
  EXPECT_FALSE(firstLoad.Result());
  const std::size_t placemarkCount = PlacemarkCount();
  Rig.Wait(2);
  EXPECT_EQ(PlacemarkCount(), placemarkCount);  // the first load, which was stopped, adds nothing
  // Placemarks hang in one of two containers, so their children together must equal the registered
  // placemarks. Any surplus would be left over from the first load.
  EXPECT_EQ(static_cast<std::size_t>(Scene->GetLandscapeRelatedPlacemarksContainer().ChildCount()) +
                Scene->GetEllipsoidalPlacemarksContainer().ChildCount(),
            placemarkCount);

  Scene->StopAndCleanScene();
  Rig.Wait(3);
  EXPECT_EQ(PlacemarkCount(), 0u);
  EXPECT_TRUE(Scene->IsClearScene());
}

TEST_F(SceneTest, StoppedLoadHidesOverlayAndMessages) {
  auto& loaderOverlay = SceneObject::Create("Loader")->Add<LoaderController>();
  Scene->Loader = &loaderOverlay;
  const auto canvasObject = SceneObject::Create("Screen");
  canvasObject->Add<Canvas>();
  Instantiate(&BuildNotificationArea, "Notifications", canvasObject.Get());
  const Task<bool> stoppedLoad(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite()));
  RunCoroutine(stoppedLoad, *LocationManager);
  // Waits until the load shows its message, so that the stop has both an overlay and a message to
  // remove.
  ASSERT_TRUE(Rig.RunUntil([] { return FindComponent<NotificationController>() != nullptr; }));
  EXPECT_TRUE(loaderOverlay.IsShown());
  Scene->StopAndCleanScene();
  Rig.RunFrames(2);
  EXPECT_FALSE(FindComponent<NotificationController>());
  EXPECT_FALSE(loaderOverlay.IsShown());

  // Without a camera the load cannot succeed. It must end with false and leave the overlay hidden.
  Destroy(CameraObject);
  const Task<bool> failedLoad = Run<bool>(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite()));
  EXPECT_FALSE(failedLoad.Result());
  EXPECT_FALSE(loaderOverlay.IsShown());
}

TEST_F(SceneTest, LoadReportsMissingPlacemarks) {
  ASSERT_TRUE(Load());
  // After a deletion, the next load must request the layer again, although this location was loaded before.
  Placemarks->DeletePlacemark(*Find("Water main"));
  Server.AddFault({.Path = "/placemarks/inradius", .Status = 500, .Times = 1});
  // False means that placemarks are missing, not that the scene is empty.
  EXPECT_FALSE(Load());
  EXPECT_FALSE(Scene->IsClearScene());
  EXPECT_TRUE(Rig.RunUntil([&] { return PlacemarkCount() > 250; }));  // retries load the missing placemarks
}

TEST_F(SceneTest, ShowsOnlyActiveLayers) {
  ASSERT_TRUE(Load());
  auto& layersManager = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> allLayers = layersManager.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  const std::size_t placemarkCount = PlacemarkCount();
  const int searchCount = RequestCount("/placemarks/inradius");
  // The first layer holds the water main but not the sewer, so these two titles show which layers
  // are built.
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {allLayers[0]});
  Rig.Wait(0.4);
  EXPECT_LT(PlacemarkCount(), placemarkCount / 2);
  EXPECT_TRUE(Find("Water main"));
  EXPECT_FALSE(Find("Sewer"));
  Placemarks->StartSceneLayersHandlers(false);  // a second call has no effect
  layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  EXPECT_TRUE(Rig.RunUntil([&] { return PlacemarkCount() == placemarkCount; }));
  // Waits on after the count is reached, so that placemarks built twice would show up.
  Rig.Wait(1);
  EXPECT_EQ(PlacemarkCount(), placemarkCount);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searchCount);  // the layers were cached

  CameraObject->SetPosition({50, 0, 0});
  Rig.ClearLog();
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("placemarks from server") == 1; }));
  // Switches off all layers except the first one while they are being loaded.
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {allLayers[0]});
  // The first pass checks the load that was running during the switch. The second checks a new
  // load, started by the step of 50 m at the end of the first pass.
  for (const int loadCount : {1, 2}) {
    ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == loadCount; }));
    EXPECT_TRUE(Find("Water main"));
    EXPECT_FALSE(Find("Sewer"));
    CameraObject->Translate({50, 0, 0});
  }
}

TEST_F(SceneTest, SwitchingLayerDuringBuildCreatesNoDuplicates) {
  ASSERT_TRUE(Load());
  const std::size_t placemarkCount = PlacemarkCount();
  auto& layersManager = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> allLayers = layersManager.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  const Task<bool> secondLoad(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite()));
  RunCoroutine(secondLoad, *LocationManager);
  // Catches the second load in the middle of its build. The wait needs a moment with exactly 101
  // placemarks, so the number depends on how the build is spread over frames.
  ASSERT_TRUE(Rig.RunUntil([&] { return PlacemarkCount() == 101; }));
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {});
  EXPECT_EQ(PlacemarkCount(), 0u);
  Rig.RunFrames(2);
  // The load is still running, so it and this switch could both build the same placemarks. The
  // final count must equal that of the first load.
  layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  ASSERT_TRUE(Rig.RunUntil([&] { return secondLoad.IsCompleted(); }));
  Rig.Wait(3);
  EXPECT_EQ(PlacemarkCount(), placemarkCount);
}

TEST_F(SceneTest, ReplacesAndDeletesPlacemarks) {
  ASSERT_TRUE(Load());
  const PlacemarkRefPtr sewer = Find("Sewer");
  // A copy, so that the added record is not the object that the old placemark holds. Its ids are
  // unchanged, which makes AddPlacemark replace the sewer instead of adding a second one.
  const auto sewerRecord = std::make_shared<PlacemarkBaseDataViewModel>(*sewer->PlacemarkViewModel);
  const std::size_t placemarkCount = PlacemarkCount();
  std::vector<Guid> changedLayers;
  Placemarks->LayerRecordsChanged.AddListener(&*RoutineHost,
                                              [&](const Guid& layer) { changedLayers.push_back(layer); });
  Placemarks->AddPlacemark(sewerRecord, Site);
  EXPECT_EQ(PlacemarkCount(), placemarkCount);
  EXPECT_FALSE(sewer->PlacemarkContainer);
  const PlacemarkRefPtr rebuiltSewer = Find("Sewer");
  auto& selector = SingletonOf<PlacemarkSelector>();
  selector.SelectPlacemark(rebuiltSewer);
  EXPECT_EQ(selector.GetCurrentPlacemark(), rebuiltSewer);
  Placemarks->DeletePlacemark(*rebuiltSewer);
  EXPECT_EQ(PlacemarkCount(), placemarkCount - 1);
  // The selected placemark has just been deleted, and deselecting must cope with that.
  selector.DeselectPlacemark();
  EXPECT_EQ(Placemarks->FindPlacemarkRef(sewerRecord->DataSourceId, sewerRecord->Id), nullptr);
  // One entry comes from the replacement and one from the deletion.
  EXPECT_EQ(changedLayers, std::vector(2, sewerRecord->SceneLayer));

  // Deletes a placemark while its layer is being built from an older response.
  CameraObject->SetPosition({50, 0, 0});
  Rig.ClearLog();
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("placemarks from server") == 1; }));
  const PlacemarkRefPtr valveChamber = Find("Valve chamber 2");
  Placemarks->DeletePlacemark(*valveChamber);
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == 1; }));
  EXPECT_FALSE(Find("Valve chamber 2"));
}

TEST_F(SceneTest, NewPlacemarksUseCurrentRenderMode) {
  // Set before the load, so each placemark must get its shader when it is built. The settling tank
  // keeps the transparent mode even in the pit view.
  Scene->SetRenderMode(RenderMode::PitViewClippingMode, true);
  ASSERT_TRUE(Load());
  for (const auto& [title, mode] : {std::pair{"Water main", RenderMode::PitViewClippingMode},
                                    {"Manhole 5", RenderMode::PitViewClippingMode},
                                    {"Settling tank 1", RenderMode::TransparentMode}}) {
    const auto& renderer = *Find(title)->Placemark().GetInChildren<MeshRenderer>(true);
    EXPECT_EQ(renderer.SharedMaterial()->Shader(), ShaderOf(mode)) << title;
  }
}

TEST_F(SceneTest, CalibrationAndCorrectionsMoveScene) {
  SceneLoadRequest request = LoadRequestAtSite();
  request.AzimuthDegrees = 90;
  request.InitialUserPosition = {1, 0, 2};
  request.InitialUserRotationAngles = {0, 30, 0};
  CameraObject->SetPosition({1, 0, 2});
  ASSERT_TRUE(Run<bool>(Scene->LoadSceneAfterProcessesStop(request)).Result());
  // The user faces 30° in the scene and 90° on the map, so the scene is turned by 30 - 90 = -60°,
  // which is 300°.
  EXPECT_NEAR(Scene->GetSceneRootRotation(), 300, 1e-3f);
  EXPECT_NEAR(GeoCoordinate::Distance(LocationManager->GetUserLocation(), Site), 0, 0.02);

  const auto rootHeights = [&] {
    return std::pair(Scene->GetLandscapeRelatedRootContainer().Position().y,
                     Scene->GetEllipsoidalRootContainer().Position().y);
  };
  // Call these heights T and E. Lifting by 1 gives T+1 and E+1, and the surface offset of 2 gives
  // E-1. With the receiver's heights, the offset drops out and the animated lift gives T+2 and
  // E+1. Once those heights are unavailable, lifting by -1 gives E. Back in Internal mode the
  // offset counts again, which gives E-2.
  const auto [initialTerrainHeight, initialEllipsoidHeight] = rootHeights();
  Scene->LiftSceneRoot(1);
  EXPECT_NEAR(rootHeights().first, initialTerrainHeight + 1, 1e-4f);
  EXPECT_NEAR(rootHeights().second, initialEllipsoidHeight + 1, 1e-4f);
  Scene->UpdateSurfaceOffset(2);
  EXPECT_NEAR(rootHeights().second, initialEllipsoidHeight - 1, 1e-4f);
  Scene->OnGnssModeChanged(GnssMode::ExternalOnly);
  // While the receiver's heights are used, the surface offset is ignored, and lifting the scene does not move the
  // ellipsoid.
  Scene->OnIsGnssElevationEnabledChanged(true);
  Run(Scene->LiftSceneRootWithAnimation(1));
  EXPECT_NEAR(rootHeights().first, initialTerrainHeight + 2, 1e-4f);
  EXPECT_NEAR(rootHeights().second, initialEllipsoidHeight + 1, 1e-4f);
  Scene->SetGnssHeightsAvailable(false);  // from now on, lifting the scene also moves the ellipsoid
  Scene->LiftSceneRoot(-1);
  EXPECT_NEAR(rootHeights().second, initialEllipsoidHeight, 1e-4f);
  Scene->OnGnssModeChanged(GnssMode::Internal);
  EXPECT_NEAR(rootHeights().second, initialEllipsoidHeight - 2, 1e-4f);

  // This is about 22 m north of the site. The scene moves and the camera stays, yet the user's
  // location must change.
  const GeoCoordinate targetLocation(Site.Latitude + 0.0002, Site.Longitude);
  Scene->TranslateSceneRoot(targetLocation, true);
  EXPECT_NEAR(GeoCoordinate::Distance(LocationManager->GetUserLocation(), targetLocation), 0, 0.05);
}

}  // namespace
}  // namespace plom
