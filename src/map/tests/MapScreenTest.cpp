/*
 * Checks the whole map screen against a demo server, with simulated touches, receiver, compass,
 * camera and clock. The tests follow the user's tasks: seeing the own position, adjusting the
 * scene, searching for places, opening street pictures, and seeing placemarks that stay complete
 * and current. A test prepares sensors and server faults, opens the screen and lets time pass, and
 * then compares what is drawn, reported or requested. Many waits are tied to time limits of the
 * map, such as the age at which placemarks are loaded again, so changing them can change what a
 * test proves.
 */
#include "../../calibration/tests/SiteRig.h"
#include "AdjustmentCalibrationSliderController.h"
#include "GoogleStreetViewApiClient.h"
#include "MapManager.h"
#include "PhoneClock.h"
#include "PlacemarkOperationsApi.h"
#include "PositionAccuracyManager.h"
#include "Templates.h"

namespace plom {
namespace {

// Marker() puts this path before the name of an object such as the position marker or the pin.
constexpr const char* CONTAINERS_PATH = "MapMask/Transformer/Map/Containers/";

class MapScreenTest : public SiteTest {
 protected:
  using SiteTest::SiteTest;
  // Sets the calibration state and the origin before it builds the screen, so that the map opens
  // with them. The listeners keep what the map reports. The list of adjustments is not cleared
  // when a test opens the map again, so its size counts the reports of the whole test.
  void OpenMap(bool isCalibrated) {
    // Makes the downloads of the map's pictures fail: the tests don't need them, and drawing them takes long.
    Server.AddFault({.Path = "/tiles/", .Status = 404});
    Session->SetProperty("FirstCalibrationMade", isCalibrated);
    if (isCalibrated) Location->UpdateOriginLocation(Site);
    Screen = Instantiate(BuildMapScreen, "Map");
    Map = Screen->Get<MapManager>();
    Map->LoadMap();
    Map->OnUserPositionChanged.AddListener(&*RoutineHost, [this](const GeoCoordinate& place, float rotationDegrees) {
      ReportedAdjustments.emplace_back(place, rotationDegrees);
    });
    Map->OnStreetViewRequested.AddListener(&*RoutineHost,
                                           [this](const GeoCoordinate& place) { RequestedPicturePosition = place; });
    Wait(1);
  }
  // Opens a calibrated map in the street view state, and waits until the first picture of the
  // coverage is there and others have had time to follow.
  void OpenStreetView() {
    OpenMap(true);
    Click("Toolbar/Bubble/StreetView");
    const SceneObject& coveragePictures = *Map->AdditionalDataContainer;
    ASSERT_TRUE(Rig.RunUntil([&] { return !coveragePictures.Children().empty(); }, 30));
    Wait(2);
  }
  // The argument includes inactive objects, so this also works while the map is hidden.
  MapPlacemarkProvider& PlacemarkProvider() const { return *Screen->GetInChildren<MapPlacemarkProvider>(true); }
  const IMapPositionController& PositionController() const { return *PlacemarkProvider().MapPositionController; }
  GeoCoordinate ViewCentre() const { return PositionController().GetCurrentGeoCoordinates(); }
  SceneObject& Marker(const std::string& name) const { return Part(CONTAINERS_PATH + name); }
  static Vector2 CentrePixelOf(SceneObject& part) {
    PaintCanvases();  // computes the positions of widgets in lists
    return Vector2(part.ToWorld({RectOf(part).LocalRectangle().Centre(), 0}));
  }
  // Returns the positions of all visible placemarks by title. A placemark that several tiles draw is listed once.
  std::map<std::string, GeoCoordinate> VisiblePositions() const {
    // The positions are computed back from the drawn objects and not read from the records. A
    // marker that is drawn at a wrong or old place is therefore noticed.
    std::map<std::string, GeoCoordinate> positions;
    for (const PlacemarkController* placemark : Screen->GetAllInChildren<PlacemarkController>(false))
      positions[placemark->PlacemarkViewModel->Title] =
          PositionController().LocalToGeoCoordinate(Vector2(placemark->Object().LocalPosition()));
    return positions;
  }
  // Also finds placemarks that are hidden, for example those of another zoom level. The result is
  // empty if there is none, and it becomes empty when the object is destroyed, which some tests
  // use to see if an object was replaced.
  Ref<PlacemarkController> FindDrawnPlacemark(std::string_view title) const {
    for (PlacemarkController* placemark : Screen->GetAllInChildren<PlacemarkController>(true))
      if (placemark->PlacemarkViewModel->Title == title) return placemark;
    return {};
  }
  bool WaitForPlacemark(std::string_view title) {
    return Rig.RunUntil([&] { return static_cast<bool>(FindDrawnPlacemark(title)); }, 100);
  }
  // Reopens the map after this pause and gives it 3 s to load. The tests use 40 s to make the
  // placemarks old enough for a reload, and 1 s or 10 s for a pause after which no reload is due.
  void ReopenMapAfter(double seconds) {
    Map->HideMap();
    Wait(seconds);
    Map->ShowMap();
    Wait(3);
  }
  // Sets the scale directly, waits until the tile provider has changed its level, and then leaves
  // time for the placemarks of the new level.
  void ZoomTo(float mapScale, int zoomLevel) {
    PlacemarkProvider().RectTransformer->ScalingTransform->SetLocalScale(Vector3(mapScale));
    const TileProvider& tileProvider = *Screen->GetInChildren<TileProvider>(true);
    EXPECT_TRUE(Rig.RunUntil([&] { return tileProvider.CurrentZoom() == zoomLevel; }, 10));
    Wait(5);
  }

  // Changes a record on the server, as a colleague does in the office.
  DemoServer::Reply PostRecordChange(const PlacemarkDataViewModel& record, const std::string& pathSuffix,
                                     const std::string& body) {
    // The example record selects the data source and the layer, so the change applies to the same
    // kind of object.
    return Server.SendColleagueRequest("POST",
                                       Format("/companies/acme/teams/north/sources/{0}/layer/{1}/placemarks{2}",
                                              record.DataSourceSlug, record.FeatureLayerConfigurationId, pathSuffix),
                                       body);
  }
  static GeometryDtoPtr PointGeometryAt(const GeoCoordinate& place) {
    return std::make_shared<PointDto>(NewPosition{place.Latitude, place.Longitude, 0});
  }
  // The server gives the new record its title, such as "Hydrant (new 1)". The number counts on
  // across all kinds of records.
  void AddRecord(const PlacemarkDataViewModel& exampleRecord, const GeoCoordinate& place) {
    EXPECT_EQ(
        PostRecordChange(exampleRecord, "", ToJson(NewPlacemarkCreateViewModel{PointGeometryAt(place), {}})).Status,
        200);
  }
  // A number of records that is too large for a single response.
  static constexpr int MANY_RECORDS = 1600;
  void AddManyRecords(const PlacemarkDataViewModel& exampleRecord, const GeoCoordinate& place, double degreesApart) {
    constexpr int RECORDS_PER_ROW = 40;
    // Lays the records out as a grid of 40 × 40 around the place. For example, record 0 is 20
    // steps south and 20 steps west of it, and record 1599 is 19 steps north and 19 steps east.
    // The division must stay an integer division to give the row.
    for (int i = 0; i < MANY_RECORDS; ++i)
      AddRecord(exampleRecord, {place.Latitude + (i / RECORDS_PER_ROW - RECORDS_PER_ROW / 2) * degreesApart,
                                place.Longitude + (i % RECORDS_PER_ROW - RECORDS_PER_ROW / 2) * degreesApart});
  }
  bool HasRequestedPlacemarksAt(const GeoCoordinate& place) const {
    const auto requests = Server.Requests();
    // Looks into the box of each placemark request. Other requests are skipped first, because
    // their bodies have another format.
    return std::ranges::any_of(requests, [&](const DemoServer::Request& request) {
      if (request.Target.find("/placemarks/inbbox") == std::string::npos) return false;
      const auto box = FromJson<PlacemarkSearchInBboxRequest>(request.Body);
      return GeoBoundingBox({box.MinLatitude, box.MinLongitude}, {box.MaxLatitude, box.MaxLongitude}).Contains(place);
    });
  }
  int CountNewHydrants() const {
    const auto shownPositions = VisiblePositions();
    // Counts titles and not objects, so a record that is drawn by several tiles counts once.
    return static_cast<int>(std::ranges::count_if(
        shownPositions, [](const auto& entry) { return entry.first.starts_with("Hydrant (new"); }));
  }
  void MoveRecord(const PlacemarkDataViewModel& record, const GeoCoordinate& place) {
    PostRecordChange(record, "/" + record.Id + "/position", ToJson(EditPositionViewModel{PointGeometryAt(place)}));
  }
  void DeleteRecord(const PlacemarkDataViewModel& record) {
    PostRecordChange(record, "/" + record.Id + "/deletions", "{}");
  }

  // Includes hidden objects on purpose: a layer that was switched off must not leave any objects
  // behind, not even invisible ones.
  std::set<Guid> DrawnLayers() const {
    std::set<Guid> layers;
    for (const PlacemarkController* placemark : Screen->GetAllInChildren<PlacemarkController>(true))
      layers.insert(placemark->PlacemarkViewModel->SceneLayer);
    return layers;
  }

  Ref<MapManager> Map;
  // The user's position, and the scene's rotation in degrees.
  std::vector<std::pair<GeoCoordinate, float>> ReportedAdjustments;
  std::optional<GeoCoordinate> RequestedPicturePosition;
};

// Before the first calibration, the map must show the fix and the compass heading. The tracked position and heading are
// still relative to the place at which the application was started.
TEST_F(MapScreenTest, ShowsUserPositionBeforeFirstCalibration) {
  const GeoCoordinate fixPosition(Site.Latitude + 0.0001, Site.Longitude);
  Compass->Heading = 126;
  CameraObject->SetPosition({3, 1.5f, -2});
  CameraObject->SetEuler({0, 40, 0});
  Wait(0.3);
  Gnss->Fix = Receiver::FixAt(fixPosition, CurrentClock().UtcNow());
  OpenMap(false);
  // The camera's own pose, (3, -2) with a heading of 40°, must not influence the result before the
  // user moves. Position and heading come from the fix and the compass.
  EXPECT_LT(GeoCoordinate::Distance(Location->GetUserLocation(), fixPosition), 0.05);
  EXPECT_NEAR(Location->GetUserRotation(), 126, 0.1);
  EXPECT_LT(glm::length(Marker("PositionMarker").LocalPosition() -
                        Vector3(PositionController().GeoToLocalCoordinates(fixPosition), 0)),
            1);
  // The marker turns counterclockwise for positive angles, but a heading is measured clockwise. A
  // heading of 126° therefore becomes 360 - 126 = 234°.
  EXPECT_NEAR(Marker("PositionMarker").Euler().z, 360 - 126, 0.1);
  CameraObject->SetPosition({3, 1.5f, 8});  // the user walks 10 m, 40° to the left of the camera's heading
  const auto userMovement =
      GpsUtils::GeodeticToEnu(Location->GetUserLocation().Latitude, Location->GetUserLocation().Longitude, 0,
                              fixPosition.Latitude, fixPosition.Longitude, 0);
  // The camera's 40° correspond to 126° on the compass, so the scene's z axis points to 126 - 40 =
  // 86°. The walk along this axis leads 9.98 m to the east and 0.70 m to the north.
  EXPECT_NEAR(userMovement.East, 10 * std::sin(glm::radians(86.0)), 0.05);
  EXPECT_NEAR(userMovement.North, 10 * std::cos(glm::radians(86.0)), 0.05);
}

TEST_F(MapScreenTest, LateFixMovesViewUnlessUserDragged) {
  const GeoCoordinate fixPosition(Site.Latitude + 0.0002, Site.Longitude);
  enum class UserAction { Nothing, Drag, ReopenDuringSearch };
  for (const auto userAction : {UserAction::Nothing, UserAction::Drag, UserAction::ReopenDuringSearch}) {
    SCOPED_TRACE(static_cast<int>(userAction));
    Gnss->Fix = {};
    // The receiver needs 4 s for a fix, but OpenMap() waits for just 1 s. The map thus opens
    // without a fix and must show tiles nevertheless.
    SlowGnss->FixDelaySeconds = 4;
    OpenMap(false);
    EXPECT_FALSE(Screen->GetInChildren<TileProvider>(true)->GetLoadedTiles().empty());
    if (userAction == UserAction::Drag) Drag({200, 400}, {260, 340});
    // Neither a search nor hiding the map may make it forget that it still waits for the first
    // fix.
    if (userAction == UserAction::ReopenDuringSearch) {
      Click("SearchButton");
      Wait(0.2);
      Map->HideMap();
      Rig.RunFrames();
      Map->ShowMap();
    }
    const GeoCoordinate viewCentreBefore = ViewCentre();
    Gnss->Fix = Receiver::FixAt(fixPosition, CurrentClock().UtcNow());
    Wait(5);
    EXPECT_LT(GeoCoordinate::Distance(Location->GetUserLocation(), fixPosition), 0.05);
    // The fix is about 22 m north of the site. The view must jump there, except after a drag,
    // because then the user has chosen what to look at.
    EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), userAction == UserAction::Drag ? viewCentreBefore : fixPosition),
              0.5);
    DestroyNow(Screen);
  }
}

// The user opens the map in the depot and then drives to the site. The marker must follow the user.
TEST_F(MapScreenTest, MarkerFollowsFixesUntilAdjustment) {
  // Delivers a fix and returns its distance from the position that the map shows. A small result
  // means that the map has followed the fix, and a large one that it has ignored it.
  const auto driveAndGetMapError = [&](double degreesNorth) {
    Gnss->Fix = Receiver::FixAt({Site.Latitude + degreesNorth, Site.Longitude}, CurrentClock().UtcNow());
    Gnss->OnNewGnss.Invoke(Gnss->Fix);
    Wait(0.3);
    return GeoCoordinate::Distance(Location->GetUserLocation(), {Gnss->Fix.Latitude, Gnss->Fix.Longitude});
  };
  driveAndGetMapError(0);
  OpenMap(false);
  const GeoCoordinate viewCentreBefore = ViewCentre();
  EXPECT_LT(driveAndGetMapError(0.01), 0.1);
  // The marker has moved by about 1.1 km, but the view stays where it was.
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), viewCentreBefore), 0.1);
  Map->HideMap();
  // The hidden map does not follow the fix, so the error is the whole step of 0.01°, or about 1.1
  // km.
  EXPECT_GT(driveAndGetMapError(0.02), 1000);
  Map->ShowMap();
  Wait(0.3);
  EXPECT_LT(driveAndGetMapError(0.02), 0.1);
  Map->StartAdjustCalibration();
  Wait(0.2);
  // From the start of the adjustment, fixes must not move the user. The step of 0.001° is about
  // 111 m, hence the limit of 100.
  EXPECT_GT(driveAndGetMapError(0.021), 100);
  Drag({200, 400}, {230, 430});
  Click("MapMask/Adjustment/Done");
  Wait(0.2);
  ASSERT_EQ(ReportedAdjustments.size(), 1u);
  EXPECT_GT(driveAndGetMapError(0.021), 100);
  Map->HideMap();
  Map->ShowMap();
  // The user's own correction has to outlast reopening the map, which also centres the view on the
  // corrected position.
  EXPECT_GT(driveAndGetMapError(0.021), 100);
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), Location->GetUserLocation()), 0.1);
}

TEST_F(MapScreenTest, AdjustmentMovesAndRotatesScene) {
  OpenMap(true);
  // Opening the map repeatedly must not connect its buttons more than once. Otherwise one tap on
  // Done would report several adjustments below.
  for (int i = 0; i < 2; ++i) Map->HideMap(), Rig.RunFrames(), Map->ShowMap(), Rig.RunFrames();
  const auto userHeading = static_cast<float>(Location->GetUserRotation());
  Map->StartAdjustCalibration();
  Wait(0.2);
  Map->ShowMapControls();  // called when a menu closes; must not show the toolbar yet
  EXPECT_FALSE(Part("Toolbar").IsActive());
  // The slider takes an absolute heading. Only the difference from the user's present heading,
  // here 15°, is to be reported as the rotation of the scene.
  Part("MapMask/Adjustment").GetInChildren<AdjustmentCalibrationSliderController>()->SetSliderValue(userHeading + 15);
  Drag({200, 400}, {230, 430});
  const GeoCoordinate mapCentre = ViewCentre();
  EXPECT_GT(GeoCoordinate::Distance(mapCentre, Site), 1);
  Click("MapMask/Adjustment/Done");
  Wait(0.2);
  ASSERT_EQ(ReportedAdjustments.size(), 1u);
  EXPECT_LT(GeoCoordinate::Distance(ReportedAdjustments[0].first, mapCentre), 0.01);
  // Angles that differ by full turns are equal here: std::remainder() turns both 375 and -345 into
  // 15.
  EXPECT_NEAR(std::remainder(ReportedAdjustments[0].second, 360), 15, 0.01);
  EXPECT_TRUE(Part("Toolbar").IsActive());
}

TEST_F(MapScreenTest, EachShortFastDragMovesMap) {
  OpenMap(true);
  ASSERT_TRUE(Rig.RunUntil([&] { return PlacemarkProvider().PointPlacemarkContainer->Children().size() > 20; }, 30));
  Map->StartAdjustCalibration();
  Wait(0.5);
  // Press and release follow each other without a movement between them, so the whole way of 20
  // pixels is known only when the finger is lifted.
  const auto dragMap = [&] {
    Rig.Press({200, 400});
    Rig.Release({220, 400});
  };
  const GeoCoordinate viewCentreBefore = ViewCentre();
  dragMap();
  const double singleDragDistance = GeoCoordinate::Distance(viewCentreBefore, ViewCentre());
  for (int i = 1; i < 8; ++i) dragMap();
  EXPECT_GT(singleDragDistance, 1);
  // Eight equal drags must add up to eight times the first. The tolerance is a tenth of one drag,
  // so a single lost or doubled drag makes the test fail.
  EXPECT_NEAR(GeoCoordinate::Distance(viewCentreBefore, ViewCentre()), 8 * singleDragDistance,
              0.1 * singleDragDistance);
}

// The map must not open in the adjustment state: a user who only wants to see the next street would move the scene.
TEST_F(MapScreenTest, ReopeningMapEndsSearchAndAdjustment) {
  OpenMap(true);
  // Goes through three states and, for each, both ways of opening the map. The state is entered
  // directly and is still active when the map is hidden.
  for (const auto& requestMapState :
       {&MapManager::StartAdjustCalibration, &MapManager::SearchButtonClicked, &MapManager::StreetViewButtonClicked}) {
    for (const auto& openMap : {&MapManager::ShowMap, &MapManager::LoadMap}) {  // only LoadMap() creates a new map
      ((*Map).*requestMapState)();
      Map->HideMap();
      Wait(1);
      ((*Map).*openMap)();
      Wait(1);
      EXPECT_EQ(Map->CurrentState(), MapState::Default);
    }
  }
}

// The user walks 10 m and turns by 40° during the adjustment. This must not change the correction of the scene.
TEST_F(MapScreenTest, WalkingDoesNotChangeAdjustment) {
  for (const float sliderRotation : {0.0f, 15.0f}) {
    SCOPED_TRACE(sliderRotation);
    OpenMap(true);
    const auto userHeading = static_cast<float>(Location->GetUserRotation());
    Map->StartAdjustCalibration();
    Wait(0.2);
    if (sliderRotation != 0)
      Part("MapMask/Adjustment")
          .GetInChildren<AdjustmentCalibrationSliderController>()
          ->SetSliderValue(userHeading + sliderRotation);
    // The walk is the diagonal of 6 m and 8 m, which is 10 m.
    CameraObject->Translate({6, 0, 8});
    CameraObject->SetEuler({0, CameraObject->Euler().y + 40, 0});
    Click("MapMask/Adjustment/Done");
    Wait(0.2);
    // Without a change by the user there is nothing to report, even though the user has walked.
    // The second pass then finds exactly one report, because the first has left none.
    ASSERT_EQ(ReportedAdjustments.size(), sliderRotation == 0 ? 0u : 1u);
    if (sliderRotation != 0) {
      // The reported position includes the walk, and the rotation is the slider's 15° and not 15 +
      // 40 = 55°.
      EXPECT_LT(GeoCoordinate::Distance(ReportedAdjustments[0].first, Location->GetUserLocation()), 0.01);
      EXPECT_NEAR(ReportedAdjustments[0].second, sliderRotation, 0.01);
    }
    DestroyNow(Screen);
  }
}

// While tracking is lost, the app cannot measure how far the user walks, and must discard the adjustment.
TEST_F(MapScreenTest, DiscardsAdjustmentIfTrackingWasLost) {
  // The cast gives access to the tracking state, which the test changes while the adjustment is
  // running.
  auto& testAr = dynamic_cast<TestAr&>(*CurrentPhone().Ar);
  OpenMap(true);
  const GeoCoordinate mapCentre = ViewCentre();
  const auto userHeading = static_cast<float>(Location->GetUserRotation());
  // First, tracking is still lost when the user taps Done. Then it has returned before the tap,
  // but the walk in between is unknown, so the adjustment is discarded with a different message.
  for (const bool hasTrackingReturned : {false, true}) {
    testAr.TrackingState = ArTrackingState::Limited;
    Wait(0.2);
    Map->StartAdjustCalibration();
    Wait(0.2);
    Part("MapMask/Adjustment").GetInChildren<AdjustmentCalibrationSliderController>()->SetSliderValue(userHeading + 15);
    Drag({200, 400}, {230, 430});
    if (hasTrackingReturned) testAr.TrackingState = ArTrackingState::SessionTracking;
    Wait(0.2);
    Click("MapMask/Adjustment/Done");
    Wait(0.2);
    EXPECT_TRUE(ReportedAdjustments.empty());
    EXPECT_EQ(Toasts->Texts.back(), Localise(hasTrackingReturned ? "SystemMessages/does_not_count_as_lost_meanwhile"
                                                                 : "SystemMessages/does_not_count_while_lost"));
    // The map must also undo the drag and the rotation that it showed during the adjustment.
    EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), mapCentre), 0.01);
    EXPECT_NEAR(std::remainder(Marker("PositionMarker").Euler().z, 360), 0, 0.1);
  }
}

// The user drives to another site while the phone is locked. The receiver then reports the new position, but the scene
// is still at the old site.
TEST_F(MapScreenTest, AdjustmentMovesSceneToUsersNewSite) {
  auto& accuracyManager = SceneObject::Create("Accuracy")->Add<PositionAccuracyManager>();
  accuracyManager.SetEnabled(false);  // only the test decides if the position is reliable
  accuracyManager.MarkPositionReliable();
  OpenMap(true);
  const GeoCoordinate nextSite(Site.Latitude + 0.03, Site.Longitude + 0.01);
  Gnss->Fix = Receiver::FixAt(nextSite, CurrentClock().UtcNow(), 5);
  Wait(0.3);
  const auto markerPosition = [this] {
    return PositionController().LocalToGeoCoordinate(Vector2(Marker("PositionMarker").LocalPosition()));
  };
  // While the scene counts as reliable, the marker follows the tracked position at the old site
  // and ignores the distant fix.
  EXPECT_LT(GeoCoordinate::Distance(markerPosition(), Site), 0.1);
  // From here on, the marker takes its position from the fix and its direction from the compass.
  accuracyManager.MarkSceneUncertain();
  Compass->Heading = 126;
  Wait(0.3);
  EXPECT_LT(GeoCoordinate::Distance(markerPosition(), nextSite), 1);
  EXPECT_NEAR(Marker("PositionMarker").Euler().z, 360 - 126, 0.1);
  Click("Toolbar/UserPositionButton");
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), nextSite), 0.1);

  auto& adjustmentSlider = *Part("MapMask/Adjustment").GetInChildren<AdjustmentCalibrationSliderController>(true);
  // The pass that only rotates the map must come first, because the pass that moves it makes the
  // position certain.
  for (const bool isMapMoved : {false, true}) {
    Map->StartAdjustCalibration();
    Wait(0.2);
    EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), nextSite), 0.1);
    isMapMoved ? Drag({200, 400}, {230, 430}) : adjustmentSlider.SetSliderValue(126 + 15);
    const GeoCoordinate mapCentre = ViewCentre();
    Click("MapMask/Adjustment/Done");
    Wait(0.2);
    EXPECT_LT(GeoCoordinate::Distance(ReportedAdjustments.back().first, mapCentre), 0.1);
    // The user's heading is 0° in the scene, but 126 + 15° on the rotated map. The scene must rotate by the difference.
    EXPECT_NEAR(ReportedAdjustments.back().second, isMapMoved ? 0 : 126 + 15, 0.01);
    // Turning the slider says nothing about the place, so the position stays uncertain. Dragging
    // the map confirms the place.
    EXPECT_EQ(accuracyManager.IsPositionUncertain(), !isMapMoved);
  }
  EXPECT_EQ(ReportedAdjustments.size(), 2u);
}

// During the adjustment, a fix moves the scene, and the compass rotates the scene. The end of the adjustment must not
// apply these corrections again.
TEST_F(MapScreenTest, AdjustmentDoesNotRepeatAutomaticCorrections) {
  auto& accuracyManager = SceneObject::Create("Accuracy")->Add<PositionAccuracyManager>();
  accuracyManager.SetEnabled(false);  // only the test decides if the position is reliable
  const GeoCoordinate newFixPosition(Site.Latitude + 0.0003, Site.Longitude);
  Compass->Heading = 126;
  for (const bool isMapMoved : {false, true}) {
    SCOPED_TRACE(isMapMoved);
    // Turns and moves the scene back to its start, as the previous pass has rotated it by 120° and
    // moved it.
    Scene->RotateSceneRootAround(Vector3(0), UP, -Scene->GetSceneRootRotation());
    Scene->SetSceneRootHorizontalPosition(Vector3(0));
    accuracyManager.MarkSceneReliable();
    OpenMap(true);
    accuracyManager.MarkSceneUncertain();
    Gnss->Fix = Receiver::FixAt(newFixPosition, CurrentClock().UtcNow());
    Map->StartAdjustCalibration();
    Wait(0.2);
    // Plays the part of the compass and the receiver, which correct the scene while the user is
    // still adjusting.
    Scene->RotateSceneRoot(120);
    Scene->TranslateSceneRoot(newFixPosition, false);
    accuracyManager.MarkPositionReliable();
    Part("MapMask/Adjustment").GetInChildren<AdjustmentCalibrationSliderController>()->SetSliderValue(126 + 15);
    if (isMapMoved) Drag({200, 400}, {230, 430});
    const GeoCoordinate mapCentre = ViewCentre();
    // Without a drag, the view is centred on the fix. This also shows that the drag in the second
    // pass has had an effect.
    EXPECT_EQ(GeoCoordinate::Distance(mapCentre, newFixPosition) > 0.1, isMapMoved);
    Click("MapMask/Adjustment/Done");
    Wait(0.2);
    EXPECT_LT(GeoCoordinate::Distance(ReportedAdjustments.back().first, mapCentre), 0.1);
    // The slider asks for 141°, and the scene has already turned by 120°, so 21° are left. A
    // report of 141° would apply the compass correction twice.
    EXPECT_NEAR(ReportedAdjustments.back().second, 126 + 15 - 120, 0.01);
    DestroyNow(Screen);
  }
  EXPECT_EQ(ReportedAdjustments.size(), 2u);
}

TEST_F(MapScreenTest, ShowsSelectedSearchResult) {
  OpenMap(true);
  Click("SearchButton");
  Wait(0.2);
  const LocationSearchController& searchController = *Map->LocationSearchController;
  const auto resultRows = [&] { return searchController.FoundPlacesList->GetAllInChildren<LocationVariant>(true); };
  // The fault is used up by the first request. The first text therefore shows a failed search, and
  // the second one a search that finds nothing.
  Server.AddFault({.Path = "findplacefromtext", .Status = 500, .Times = 1});
  for (const char* searchText : {"street", "nowhere"}) {
    searchController.InputField->SetText(searchText);
    Wait(0.5);
    EXPECT_TRUE(resultRows().empty()) << searchText;
  }
  searchController.InputField->SetText("demo");
  Wait(0.5);
  ASSERT_EQ(resultRows().size(), 3u);
  const CandidateViewModel selectedPlace = resultRows()[1]->Candidate();
  const int requestCount = RequestCount("findplacefromtext");
  const Vector2 rowPixel = CentrePixelOf(resultRows()[1]->Object());
  // Holds the finger on the row for a while. The press takes the focus from the search field, and
  // if the list closed at once, the release would miss the row.
  Rig.Press(rowPixel);
  Wait(0.3);
  // The list must stay open although the search field has lost the focus.
  EXPECT_TRUE(searchController.VariantBackground->IsActive());
  Rig.Release(rowPixel);
  Wait(0.3);
  const GeoCoordinate selectedPosition(selectedPlace.Geometry.Location.Latitude,
                                       selectedPlace.Geometry.Location.Longitude);
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), selectedPosition), 0.1);
  EXPECT_TRUE(Marker("PositionPin").IsActive());
  EXPECT_EQ(searchController.SelectedPlaceBar->GetInChildren<TextGraphic>()->Text(), selectedPlace.FormattedAddress);
  // Taking over the selected place must not start another search for its name.
  EXPECT_EQ(RequestCount("findplacefromtext"), requestCount);

  // The pin shows the name of its place unless the search bar shows it.
  const auto visiblePinName = [&] {
    const auto* nameLabel = Marker("PositionPin").GetInChildren<TextGraphic>();
    return nameLabel ? nameLabel->Text() : "";
  };
  EXPECT_EQ(visiblePinName(), "");
  // Tapping the selected place leads back to the text field. The bar no longer shows the name, so
  // the pin has to.
  searchController.SelectedPlaceBar->FindChild("Place")->Get<Button>()->Click();
  searchController.InputField->SetText("nowhere");
  Wait(0.5);
  EXPECT_EQ(visiblePinName(), selectedPlace.FormattedAddress);

  Click("Toolbar/UserPositionButton");
  Wait(0.2);
  // The button ends the search and moves the view to the user, but the pin and its name stay on
  // the map.
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), Site), 0.1);
  EXPECT_TRUE(Part("SearchButton").IsActive());
  EXPECT_EQ(visiblePinName(), selectedPlace.FormattedAddress);
}

// The user has moved the map to a street. After a change of the provider, the new map must show the same street.
TEST_F(MapScreenTest, ChangingMapProviderKeepsView) {
  OpenMap(true);
  Drag({200, 400}, {260, 460});
  Wait(1);
  const GeoCoordinate mapCentre = ViewCentre();
  EXPECT_GT(GeoCoordinate::Distance(mapCentre, Site), 1);
  Map->SetMapProvider(MapProvider::Street);
  Map->LoadMap();
  // The map was still open, so the new one takes over its centre.
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), mapCentre), 0.1);
  Map->HideMap();
  Map->LoadMap();
  // After it was hidden, loading the map starts at the user's position again instead of the place
  // of the last drag.
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), Site), 0.1);
}

TEST_F(MapScreenTest, SearchResultsStayUntilUserTapsElsewhere) {
  OpenMap(true);
  Click("SearchButton");
  Wait(0.2);
  const LocationSearchController& searchController = *Map->LocationSearchController;
  searchController.InputField->SetText("demo");
  Wait(0.5);
  // Enter takes the focus from the field, as when the user closes the keyboard. This alone must
  // not close the list.
  Rig.Type({.Special = KeyInput::Key::Enter});
  Rig.RunInputFrame();
  ASSERT_FALSE(searchController.InputField->IsFocused());
  EXPECT_TRUE(searchController.FoundPlacesList->IsActive());
  const Vector2 mapPixel = ScreenSize() * Vector2(0.5f, 0.3f);
  Rig.Tap(mapPixel);
  EXPECT_FALSE(searchController.FoundPlacesList->IsActive());
  // The results are still there, so tapping the field shows them again without new input.
  Rig.Tap(CentrePixelOf(searchController.InputField->Object()));
  EXPECT_TRUE(searchController.FoundPlacesList->IsActive());
}

TEST_F(MapScreenTest, TappingAnotherButtonEndsEmptySearch) {
  OpenMap(true);
  Click("SearchButton");
  Wait(0.2);
  Rig.Tap(CentrePixelOf(Part("Toolbar/UserPositionButton")));
  Wait(0.3);
  EXPECT_TRUE(Part("SearchButton").IsActive());
  // One tap both ends the search and presses the button. The log shows if one of these events
  // arrived in a state that does not accept it.
  EXPECT_THAT(TakeLogTexts(), testing::Not(testing::Contains(testing::HasSubstr("can't handle event"))));
}

// During a search, the user taps a placemark, and a card opens over the map. The end of the search must not show the
// search button.
TEST_F(MapScreenTest, SearchButtonStaysHiddenBehindCard) {
  OpenMap(true);
  Click("SearchButton");
  Wait(0.2);
  // This is what happens when a card opens. It also ends the search, which would normally bring
  // the search button back.
  Map->HideMapControls();
  Wait(0.3);
  EXPECT_FALSE(Part("SearchButton").IsActive());
  Map->ShowMapControls();
  EXPECT_TRUE(Part("SearchButton").IsActive());
}

TEST_F(MapScreenTest, SearchResumesAfterMenuCloses) {
  OpenMap(true);
  Click("SearchButton");
  Wait(0.2);
  const LocationSearchController& searchController = *Map->LocationSearchController;
  // The search fails at first. The server recovers while the controls are hidden, so the results
  // can come only from a search that goes on after they are shown again.
  Server.AddFault({.Path = "findplacefromtext", .Status = 503});
  searchController.InputField->SetText("demo");
  searchController.InputField->Unfocus();
  Wait(1);
  Map->HideMapControls();
  Server.ClearFaults();
  Wait(1);
  Map->ShowMapControls();
  EXPECT_TRUE(Rig.RunUntil([&] { return !searchController.FoundPlacesList->Children().empty(); }, 10));
}

// On a slow network, the user closes the keyboard before the response arrives. The results must still appear.
TEST_F(MapScreenTest, ShowsSearchResultsAfterKeyboardCloses) {
  OpenMap(true);
  Click("SearchButton");
  Wait(0.2);
  const LocationSearchController& searchController = *Map->LocationSearchController;
  searchController.InputField->SetText("demo");
  searchController.InputField->Unfocus();
  Wait(0.5);
  ASSERT_FALSE(searchController.FoundPlacesList->Children().empty());
  EXPECT_TRUE(searchController.FoundPlacesList->IsActive());
}

TEST_F(MapScreenTest, RetriesSearchUnlessRefused) {
  OpenMap(true);
  Click("SearchButton");
  Wait(0.2);
  const LocationSearchController& searchController = *Map->LocationSearchController;
  Server.AddFault({.Path = "findplacefromtext", .Status = 403});
  searchController.InputField->SetText("refused");
  Wait(10);
  // A refusal would be repeated with the same result, so in 10 s there must be no second request.
  EXPECT_EQ(RequestCount("findplacefromtext"), 1);
  // Status 0 goes with a response that is cut off, and 502 is an error of a gateway. Both may
  // pass, so the search must be repeated. The texts differ, so that the second pass really starts
  // a new search.
  for (const auto& [searchText, gatewayStatus] : {std::pair("demo", 0), {"demo town", 502}}) {
    Server.ClearFaults();
    Server.AddFault({.Path = "findplacefromtext", .Status = gatewayStatus, .IsResponseCut = gatewayStatus == 0});
    searchController.InputField->SetText(searchText);
    Wait(5);
    EXPECT_TRUE(searchController.FoundPlacesList->Children().empty());
    Server.ClearFaults();
    EXPECT_TRUE(Rig.RunUntil([&] { return !searchController.FoundPlacesList->Children().empty(); }, 10));
  }
}

// To show a place more than 5 km away, the map is created again.
TEST_F(MapScreenTest, PinKeepsPositionOnRecreatedMap) {
  OpenMap(true);
  Click("SearchButton");
  Wait(0.2);
  const GeoCoordinate pinnedPlace(Site.Latitude + 0.3, Site.Longitude);
  // The place is about 33 km away, far beyond the 5 km, and so is the way back. The map is created
  // twice, and the pin needs a new local position each time.
  Map->LocationSearchController->LocationSelected.Invoke(pinnedPlace);
  const auto pinPosition = [this] {
    // The position controller is fetched anew with each call, because local coordinates have a
    // meaning only together with the map for which they were made.
    return PositionController().LocalToGeoCoordinate(Vector2(Marker("PositionPin").LocalPosition()));
  };
  EXPECT_LT(GeoCoordinate::Distance(pinPosition(), pinnedPlace), 1);
  Click("Toolbar/UserPositionButton");
  Wait(0.2);
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), Site), 0.1);
  EXPECT_LT(GeoCoordinate::Distance(pinPosition(), pinnedPlace), 1);
}

struct SlowNetworkTest : MapScreenTest {
  SlowNetworkTest() : MapScreenTest(0.3) {}  // the clock waits at most 0.3 s for a response
};

// At most four tiles are requested at a time. Requests for tiles that are no longer in view are stopped.
TEST_F(SlowNetworkTest, RequestsFourTilesAtATime) {
  OpenMap(true);
  // At this small scale many tiles are in view, so the limit of four is reached. Their requests
  // have to be finished before the fault is added.
  ZoomTo(0.3f, 16);
  Wait(20);
  Server.AddFault({.Path = "/placemarks/inbbox", .DelaySeconds = 1000});
  for (const int placeNumber : {1, 2}) {
    Map->LocationSearchController->LocationSelected.Invoke({Site.Latitude + placeNumber * 0.2, Site.Longitude});
    Wait(3);
    // The first four requests get no answer and fill all places. At the second location, four more
    // can start only if the first ones were stopped, which makes 8 in total.
    EXPECT_EQ(Server.DelayedRequestCount(), 4 * placeNumber);  // the server also counts stopped requests
  }
}

// The nearest street picture may be some metres from the tap. Pipes must be drawn as seen from the picture's position.
TEST_F(MapScreenTest, StreetViewOpensAtPicturePosition) {
  OpenStreetView();
  const Vector2 tappedPixel = ScreenSize() / 2.0f + Vector2(20, 10);
  const GeoCoordinate tappedPosition = PositionController().LocalToGeoCoordinate(
      Vector2(PlacemarkProvider().RectTransformer->TranslationTransform->ToLocal({tappedPixel, 0})));
  Rig.Tap(tappedPixel);
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestedPicturePosition.has_value(); }, 10));
  // Asks the server directly for the picture nearest to the tap, to have a value for comparison
  // that does not come from the map.
  const GoogleStreetViewApiClient streetClient("key", SessionProperties());
  const LocationViewModel picturePosition =
      Run(streetClient.GetStreetViewImageryMetadata(tappedPosition.Latitude, tappedPosition.Longitude))
          .Result()
          .Location;
  // Shows that the tap and the picture are really apart. Otherwise the next check would also pass
  // if the map reported the tapped position.
  EXPECT_GT(GeoCoordinate::Distance(tappedPosition, *RequestedPicturePosition), 1);
  EXPECT_LT(GeoCoordinate::Distance({picturePosition.Latitude, picturePosition.Longitude}, *RequestedPicturePosition),
            0.01);
}

TEST_F(SlowNetworkTest, OpensStreetPictureAfterLateResponse) {
  OpenStreetView();
  Server.AddFault({.Path = "/streetview/metadata", .DelaySeconds = 1000});
  Rig.Tap({210, 410});
  ASSERT_TRUE(Rig.RunUntil([this] { return Server.DelayedRequestCount() == 1; }));
  // Street view normally ends after about 20 s without a touch. A request that is still running
  // must prevent this.
  Wait(30);
  Server.ClearFaults();
  for (int tryCount = 0; tryCount < 20 && !RequestedPicturePosition; ++tryCount) {
    const auto clockPause = Rig.Clock().PauseWhileBusy();  // the simulated clock waits for the response
    Wait(0.1);
  }
  EXPECT_TRUE(RequestedPicturePosition);
}

TEST_F(SlowNetworkTest, LeavingStreetViewDiscardsLateResponse) {
  OpenStreetView();
  Server.AddFault({.Path = "/streetview/metadata", .DelaySeconds = 20});
  Rig.Tap({210, 410});
  ASSERT_TRUE(Rig.RunUntil([this] { return Server.DelayedRequestCount() == 1; }));
  // The same button leaves street view while the request is still unanswered.
  Click("Toolbar/Bubble/StreetView");
  Wait(0.5);
  Server.ClearFaults();
  // Waits for the response to a second request, which arrives after the delayed response.
  const GoogleStreetViewApiClient laterClient(AppSettings::Instance().GoogleApiKey, SessionProperties());
  Run(laterClient.GetStreetViewImageryMetadata(Site.Latitude, Site.Longitude)).Result();
  Wait(0.1);
  EXPECT_EQ(Map->CurrentState(), MapState::Default);
  EXPECT_FALSE(RequestedPicturePosition);

  Server.ClearFaults();
  Server.AddFault({.Path = "/streetview/metadata", .Status = 500});
  Click("Toolbar/Bubble/StreetView");
  Wait(1);
  Rig.Tap({210, 410});
  Wait(1);
  // After the failure of the later tap there is exactly one message. The response that was
  // discarded before must not have caused one.
  EXPECT_EQ(Toasts->Texts, std::vector{Localise("SystemMessages/did_not_work")});
}

TEST_F(MapScreenTest, StreetViewStaysWhileUserDragsMap) {
  OpenMap(true);
  Click("Toolbar/Bubble/StreetView");
  for (int i = 0; i < 5; ++i) {
    Wait(6);
    // Five pauses of 6 s make 30 s, more than the time after which street view ends. It stays open
    // because each drag starts this time anew.
    Drag({200, 400}, {230, 430});
  }
  EXPECT_EQ(Map->CurrentState(), MapState::StreetView);
  Wait(21);
  EXPECT_EQ(Map->CurrentState(), MapState::Default);
}

TEST_F(MapScreenTest, UpdatesTextsWhenLanguageChanges) {
  OpenMap(true);
  const auto& placeholder = *Screen->GetInChildren<InputField>(true)->Placeholder;
  const std::string englishText = placeholder.Text();
  SetLanguage("de");
  EXPECT_EQ(placeholder.Text(), Localise("Map/search"));
  EXPECT_NE(placeholder.Text(), englishText);
  // Sets the language back, so that texts compared later are in English again.
  SetLanguage("en");
}

TEST_F(MapScreenTest, ShowsStreetCoverageOnlyInStreetView) {
  OpenMap(true);
  const SceneObject& coveragePictures = *Map->AdditionalDataContainer;
  Click("Toolbar/Bubble/StreetView");
  const auto& tileProvider = *Screen->GetInChildren<TileProvider>(true);
  // Waits until there is at least one coverage picture for each sharp tile.
  ASSERT_TRUE(
      Rig.RunUntil([&] { return coveragePictures.Children().size() >= tileProvider.GetLoadedTiles().size(); }, 30));
  EXPECT_TRUE(coveragePictures.IsActive());
  Rig.Tap({210, 410});
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestedPicturePosition.has_value(); }, 10));
  EXPECT_LT(GeoCoordinate::Distance(*RequestedPicturePosition, ViewCentre()), 10);
  Map->HideMap();
  Map->ShowMap();
  Wait(0.5);
  EXPECT_EQ(Map->CurrentState(), MapState::Default);
  EXPECT_FALSE(coveragePictures.IsActive());

  const std::size_t pictureCountBefore = coveragePictures.Children().size();
  // At this scale the map uses level 19, so street view has to load new pictures. The older ones
  // stay in the container but must be hidden. The names start with the zoom level, which tells
  // them apart.
  PlacemarkProvider().RectTransformer->ScalingTransform->SetLocalScale(Vector3(8));
  Wait(2);
  Click("Toolbar/Bubble/StreetView");
  ASSERT_TRUE(Rig.RunUntil([&] { return coveragePictures.Children().size() > pictureCountBefore; }, 30));
  for (const SceneObject* coveragePicture : coveragePictures.Children())
    EXPECT_EQ(coveragePicture->IsActive(), coveragePicture->Name().starts_with("19-")) << coveragePicture->Name();

  Map->LoadMap();
  Rig.RunFrames();
  // A new map must not keep the pictures of the old one.
  EXPECT_TRUE(coveragePictures.Children().empty());
}

TEST_F(MapScreenTest, DrawsNoInactiveLayersOrRemovedTiles) {
  OpenMap(true);
  ASSERT_TRUE(Rig.RunUntil([&] { return DrawnLayers().size() == 4; }, 30));
  auto& layersManager = SingletonOf<ISceneLayersManager>();
  const std::vector<Guid> allLayers = layersManager.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {allLayers.front()});
  Wait(0.2);
  EXPECT_EQ(DrawnLayers(), std::set<Guid>{allLayers.front()});

  layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  // Deactivates all layers but one before the others are drawn.
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {allLayers.front()});
  Wait(0.5);
  EXPECT_EQ(DrawnLayers(), std::set<Guid>{allLayers.front()});

  // The user moves the map away while the layers are loading. The removed tiles must not draw anything.
  layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  // The place is about 33 km away and has no records, so whatever is still drawn there comes from
  // the removed tiles.
  Map->LocationSearchController->LocationSelected.Invoke({Site.Latitude + 0.3, Site.Longitude});
  Wait(5);
  EXPECT_TRUE(DrawnLayers().empty());
}

// After a change of the zoom level, only the new level's placemarks may be visible. The others stay cached, so that
// going back to the first level sends no request.
TEST_F(MapScreenTest, ZoomingShowsEachPlacemarkOnce) {
  OpenMap(true);
  const SceneObject& pointContainer = *PlacemarkProvider().PointPlacemarkContainer;
  const TileProvider& tileProvider = *Screen->GetInChildren<TileProvider>(true);
  ASSERT_TRUE(Rig.RunUntil([&] { return pointContainer.Children().size() > 20; }, 30));
  // Returns how many visible markers each record has. Comparing these counts shows if markers of
  // two levels are visible at the same time, which would raise them.
  const auto countMarkersAtZoom = [&](float mapScale, int zoomLevel) {
    PlacemarkProvider().RectTransformer->ScalingTransform->SetLocalScale(Vector3(mapScale));
    EXPECT_TRUE(Rig.RunUntil([&] { return tileProvider.CurrentZoom() == zoomLevel; }, 10));
    Wait(5);
    std::map<std::string, int> markerCounts;
    for (const SceneObject* marker : pointContainer.Children())
      if (marker->IsActive()) ++markerCounts[marker->Name()];
    return markerCounts;
  };
  const auto countsAtLevel18 = countMarkersAtZoom(5, 18), countsAtLevel17 = countMarkersAtZoom(2.5f, 17);
  const int requestCount = RequestCount("/placemarks/inbbox");
  // The tiles of level 17 cover a larger area, so they may show additional records but must not
  // lose any.
  EXPECT_GE(countsAtLevel17.size(), countsAtLevel18.size());
  for (const auto& [markerName, markerCount] : countsAtLevel18)
    EXPECT_EQ(countsAtLevel17.at(markerName), markerCount) << markerName;
  // The scale differs from the first one, but belongs to the same level, so the cached markers
  // must appear again.
  EXPECT_EQ(countMarkersAtZoom(5.5f, 18), countsAtLevel18);
  EXPECT_EQ(RequestCount("/placemarks/inbbox"), requestCount);
}

TEST_F(MapScreenTest, ShowsAllPlacemarksOfCrowdedStreet) {
  OpenMap(true);
  ASSERT_TRUE(WaitForPlacemark("Hydrant 4"));
  AddManyRecords(*FindDrawnPlacemark("Hydrant 4")->PlacemarkViewModel, Site, 2.5e-5);
  // After 40 s the tiles are out of date, so the map loads the new records. The next reopening
  // then interrupts the drawing, and no tile may count as current with only a part of its
  // placemarks.
  ReopenMapAfter(40);
  ReopenMapAfter(1);  // while the placemarks are being drawn
  const auto areTilesUpToDate = [this] {
    return std::ranges::none_of(Screen->GetInChildren<TileProvider>(true)->GetLoadedTiles(),
                                [](const Ref<MapTile>& tile) { return tile->ArePlacemarksOutOfDate(); });
  };
  EXPECT_TRUE(Rig.RunUntil(areTilesUpToDate, 30));
  // Messages from before do not matter. From here on, the user must not be told that placemarks
  // are missing.
  Toasts->Texts.clear();
  ZoomTo(2.5f, 17);
  EXPECT_TRUE(Rig.RunUntil([&] { return CountNewHydrants() == MANY_RECORDS; }, 20));
  Wait(1);
  const auto shownPositions = VisiblePositions();
  // The many new records must not push out the ones that were there before, whether lines or
  // points.
  for (const char* title : {"Water main", "Gas main", "Hydrant 4"})
    EXPECT_TRUE(shownPositions.contains(title)) << title;
  EXPECT_TRUE(Toasts->Texts.empty());

  // Too many records for one response: the request for the whole tile succeeds, but those for its parts fail.
  const int requestCount = RequestCount("/placemarks/inbbox");
  PlacemarkProvider().RectTransformer->ScalingTransform->SetLocalScale(Vector3(0.9f));
  // The fault may start only after the first request has been sent, so that the whole tile gets
  // its answer and the parts do not.
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestCount("/placemarks/inbbox") > requestCount; }, 10));
  Server.AddFault({.Path = "/placemarks/inbbox", .Status = 500});
  Wait(5);
  Server.ClearFaults();
  // Leaves time for the retry after the pause. The parts that failed must then be complete without
  // another action by the user.
  Wait(20);
  EXPECT_EQ(CountNewHydrants(), MANY_RECORDS);
}

TEST_F(SlowNetworkTest, DrawsFirstPlacemarksWhileOthersLoad) {
  OpenMap(true);
  ASSERT_TRUE(WaitForPlacemark("Hydrant 4"));
  // The centre of a tile makes the whole grid fall into this tile. In longitude, the grid is 39 ×
  // 0.00001 = 0.00039° wide, and a tile of level 18 has 360 / 2^18 = 0.00137°.
  const GeoCoordinate crowdedPlace = TileId::CoordinateToTileId({Site.Latitude + 0.01, Site.Longitude}, 18).Center();
  AddManyRecords(*FindDrawnPlacemark("Hydrant 4")->PlacemarkViewModel, crowdedPlace, 1e-5);
  Map->LocationSearchController->LocationSelected.Invoke(crowdedPlace);
  ASSERT_TRUE(Rig.RunUntil([&] { return HasRequestedPlacemarksAt(crowdedPlace); }));
  Server.AddFault({.Path = "/placemarks/inbbox", .DelaySeconds = 1000});
  // More than 800 records must be visible although other parts have no answer yet. The check after
  // this one proves that requests are in fact still waiting.
  EXPECT_TRUE(Rig.RunUntil([&] { return CountNewHydrants() > MANY_RECORDS / 2; }, 50));
  EXPECT_GT(Server.DelayedRequestCount(), 0);
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return CountNewHydrants() == MANY_RECORDS; }, 30));
}

// The map still has old tiles of another zoom level. Reopening the map must not reload them while they are hidden.
TEST_F(MapScreenTest, ReopeningMapSoonSendsNoRequest) {
  OpenMap(true);
  ASSERT_TRUE(WaitForPlacemark("Hydrant 4"));
  // Lets the placemarks of level 18 grow old before the map changes to level 17.
  Wait(60);
  ZoomTo(2.5f, 17);
  // This reopening brings level 17 up to date. The hidden tiles of level 18 remain old, and the
  // three quick reopenings must not load them.
  ReopenMapAfter(40);
  const int requestCount = RequestCount("/placemarks/inbbox");
  for (int i = 0; i < 3; ++i) ReopenMapAfter(1);
  EXPECT_EQ(RequestCount("/placemarks/inbbox"), requestCount);
}

// The pause before a retry grows with each failure. Activating a layer must end the pause.
TEST_F(MapScreenTest, ActivatingLayerEndsRetryPause) {
  auto& layersManager = SingletonOf<ISceneLayersManager>();
  const std::vector<Guid> allLayers = layersManager.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {allLayers.front()});
  Server.AddFault({.Path = "/placemarks/inbbox", .Status = 500});
  OpenMap(true);
  // After 200 s of failures, the pause has grown so long that a normal retry would probably not
  // come within the 10 s below.
  Wait(200);
  Server.ClearFaults();
  layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  EXPECT_TRUE(Rig.RunUntil([&] { return DrawnLayers().size() == 4; }, 10));
}

TEST_F(SlowNetworkTest, ReopeningMapRepeatsUnansweredRequests) {
  Server.AddFault({.Path = "/placemarks/inbbox", .DelaySeconds = 1000});
  OpenMap(true);
  Wait(3);
  const int unansweredRequestCount = Server.DelayedRequestCount();
  EXPECT_GT(unansweredRequestCount, 0);
  Map->HideMap();
  Wait(1);
  Map->ShowMap();
  Wait(3);
  // Hiding the map stops the open requests, and showing it sends each one again exactly once, so
  // the count doubles.
  EXPECT_EQ(Server.DelayedRequestCount(), 2 * unansweredRequestCount);
}

// Tiles must expire although the monotonic clock stops during sleep, and the time of day may be set back.
TEST_F(MapScreenTest, ReloadsPlacemarksAfterPhoneSleptOvernight) {
  constexpr double NIGHT_SECONDS = 8 * 3600, DAY_SECONDS = 24 * 3600;
  const auto phoneClock = std::make_shared<PhoneClock>();
  SetCurrentClock(phoneClock);
  OpenMap(true);
  ASSERT_TRUE(WaitForPlacemark("Hydrant 4"));
  Wait(5);
  int nightCount = 0;
  // The clock is right after the first night. After the second, the time of day is a day behind,
  // so the age of the tiles computed from it alone would be negative.
  for (const double secondsAhead : {0.0, -DAY_SECONDS}) {
    Engine::Current().NotifyPause(true);
    AddRecord(*FindDrawnPlacemark("Hydrant 4")->PlacemarkViewModel,
              {Site.Latitude + ++nightCount * 1e-5, Site.Longitude});
    // The night passes without frames, and then the clock is told that its monotonic time stood
    // still meanwhile.
    Rig.AdvanceWithoutFrames(NIGHT_SECONDS);
    phoneClock->SleepWithStoppedTime(NIGHT_SECONDS);
    phoneClock->SetSecondsAhead(secondsAhead);
    Engine::Current().NotifyPause(false);
    Wait(5);
    // Each night adds one record at a place of its own, so the map must show one new hydrant after
    // the first night and two after the second.
    EXPECT_EQ(CountNewHydrants(), nightCount);
  }
}

TEST_F(MapScreenTest, ReloadsPlacemarksIfPhoneSleptWhileMapDrewThem) {
  constexpr double NIGHT_SECONDS = 8 * 3600;
  const auto phoneClock = std::make_shared<PhoneClock>();
  SetCurrentClock(phoneClock);
  OpenMap(true);
  ASSERT_TRUE(WaitForPlacemark("Hydrant 4"));
  const PlacemarkPtr hydrant = FindDrawnPlacemark("Hydrant 4")->PlacemarkViewModel;
  // So many records take a while to draw. The new screen is still busy with them when the phone
  // falls asleep.
  AddManyRecords(*hydrant, Site, 5e-5);
  DestroyNow(Screen);
  OpenMap(true);
  Engine::Current().NotifyPause(true);
  AddRecord(*hydrant, Site);
  Rig.AdvanceWithoutFrames(NIGHT_SECONDS);
  phoneClock->SleepWithStoppedTime(NIGHT_SECONDS);
  Engine::Current().NotifyPause(false);
  Wait(30);
  // The title has the number 1601, as the 1600 records before it were counted, too. It appears
  // only if the map loads again after the sleep, and does not treat the late drawing as fresh
  // data.
  EXPECT_TRUE(VisiblePositions().contains(Format("Hydrant (new {0})", MANY_RECORDS + 1)));
}

TEST_F(MapScreenTest, ZoomingKeepsRecordsOfUnavailableSource) {
  OpenMap(true);
  ASSERT_TRUE(WaitForPlacemark("Hydrant 4"));
  Wait(5);
  Server.DisableDataSource("water");
  // The tiles of levels 17 and 19 are loaded while the source is down. Its records can come only
  // from what the map had loaded before at its first level.
  for (const auto& [mapScale, zoomLevel] : {std::pair(2.5f, 17), {8.f, 19}}) {
    ZoomTo(mapScale, zoomLevel);
    const auto shownPositions = VisiblePositions();
    for (const char* title : {"Water main", "Hydrant 4"})
      EXPECT_TRUE(shownPositions.contains(title)) << title << " " << zoomLevel;
  }
}

// If a data source fails, the map shows no water mains. The user must be told that they are missing.
TEST_F(MapScreenTest, WarnsUntilMissingPlacemarksAreLoaded) {
  const auto isWarningVisible = [this] {
    return std::ranges::any_of(Toasts->PermanentTexts, [](const auto& toast) {
      return toast.second == Localise("SystemMessages/partial_success");
    });
  };
  // With the first fault, a part of the result is missing. With the second one, every search
  // fails. The warning must appear in both cases.
  const std::function<void()> faults[]{[this] { Server.DisableDataSource("water"); },
                                       [this] { Server.AddFault({.Path = "/placemarks/inbbox", .Status = 503}); }};
  for (const auto& causeFault : faults) {
    causeFault();
    OpenMap(true);
    Wait(90);
    EXPECT_FALSE(FindDrawnPlacemark("Water main"));
    EXPECT_TRUE(isWarningVisible());
    Map->HideMap();
    Wait(1);
    // The warning belongs to the map, so it must go when the map is hidden. It returns with the
    // map as long as the placemarks are missing.
    EXPECT_FALSE(isWarningVisible());
    Map->ShowMap();
    Wait(6);
    EXPECT_TRUE(isWarningVisible());
    Server.ClearFaults();
    // The limit is high because the pause between retries grows with each failure. The placemarks
    // and the end of the warning must come together.
    EXPECT_TRUE(Rig.RunUntil([&] { return FindDrawnPlacemark("Water main") && !isWarningVisible(); }, 300));
    DestroyNow(Screen);
  }
}

TEST_F(MapScreenTest, ReopenedMapShowsChangesByColleagues) {
  OpenMap(true);
  ASSERT_TRUE(WaitForPlacemark("Hydrant 3") && WaitForPlacemark("Hydrant 4") && WaitForPlacemark("Hydrant 5") &&
              WaitForPlacemark("Meter box 12"));
  Wait(5);
  const PlacemarkPtr movedHydrant = FindDrawnPlacemark("Hydrant 3")->PlacemarkViewModel;
  const Ref<PlacemarkController> untouchedHydrant = FindDrawnPlacemark("Hydrant 4");
  const GeoCoordinate newHydrantPosition(movedHydrant->Latitude + 0.0001, movedHydrant->Longitude);
  MoveRecord(*movedHydrant, newHydrantPosition);
  DeleteRecord(*FindDrawnPlacemark("Hydrant 5")->PlacemarkViewModel);
  AddRecord(*movedHydrant, Site);
  const int requestCount = RequestCount("/placemarks/inbbox");
  ReopenMapAfter(10);
  // The placemarks are just a few seconds old, so the map shows them again without asking the
  // server.
  EXPECT_EQ(RequestCount("/placemarks/inbbox"), requestCount);

  // One data source is unavailable. Its records may still exist, so they must stay on the map.
  Server.DisableDataSource("water");
  DeleteRecord(*FindDrawnPlacemark("Meter box 12")->PlacemarkViewModel);
  AddRecord(*FindDrawnPlacemark("Meter box 11")->PlacemarkViewModel, Site);
  Toasts->Texts.clear();
  ReopenMapAfter(40);
  auto shownPositions = VisiblePositions();
  EXPECT_GT(RequestCount("/placemarks/inbbox"), requestCount);
  EXPECT_TRUE(shownPositions.contains("Meter box (new 2)"));
  // This record was deleted, and its source answers, as the new meter box shows. Still, a result
  // that lacks one source must not remove it.
  EXPECT_TRUE(shownPositions.contains("Meter box 12"));
  EXPECT_TRUE(shownPositions.contains("Hydrant 5"));

  Server.ClearFaults();
  ReopenMapAfter(40);
  shownPositions = VisiblePositions();
  EXPECT_TRUE(shownPositions.contains("Hydrant (new 1)"));
  EXPECT_LT(GeoCoordinate::Distance(shownPositions["Hydrant 3"], newHydrantPosition), 0.1);
  EXPECT_FALSE(shownPositions.contains("Hydrant 5"));
  EXPECT_FALSE(shownPositions.contains("Meter box 12"));
  // The reload must keep the objects of unchanged records instead of creating all of them again.
  EXPECT_TRUE(untouchedHydrant);
  EXPECT_TRUE(Toasts->Texts.empty());

  // While the map is hidden, the team loses access to all layers but one.
  const Guid remainingLayer = movedHydrant->SceneLayer;
  // No request can succeed now. The forbidden layers must disappear at once, without waiting for
  // an answer of the server.
  Server.AddFault({.Path = "/placemarks/inbbox", .IsResponseCut = true});
  Map->HideMap();
  SingletonOf<ISceneLayersManager>().SetSceneLayerOptions(Company->Id, Company->TeamSlug, {remainingLayer},
                                                          {remainingLayer}, LayersGroup::All);
  Map->ShowMap();
  Wait(1);
  EXPECT_EQ(DrawnLayers(), std::set<Guid>{remainingLayer});
}

TEST_F(MapScreenTest, SelectedMarkerStaysVisibleUntilDeselected) {
  OpenMap(true);
  ASSERT_TRUE(WaitForPlacemark("Hydrant 4"));
  Wait(5);
  auto& placemarkSelector = SingletonOf<IPlacemarkSelector>();
  // Returns the width of the visible marker, or 0 if there is none. It also checks that no second
  // marker of the same record is visible.
  const auto measureMarkerWidth = [&] {
    float markerWidth = 0;
    for (const PlacemarkController* placemark : Screen->GetAllInChildren<PlacemarkController>(false)) {
      if (placemark->PlacemarkViewModel->Title != "Hydrant 4") continue;
      EXPECT_EQ(markerWidth, 0) << "it is shown twice";
      markerWidth = RectOf(placemark->Object()).Size().x;
    }
    return markerWidth;
  };
  const float normalMarkerWidth = measureMarkerWidth();
  const PlacemarkPtr hydrantRecord = FindDrawnPlacemark("Hydrant 4")->PlacemarkViewModel;
  Map->SelectPlacemark(FindDrawnPlacemark("Hydrant 4")->Object());
  EXPECT_EQ(measureMarkerWidth(), 2 * normalMarkerWidth);
  // The other level draws the record with another object, which must take over the highlighting.
  ZoomTo(2.5f, 17);
  EXPECT_EQ(measureMarkerWidth(), 2 * normalMarkerWidth);
  ZoomTo(5.5f, 18);
  EXPECT_EQ(measureMarkerWidth(), 2 * normalMarkerWidth);

  const GeoCoordinate newHydrantPosition(hydrantRecord->Latitude + 0.0001, hydrantRecord->Longitude);
  MoveRecord(*hydrantRecord, newHydrantPosition);
  ReopenMapAfter(40);
  EXPECT_EQ(measureMarkerWidth(), 2 * normalMarkerWidth);
  EXPECT_LT(GeoCoordinate::Distance(VisiblePositions()["Hydrant 4"], newHydrantPosition), 0.1);
  // The place is so far away that the map is created anew, and once more on the way back. The
  // selection has to survive the loss of all markers.
  Map->LocationSearchController->LocationSelected.Invoke({Site.Latitude + 0.3, Site.Longitude});
  Wait(2);
  Click("Toolbar/UserPositionButton");
  Wait(5);
  EXPECT_EQ(measureMarkerWidth(), 2 * normalMarkerWidth);
  EXPECT_LT(GeoCoordinate::Distance(VisiblePositions()["Hydrant 4"], newHydrantPosition), 0.1);

  DeleteRecord(*hydrantRecord);
  ReopenMapAfter(40);
  // The marker stays until the card of the deleted record is closed.
  EXPECT_EQ(measureMarkerWidth(), 2 * normalMarkerWidth);
  placemarkSelector.DeselectPlacemark();
  // With the selection gone, nothing keeps the deleted record on the map any longer.
  EXPECT_EQ(measureMarkerWidth(), 0);
  // The counterpart: deselecting a record that still exists must leave its marker on the map.
  Map->SelectPlacemark(FindDrawnPlacemark("Hydrant 3")->Object());
  placemarkSelector.DeselectPlacemark();
  EXPECT_TRUE(VisiblePositions().contains("Hydrant 3"));
}

TEST_F(MapScreenTest, LoadsActivatedLayerWhenOnlineAgain) {
  auto& layersManager = SingletonOf<ISceneLayersManager>();
  const std::vector<Guid> allLayers = layersManager.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {allLayers.front()});
  OpenMap(true);
  ASSERT_TRUE(Rig.RunUntil([&] { return DrawnLayers() == std::set<Guid>{allLayers.front()}; }, 30));
  Wait(3);
  // Cuts off the responses, as if the phone were offline. The layers are activated during this
  // time and cannot be loaded yet.
  Server.AddFault({.Path = "/placemarks/inbbox", .IsResponseCut = true});
  layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  Wait(5);
  EXPECT_EQ(DrawnLayers(), std::set<Guid>{allLayers.front()});
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return DrawnLayers().size() == 4; }, 30));
}

TEST_F(MapScreenTest, ReloadsLayerAfterUserMovesPlacemark) {
  OpenMap(true);
  const auto findPlacemark = [&](std::string_view title) {
    for (PlacemarkController* placemark : Screen->GetAllInChildren<PlacemarkController>(true))
      if (placemark->PlacemarkViewModel->Title == title) return Ref<PlacemarkController>(placemark);
    return Ref<PlacemarkController>();
  };
  ASSERT_TRUE(Rig.RunUntil([&] { return findPlacemark("Hydrant 3") && findPlacemark("Hydrant 4"); }, 30));
  Wait(3);
  Map->HideMap();
  Rig.RunFrames();
  const Ref<PlacemarkController> hydrant = findPlacemark("Hydrant 3"), neighbour = findPlacemark("Hydrant 4");
  const PlacemarkPtr hydrantRecord = hydrant->PlacemarkViewModel;
  const NewPosition newHydrantPosition{hydrantRecord->Latitude + 0.0001, hydrantRecord->Longitude, 0};
  // Changes the record on the server as the app does after an edit by the user, and not as a
  // colleague.
  EXPECT_FALSE(Run(PlacemarkOperationsApi(Server.Url(), SessionProperties())
                       .EditPosition(
                           {"acme", "north", hydrantRecord->DataSourceSlug, hydrantRecord->FeatureLayerConfigurationId},
                           hydrantRecord->Id, std::make_shared<PointDto>(newHydrantPosition, std::nullopt)))
                   .IsFaulted());
  // Announces the change with a copy of the record that still has the old coordinates. The new
  // position can therefore reach the map only through a reload.
  SingletonOf<IPlacemarksManager>().AddPlacemark(std::make_shared<PlacemarkBaseDataViewModel>(*hydrantRecord), Site);
  // While the map is hidden, the old object stays. It is replaced after the map is shown again.
  EXPECT_TRUE(hydrant);
  Map->ShowMap();
  Wait(3);
  EXPECT_NEAR(findPlacemark("Hydrant 3")->PlacemarkViewModel->Latitude, hydrantRecord->Latitude + 0.0001, 1e-7);
  EXPECT_FALSE(hydrant);
  EXPECT_TRUE(neighbour);  // still the same object, because its record has not changed
}

TEST_F(MapScreenTest, RemovingPlacemarkKeepsOthersWithSameId) {
  OpenMap(true);
  const auto drawnPlacemarks = [&] { return Screen->GetAllInChildren<PlacemarkController>(true); };
  ASSERT_TRUE(Rig.RunUntil([&] { return !drawnPlacemarks().empty(); }, 30));
  // Removes one tile's placemarks while other tiles are being drawn.
  PlacemarkProvider().RemovePlacemarks(TileId(0, 0, 18));
  Wait(5);
  // A marker on which this child can still be found has not received its symbol, so the removal
  // would have disturbed the drawing of other tiles.
  for (const SceneObject* marker : PlacemarkProvider().PointPlacemarkContainer->Children())
    EXPECT_FALSE(marker->FindChild("Center")) << marker->Name() << " has lost its symbol";

  const PlacemarkPtr deletedPlacemark = drawnPlacemarks().front()->PlacemarkViewModel;
  const auto countObjectsWithSameId = [&] {
    return std::ranges::count_if(drawnPlacemarks(), [&](const PlacemarkController* placemark) {
      return placemark->PlacemarkViewModel->Id == deletedPlacemark->Id;
    });
  };
  const auto objectCount = countObjectsWithSameId();
  // Turns the drawn objects into those of a record with the same id in another data source.
  auto& layersManager = SingletonOf<ISceneLayersManager>();
  const std::vector<Guid> allLayers = layersManager.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  for (PlacemarkController* placemark : drawnPlacemarks()) {
    if (placemark->PlacemarkViewModel->Id != deletedPlacemark->Id) continue;
    const auto otherRecord = std::make_shared<PlacemarkBaseDataViewModel>(*deletedPlacemark);
    otherRecord->DataSourceId = Guid::New();
    otherRecord->SceneLayer =
        *std::ranges::find_if(allLayers, [&](const Guid& layer) { return layer != deletedPlacemark->SceneLayer; });
    placemark->PlacemarkViewModel = otherRecord;
  }
  // Switches the record's layer off and on, so that its objects are drawn anew. The changed
  // objects belong to another layer and stay.
  const auto reactivateLayer = [&] {
    std::vector<Guid> otherLayers = allLayers;
    std::erase(otherLayers, deletedPlacemark->SceneLayer);
    layersManager.SetActiveLayersForGroup(LayersGroup::All, otherLayers);
    layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
    Wait(3);
  };
  reactivateLayer();
  // There are now two records with the same id: the changed objects and as many newly drawn ones.
  EXPECT_EQ(countObjectsWithSameId(), 2 * objectCount);
  Map->RemovePlacemark(deletedPlacemark->DataSourceId, deletedPlacemark->Id);
  Rig.RunFrames();
  // Only the objects of the given data source may go. A comparison of the id alone would remove
  // both records and leave none.
  EXPECT_EQ(countObjectsWithSameId(), objectCount);
  reactivateLayer();
  // The removed record must not come back from cached results when its layer is activated again.
  EXPECT_EQ(countObjectsWithSameId(), objectCount);
}

TEST_F(MapScreenTest, TapWorksWhileThumbRestsOnMap) {
  OpenMap(true);
  ASSERT_TRUE(WaitForPlacemark("Hydrant 4"));
  Wait(5);
  // The thumb gets a finger number of its own and is never lifted in this test. The drag and the
  // tap must work as if it were not there.
  Rig.AddTouch(TouchPhase::Began, {8, 300}, 1);
  Rig.RunInputFrame();
  Drag({200, 200}, {200, 240});
  Wait(1);
  Rig.Tap(CentrePixelOf(FindDrawnPlacemark("Hydrant 4")->Object()));
  const auto selectedPlacemark = SingletonOf<IPlacemarkSelector>().GetCurrentPlacemark();
  ASSERT_TRUE(selectedPlacemark);
  EXPECT_EQ(selectedPlacemark->PlacemarkViewModel->Title, "Hydrant 4");
}

// Lines are at most a millimetre wide on the screen, so a tap near a line must select it, too.
TEST_F(MapScreenTest, TapBesideLinesSelectsNearestLine) {
  OpenMap(true);
  const auto positionFromSite = [this](double east, double north) {
    return Site + GpsUtils::ConvertMetersToGeodetic(north, east, 0, Site.Latitude);
  };
  constexpr double EAST_OFFSET = -86;  // metres from the site to a place without markers
  // Puts the view 86 m west of the site, so that no marker is near the taps and could be selected
  // instead of a line.
  Map->LocationSearchController->LocationSelected.Invoke(positionFromSite(EAST_OFFSET, 3));
  ASSERT_TRUE(WaitForPlacemark("Gas main"));
  Wait(3);
  // Each tap is given in metres north of the site, at the same eastern offset. The titles tell
  // which line is nearest: the gas main at 7 m and the sewer at 2.4 m.
  for (const auto& [northOffset, title] : {std::pair(7.0, "Gas main"), {2.4, "Sewer"}}) {
    Rig.Tap(Vector2(PlacemarkProvider().LinePlacemarksContainer->ToWorld(
        Vector3(PositionController().GeoToLocalCoordinates(positionFromSite(EAST_OFFSET, northOffset)), 0))));
    Wait(0.5);
    const auto selectedPlacemark = SingletonOf<IPlacemarkSelector>().GetCurrentPlacemark();
    ASSERT_TRUE(selectedPlacemark) << title;
    EXPECT_EQ(selectedPlacemark->PlacemarkViewModel->Title, title);
  }
}

TEST_F(MapScreenTest, TapSelectsPlacemark) {
  OpenMap(true);
  auto& placemarkProvider = PlacemarkProvider();
  ASSERT_TRUE(Rig.RunUntil([&] { return placemarkProvider.PointPlacemarkContainer->Children().size() > 20; }, 30));
  PlacemarkPtr selectedPlacemark;
  SingletonOf<IPlacemarkSelector>().OnPlacemarkSelected.AddListener(
      &*RoutineHost, [&](const PlacemarkPtr& placemark) { selectedPlacemark = placemark; });
  for (SceneObject* marker : placemarkProvider.PointPlacemarkContainer->Children()) {
    const Vector2 markerPixel(marker->Position());
    // Takes a marker near the centre at (200, 400), with x from 120 to 280 and y from 250 to 550.
    // Farther out, a control of the screen could receive the tap.
    if (std::abs(markerPixel.x - 200) > 80 || std::abs(markerPixel.y - 400) > 150) continue;
    Rig.Tap(markerPixel);
    Wait(0.5);
    ASSERT_TRUE(selectedPlacemark);
    EXPECT_EQ(selectedPlacemark->Id, marker->Name());  // the tap selects this marker, not another one within reach
    // One marker is enough. The test fails below if no marker is in the allowed area, so it cannot
    // pass without a tap.
    return;
  }
  FAIL() << "There is no placemark in the middle of the map.";
}

}  // namespace
}  // namespace plom
