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

constexpr const char* CONTAINERS_PATH = "MapMask/Transformer/Map/Containers/";

class MapScreenTest : public SiteTest {
 protected:
  using SiteTest::SiteTest;
  void Open(bool isCalibrated) {
    // Makes the downloads of the map's pictures fail: the tests don't need them, and drawing them takes long.
    Server.Fail({.Path = "/tiles/", .Status = 404});
    Session->SetProperty("FirstCalibrationMade", isCalibrated);
    if (isCalibrated) Location->UpdateOriginLocation(Site);
    Screen = Instantiate(BuildMapScreen, "Map");
    Map = Screen->Get<MapManager>();
    Map->LoadMap();
    Map->OnUserPositionChanged.AddListener(
        &*Owner, [this](const GeoCoordinate& place, float turned) { Adjustments.emplace_back(place, turned); });
    Map->OnStreetViewRequested.AddListener(&*Owner, [this](const GeoCoordinate& place) { RequestedStreet = place; });
    Wait(1);
  }
  void OpenStreetView() {
    Open(true);
    Click("Toolbar/Bubble/StreetView");
    const SceneObject& pictures = *Map->AdditionalDataContainer;
    ASSERT_TRUE(Rig.RunUntil([&] { return !pictures.Children().empty(); }, 30));
    Wait(2);
  }
  MapPlacemarkProvider& Placemarks() const { return *Screen->GetInChildren<MapPlacemarkProvider>(true); }
  const IMapPositionController& Position() const { return *Placemarks().MapPositionController; }
  GeoCoordinate ViewCentre() const { return Position().GetCurrentGeoCoordinates(); }
  SceneObject& Marker(const std::string& name) const { return Part(CONTAINERS_PATH + name); }
  static Vector2 PixelOf(SceneObject& part) {
    PaintCanvases();  // computes the positions of widgets in lists, which are needed here
    return Vector2(part.ToWorld({RectOf(part).LocalRectangle().Centre(), 0}));
  }
  // Returns the positions of all visible placemarks by title. A placemark that several tiles draw is listed once.
  std::map<std::string, GeoCoordinate> VisiblePositions() const {
    std::map<std::string, GeoCoordinate> shown;
    for (const PlacemarkController* drawn : Screen->GetAllInChildren<PlacemarkController>(false))
      shown[drawn->PlacemarkViewModel->Title] =
          Position().LocalToGeoCoordinate(Vector2(drawn->Object().LocalPosition()));
    return shown;
  }
  Ref<PlacemarkController> FindDrawn(std::string_view title) const {
    for (PlacemarkController* one : Screen->GetAllInChildren<PlacemarkController>(true))
      if (one->PlacemarkViewModel->Title == title) return one;
    return {};
  }
  bool WaitFor(std::string_view title) {
    return Rig.RunUntil([&] { return static_cast<bool>(FindDrawn(title)); }, 30);
  }
  void ReopenAfter(double seconds) {
    Map->HideMap();
    Wait(seconds);
    Map->ShowMap();
    Wait(3);
  }
  void ZoomTo(float scale, int level) {
    Placemarks().RectTransformer->ScalingTransform->SetLocalScale(Vector3(scale));
    const TileProvider& tiles = *Screen->GetInChildren<TileProvider>(true);
    EXPECT_TRUE(Rig.RunUntil([&] { return tiles.CurrentZoom() == level; }, 10));
    Wait(5);
  }

  // Changes a record on the server, as a colleague does in the office.
  DemoServer::Reply Change(const PlacemarkDataViewModel& record, const std::string& what, const std::string& body) {
    return Server.Ask("POST",
                      Format("/companies/acme/teams/north/sources/{0}/layer/{1}/placemarks{2}", record.DataSourceSlug,
                             record.FeatureLayerConfigurationId, what),
                      body);
  }
  static GeometryDtoPtr At(const GeoCoordinate& place) {
    return std::make_shared<PointDto>(NewPosition{place.Latitude, place.Longitude, 0});
  }
  void Add(const PlacemarkDataViewModel& example, const GeoCoordinate& place) {
    EXPECT_EQ(Change(example, "", ToJson(NewPlacemarkCreateViewModel{At(place), {}})).Status, 200);
  }
  // A number of records that is too large for a single response.
  static constexpr int MANY_RECORDS = 1600;
  void AddManyRecords(const PlacemarkDataViewModel& example, const GeoCoordinate& place, double degreesApart) {
    constexpr int PER_ROW = 40;
    for (int i = 0; i < MANY_RECORDS; ++i)
      Add(example, {place.Latitude + (i / PER_ROW - PER_ROW / 2) * degreesApart,
                    place.Longitude + (i % PER_ROW - PER_ROW / 2) * degreesApart});
  }
  int CountNewHydrants() const {
    const auto shownPositions = VisiblePositions();
    return static_cast<int>(
        std::ranges::count_if(shownPositions, [](const auto& one) { return one.first.starts_with("Hydrant (new"); }));
  }
  void Move(const PlacemarkDataViewModel& record, const GeoCoordinate& place) {
    Change(record, "/" + record.Id + "/position", ToJson(EditPositionViewModel{At(place)}));
  }
  void Delete(const PlacemarkDataViewModel& record) { Change(record, "/" + record.Id + "/deletions", "{}"); }

  std::set<Guid> DrawnLayers() const {
    std::set<Guid> layers;
    for (const PlacemarkController* drawn : Screen->GetAllInChildren<PlacemarkController>(true))
      layers.insert(drawn->PlacemarkViewModel->SceneLayer);
    return layers;
  }

  Ref<MapManager> Map;
  std::vector<std::pair<GeoCoordinate, float>> Adjustments;
  std::optional<GeoCoordinate> RequestedStreet;
};

// Before the first calibration, the map must show the fix and the compass heading. The tracked position and heading are
// still relative to the place at which the application was started.
TEST_F(MapScreenTest, ShowsUserPositionBeforeFirstCalibration) {
  const GeoCoordinate fix(Site.Latitude + 0.0001, Site.Longitude);
  Compass->Heading = 126;
  CameraObject->SetPosition({3, 1.5f, -2});
  CameraObject->SetEuler({0, 40, 0});
  Wait(0.3);
  Gnss->Fix = Receiver::FixAt(fix, CurrentClock().UtcNow());
  Open(false);
  EXPECT_LT(GeoCoordinate::Distance(Location->GetUserLocation(), fix), 0.05);
  EXPECT_NEAR(Location->GetUserRotation(), 126, 0.1);
  EXPECT_LT(glm::length(Marker("PositionMarker").LocalPosition() - Vector3(Position().GeoToLocalCoordinates(fix), 0)),
            1);
  EXPECT_NEAR(Marker("PositionMarker").Euler().z, 360 - 126, 0.1);
  CameraObject->SetPosition({3, 1.5f, 8});  // the user walks 10 m, 40° to the left of the camera's heading
  const auto walked = GpsUtils::GeodeticToEnu(Location->GetUserLocation().Latitude,
                                              Location->GetUserLocation().Longitude, 0, fix.Latitude, fix.Longitude, 0);
  EXPECT_NEAR(walked.East, 10 * std::sin(glm::radians(86.0)), 0.05);
  EXPECT_NEAR(walked.North, 10 * std::cos(glm::radians(86.0)), 0.05);
}

TEST_F(MapScreenTest, LateFixMovesOnlyUntouchedView) {
  const GeoCoordinate fix(Site.Latitude + 0.0002, Site.Longitude);
  enum class Meanwhile { Nothing, Drag, ClosedInTheSearch };
  for (const auto meanwhile : {Meanwhile::Nothing, Meanwhile::Drag, Meanwhile::ClosedInTheSearch}) {
    SCOPED_TRACE(static_cast<int>(meanwhile));
    Gnss->Fix = {};
    Slow->Seconds = 4;
    Open(false);
    EXPECT_FALSE(Screen->GetInChildren<TileProvider>(true)->GetLoadedTiles().empty());
    if (meanwhile == Meanwhile::Drag) Drag({200, 400}, {260, 340});
    if (meanwhile == Meanwhile::ClosedInTheSearch) {
      Click("SearchButton");
      Wait(0.2);
      Map->HideMap();
      Rig.RunFrames();
      Map->ShowMap();
    }
    const GeoCoordinate before = ViewCentre();
    Gnss->Fix = Receiver::FixAt(fix, CurrentClock().UtcNow());
    Wait(5);
    EXPECT_LT(GeoCoordinate::Distance(Location->GetUserLocation(), fix), 0.05);
    EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), meanwhile == Meanwhile::Drag ? before : fix), 0.5);
    DestroyNow(Screen);
  }
}

// The user opens the map in the depot and then drives to the site. The marker must follow the user.
TEST_F(MapScreenTest, MarkerFollowsFixesUntilAdjustment) {
  const auto driveAndGetMapError = [&](double degreesNorth) {
    Gnss->Fix = Receiver::FixAt({Site.Latitude + degreesNorth, Site.Longitude}, CurrentClock().UtcNow());
    Gnss->OnNewGnss.Invoke(Gnss->Fix);
    Wait(0.3);
    return GeoCoordinate::Distance(Location->GetUserLocation(), {Gnss->Fix.Latitude, Gnss->Fix.Longitude});
  };
  driveAndGetMapError(0);
  Open(false);
  const GeoCoordinate view = ViewCentre();
  EXPECT_LT(driveAndGetMapError(0.01), 0.1);
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), view), 0.1);
  Map->HideMap();
  EXPECT_GT(driveAndGetMapError(0.02), 1000);
  Map->ShowMap();
  Wait(0.3);
  EXPECT_LT(driveAndGetMapError(0.02), 0.1);
  Map->StartAdjustCalibration();
  Wait(0.2);
  EXPECT_GT(driveAndGetMapError(0.021), 100);
  Drag({200, 400}, {230, 430});
  Click("MapMask/Adjustment/Done");
  Wait(0.2);
  ASSERT_EQ(Adjustments.size(), 1u);
  EXPECT_GT(driveAndGetMapError(0.021), 100);
  Map->HideMap();
  Map->ShowMap();
  EXPECT_GT(driveAndGetMapError(0.021), 100);
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), Location->GetUserLocation()), 0.1);
}

TEST_F(MapScreenTest, AdjustmentMovesAndRotatesScene) {
  Open(true);
  for (int i = 0; i < 2; ++i) Map->HideMap(), Rig.RunFrames(), Map->ShowMap(), Rig.RunFrames();
  const auto heading = static_cast<float>(Location->GetUserRotation());
  Map->StartAdjustCalibration();
  Wait(0.2);
  Map->ShowMapControls();  // a menu that was opened by the same touch closes now
  EXPECT_FALSE(Part("Toolbar").IsActive());
  Part("MapMask/Adjustment").GetInChildren<AdjustmentCalibrationSliderController>()->SetSliderValue(heading + 15);
  Drag({200, 400}, {230, 430});
  const GeoCoordinate mapCentre = ViewCentre();
  EXPECT_GT(GeoCoordinate::Distance(mapCentre, Site), 1);
  Click("MapMask/Adjustment/Done");
  Wait(0.2);
  ASSERT_EQ(Adjustments.size(), 1u);
  EXPECT_LT(GeoCoordinate::Distance(Adjustments[0].first, mapCentre), 0.01);
  EXPECT_NEAR(std::remainder(Adjustments[0].second, 360), 15, 0.01);
  EXPECT_TRUE(Part("Toolbar").IsActive());
}

TEST_F(MapScreenTest, EachShortFastDragMovesMap) {
  Open(true);
  ASSERT_TRUE(Rig.RunUntil([&] { return Placemarks().PointPlacemarkContainer->Children().size() > 20; }, 30));
  Map->StartAdjustCalibration();
  Wait(0.5);
  const auto drag = [&] {
    Rig.Press({200, 400});
    Rig.Lift({220, 400});
  };
  const GeoCoordinate centreBefore = ViewCentre();
  drag();
  const double once = GeoCoordinate::Distance(centreBefore, ViewCentre());
  for (int i = 1; i < 8; ++i) drag();
  EXPECT_GT(once, 1);
  EXPECT_NEAR(GeoCoordinate::Distance(centreBefore, ViewCentre()), 8 * once, 0.1 * once);
}

// The map must not open in the adjustment state: a user who only wants to see the next street would move the scene.
TEST_F(MapScreenTest, MapReopensInDefaultState) {
  Open(true);
  for (const auto& ask :
       {&MapManager::StartAdjustCalibration, &MapManager::SearchButtonClicked, &MapManager::StreetViewButtonClicked}) {
    for (const auto& open : {&MapManager::ShowMap, &MapManager::LoadMap}) {  // only LoadMap() creates a new map
      ((*Map).*ask)();
      Map->HideMap();
      Wait(1);
      ((*Map).*open)();
      Wait(1);
      EXPECT_EQ(Map->CurrentState(), MapState::Default);
    }
  }
}

// The user walks 10 m and turns by 40° during the adjustment. This must not change the correction of the scene.
TEST_F(MapScreenTest, IgnoresWalkingDuringAdjustment) {
  for (const float turned : {0.0f, 15.0f}) {
    SCOPED_TRACE(turned);
    Open(true);
    const auto heading = static_cast<float>(Location->GetUserRotation());
    Map->StartAdjustCalibration();
    Wait(0.2);
    if (turned != 0)
      Part("MapMask/Adjustment")
          .GetInChildren<AdjustmentCalibrationSliderController>()
          ->SetSliderValue(heading + turned);
    CameraObject->Translate({6, 0, 8});
    CameraObject->SetEuler({0, CameraObject->Euler().y + 40, 0});
    Click("MapMask/Adjustment/Done");
    Wait(0.2);
    ASSERT_EQ(Adjustments.size(), turned == 0 ? 0u : 1u);
    if (turned != 0) {
      EXPECT_LT(GeoCoordinate::Distance(Adjustments[0].first, Location->GetUserLocation()), 0.01);
      EXPECT_NEAR(Adjustments[0].second, turned, 0.01);
    }
    DestroyNow(Screen);
  }
}

// While tracking is lost, the app cannot measure how far the user walks. So it must discard the adjustment.
TEST_F(MapScreenTest, DiscardsAdjustmentIfTrackingWasLost) {
  auto& ar = dynamic_cast<TestAr&>(*CurrentPhone().Ar);
  Open(true);
  const GeoCoordinate mapCentre = ViewCentre();
  const auto heading = static_cast<float>(Location->GetUserRotation());
  for (const bool isBack : {false, true}) {
    ar.TrackingState = ArTrackingState::Limited;
    Wait(0.2);
    Map->StartAdjustCalibration();
    Wait(0.2);
    Part("MapMask/Adjustment").GetInChildren<AdjustmentCalibrationSliderController>()->SetSliderValue(heading + 15);
    Drag({200, 400}, {230, 430});
    if (isBack) ar.TrackingState = ArTrackingState::SessionTracking;
    Wait(0.2);
    Click("MapMask/Adjustment/Done");
    Wait(0.2);
    EXPECT_TRUE(Adjustments.empty());
    EXPECT_EQ(Toasts->Texts.back(), Localise(isBack ? "SystemMessages/does_not_count_as_lost_meanwhile"
                                                    : "SystemMessages/does_not_count_while_lost"));
    EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), mapCentre), 0.01);
    EXPECT_NEAR(std::remainder(Marker("PositionMarker").Euler().z, 360), 0, 0.1);
  }
}

// The user drives to another site while the phone is locked. The receiver then reports the new position, but the scene
// is still at the old site.
TEST_F(MapScreenTest, AdjustmentMovesSceneToNextSite) {
  auto& accuracyManager = SceneObject::Create("Accuracy")->Add<PositionAccuracyManager>();
  accuracyManager.SetEnabled(false);  // only the test decides if the position is reliable
  accuracyManager.MarkPositionReliable();
  Open(true);
  const GeoCoordinate nextSite(Site.Latitude + 0.03, Site.Longitude + 0.01);
  Gnss->Fix = Receiver::FixAt(nextSite, CurrentClock().UtcNow(), 5);
  Wait(0.3);
  const auto markerPosition = [this] {
    return Position().LocalToGeoCoordinate(Vector2(Marker("PositionMarker").LocalPosition()));
  };
  EXPECT_LT(GeoCoordinate::Distance(markerPosition(), Site), 0.1);
  accuracyManager.MarkSceneUncertain();
  Compass->Heading = 126;
  Wait(0.3);
  EXPECT_LT(GeoCoordinate::Distance(markerPosition(), nextSite), 1);
  EXPECT_NEAR(Marker("PositionMarker").Euler().z, 360 - 126, 0.1);
  Click("Toolbar/UserPositionButton");
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), nextSite), 0.1);

  auto& slider = *Part("MapMask/Adjustment").GetInChildren<AdjustmentCalibrationSliderController>(true);
  for (const bool isMoved : {false, true}) {
    Map->StartAdjustCalibration();
    Wait(0.2);
    EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), nextSite), 0.1);
    isMoved ? Drag({200, 400}, {230, 430}) : slider.SetSliderValue(126 + 15);
    const GeoCoordinate mapCentre = ViewCentre();
    Click("MapMask/Adjustment/Done");
    Wait(0.2);
    EXPECT_LT(GeoCoordinate::Distance(Adjustments.back().first, mapCentre), 0.1);
    EXPECT_NEAR(Adjustments.back().second, isMoved ? 0 : 126 + 15, 0.01);  // in the scene, the user's heading is north
    EXPECT_EQ(accuracyManager.IsPositionUncertain(), !isMoved);
  }
  EXPECT_EQ(Adjustments.size(), 2u);
}

// During the adjustment, a fix moves the scene and the compass rotates it. The adjustment must not repeat this.
TEST_F(MapScreenTest, CorrectionDuringAdjustmentCountsOnce) {
  auto& accuracyManager = SceneObject::Create("Accuracy")->Add<PositionAccuracyManager>();
  accuracyManager.SetEnabled(false);  // only the test decides if the position is reliable
  const GeoCoordinate newFixPosition(Site.Latitude + 0.0003, Site.Longitude);
  Compass->Heading = 126;
  for (const bool isMoved : {false, true}) {
    SCOPED_TRACE(isMoved);
    Scene->RotateSceneRootAround(Vector3(0), UP, -Scene->GetSceneRootRotation());
    Scene->SetSceneRootHorizontalPosition(Vector3(0));
    accuracyManager.MarkSceneReliable();
    Open(true);
    accuracyManager.MarkSceneUncertain();
    Gnss->Fix = Receiver::FixAt(newFixPosition, CurrentClock().UtcNow());
    Map->StartAdjustCalibration();
    Wait(0.2);
    Scene->RotateSceneRoot(120);
    Scene->TranslateSceneRoot(newFixPosition, false);
    accuracyManager.MarkPositionReliable();
    Part("MapMask/Adjustment").GetInChildren<AdjustmentCalibrationSliderController>()->SetSliderValue(126 + 15);
    if (isMoved) Drag({200, 400}, {230, 430});
    const GeoCoordinate mapCentre = ViewCentre();
    EXPECT_EQ(GeoCoordinate::Distance(mapCentre, newFixPosition) > 0.1, isMoved);
    Click("MapMask/Adjustment/Done");
    Wait(0.2);
    EXPECT_LT(GeoCoordinate::Distance(Adjustments.back().first, mapCentre), 0.1);
    EXPECT_NEAR(Adjustments.back().second, 126 + 15 - 120, 0.01);
    DestroyNow(Screen);
  }
  EXPECT_EQ(Adjustments.size(), 2u);
}

TEST_F(MapScreenTest, ShowsSelectedSearchResult) {
  Open(true);
  Click("SearchButton");
  Wait(0.2);
  const LocationSearchController& search = *Map->LocationSearchController;
  const auto rows = [&] { return search.VariantsContainer->GetAllInChildren<LocationVariant>(true); };
  Server.Fail({.Path = "findplacefromtext", .Status = 500, .Times = 1});
  for (const char* text : {"street", "nowhere"}) {
    search.InputField->SetText(text);
    Wait(0.5);
    EXPECT_TRUE(rows().empty()) << text;
  }
  search.InputField->SetText("demo");
  Wait(0.5);
  ASSERT_EQ(rows().size(), 3u);
  const CandidateViewModel selectedPlace = rows()[1]->Candidate();
  const int requestCount = Requested("findplacefromtext");
  const Vector2 row = PixelOf(rows()[1]->Object());
  Rig.Press(row);
  Wait(0.3);
  EXPECT_TRUE(search.VariantBackground->IsActive());  // the list stays open when the search field loses the focus
  Rig.Lift(row);
  Wait(0.3);
  const GeoCoordinate selectedPosition(selectedPlace.Geometry.Location.Latitude,
                                       selectedPlace.Geometry.Location.Longitude);
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), selectedPosition), 0.1);
  EXPECT_TRUE(Marker("PositionPin").IsActive());
  EXPECT_EQ(search.RepresentationState->GetInChildren<TextGraphic>()->Text(), selectedPlace.FormattedAddress);
  EXPECT_EQ(Requested("findplacefromtext"), requestCount);

  Click("Toolbar/UserPositionButton");
  Wait(0.2);
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), Site), 0.1);
  EXPECT_TRUE(Part("SearchButton").IsActive());
  const auto* name = Marker("PositionPin").GetInChildren<TextGraphic>();  // shows the name after the search has ended
  EXPECT_TRUE(name && name->Text() == selectedPlace.FormattedAddress);
}

// The user has moved the map to a street. After a change of the provider, the new map must show the same street.
TEST_F(MapScreenTest, ChangingMapProviderKeepsView) {
  Open(true);
  Drag({200, 400}, {260, 460});
  Wait(1);
  const GeoCoordinate mapCentre = ViewCentre();
  EXPECT_GT(GeoCoordinate::Distance(mapCentre, Site), 1);
  Map->SetMapProvider(MapProvider::Street);
  Map->LoadMap();
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), mapCentre), 0.1);
  Map->HideMap();
  Map->LoadMap();
  EXPECT_LT(GeoCoordinate::Distance(ViewCentre(), Site), 0.1);
}

TEST_F(MapScreenTest, OnlyTouchOutsideHidesSearchResults) {
  Open(true);
  Click("SearchButton");
  Wait(0.2);
  const LocationSearchController& search = *Map->LocationSearchController;
  search.InputField->SetText("demo");
  Wait(0.5);
  Rig.Type({.Special = KeyInput::Key::Enter});
  Rig.Frame();
  ASSERT_FALSE(search.InputField->IsFocused());
  EXPECT_TRUE(search.VariantsContainer->IsActive());
  const Vector2 map = ScreenSize() * Vector2(0.5f, 0.3f);
  Rig.Tap(map);
  EXPECT_FALSE(search.VariantsContainer->IsActive());
  Rig.Tap(PixelOf(search.InputField->Object()));
  EXPECT_TRUE(search.VariantsContainer->IsActive());
}

TEST_F(MapScreenTest, OtherButtonEndsEmptySearch) {
  Open(true);
  Click("SearchButton");
  Wait(0.2);
  Rig.Tap(PixelOf(Part("Toolbar/UserPositionButton")));
  Wait(0.3);
  EXPECT_TRUE(Part("SearchButton").IsActive());
  EXPECT_THAT(Lines(), testing::Not(testing::Contains(testing::HasSubstr("can't handle event"))));
}

// The user taps a placemark during a search. The search field loses the focus, and a card opens over the map.
TEST_F(MapScreenTest, SearchButtonStaysHiddenBehindCard) {
  Open(true);
  Click("SearchButton");
  Wait(0.2);
  Map->HideMapControls();
  Wait(0.3);
  EXPECT_FALSE(Part("SearchButton").IsActive());
  Map->ShowMapControls();
  EXPECT_TRUE(Part("SearchButton").IsActive());
}

TEST_F(MapScreenTest, SearchResumesAfterMenuCloses) {
  Open(true);
  Click("SearchButton");
  Wait(0.2);
  const LocationSearchController& search = *Map->LocationSearchController;
  Server.Fail({.Path = "findplacefromtext", .Status = 503});
  search.InputField->SetText("demo");
  search.InputField->Unfocus();
  Wait(1);
  Map->HideMapControls();
  Server.ClearFaults();
  Wait(1);
  Map->ShowMapControls();
  EXPECT_TRUE(Rig.RunUntil([&] { return !search.VariantsContainer->Children().empty(); }, 10));
}

// On a slow network, the user closes the keyboard before the response arrives. The results must still appear.
TEST_F(MapScreenTest, ShowsLateSearchResults) {
  Open(true);
  Click("SearchButton");
  Wait(0.2);
  const LocationSearchController& search = *Map->LocationSearchController;
  search.InputField->SetText("demo");
  search.InputField->Unfocus();
  Wait(0.5);
  ASSERT_FALSE(search.VariantsContainer->Children().empty());
  EXPECT_TRUE(search.VariantsContainer->IsActive());
}

TEST_F(MapScreenTest, RetriesSearchUnlessRefused) {
  Open(true);
  Click("SearchButton");
  Wait(0.2);
  const LocationSearchController& search = *Map->LocationSearchController;
  Server.Fail({.Path = "findplacefromtext", .Status = 403});
  search.InputField->SetText("refused");
  Wait(10);
  EXPECT_EQ(Requested("findplacefromtext"), 1);
  for (const auto& [text, gatewayStatus] : {std::pair("demo", 0), {"demo town", 502}}) {
    Server.ClearFaults();
    Server.Fail({.Path = "findplacefromtext", .Status = gatewayStatus, .IsCut = gatewayStatus == 0});
    search.InputField->SetText(text);
    Wait(5);
    EXPECT_TRUE(search.VariantsContainer->Children().empty());
    Server.ClearFaults();
    EXPECT_TRUE(Rig.RunUntil([&] { return !search.VariantsContainer->Children().empty(); }, 10));
  }
}

TEST_F(MapScreenTest, PinKeepsPositionOnRecreatedMap) {
  Open(true);
  Click("SearchButton");
  Wait(0.2);
  const GeoCoordinate pinnedPlace(Site.Latitude + 0.3, Site.Longitude);
  Map->LocationSearchController->LocationSelected.Invoke(pinnedPlace);
  const auto pinPosition = [this] {
    return Position().LocalToGeoCoordinate(Vector2(Marker("PositionPin").LocalPosition()));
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
  Open(true);
  ZoomTo(0.3f, 16);
  Wait(20);
  Server.Fail({.Path = "/placemarks/inbbox", .DelaySeconds = 1000});
  for (const int place : {1, 2}) {
    Map->LocationSearchController->LocationSelected.Invoke({Site.Latitude + place * 0.2, Site.Longitude});
    Wait(3);
    EXPECT_EQ(Server.DelayedRequests(), 4 * place);  // the server also counts stopped requests
  }
}

// The nearest street picture may be some metres from the tap. Pipes must be drawn as seen from the picture's position.
TEST_F(MapScreenTest, OpensStreetPictureAtCameraPosition) {
  OpenStreetView();
  const Vector2 finger = ScreenSize() / 2.0f + Vector2(20, 10);
  const GeoCoordinate tappedPosition = Position().LocalToGeoCoordinate(
      Vector2(Placemarks().RectTransformer->TranslationTransform->ToLocal({finger, 0})));
  Rig.Tap(finger);
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestedStreet.has_value(); }, 10));
  const GoogleStreetViewApiClient streets("key", SessionProperties());
  const LocationViewModel picturePosition =
      Run(streets.GetStreetViewImageryMetadata(tappedPosition.Latitude, tappedPosition.Longitude)).Result().Location;
  EXPECT_GT(GeoCoordinate::Distance(tappedPosition, *RequestedStreet), 1);
  EXPECT_LT(GeoCoordinate::Distance({picturePosition.Latitude, picturePosition.Longitude}, *RequestedStreet), 0.01);
}

TEST_F(SlowNetworkTest, OpensStreetPictureAfterLateResponse) {
  OpenStreetView();
  Server.Fail({.Path = "/streetview/metadata", .DelaySeconds = 1000});
  Rig.Tap({210, 410});
  ASSERT_TRUE(Rig.RunUntil([this] { return Server.DelayedRequests() == 1; }));
  Wait(30);
  Server.ClearFaults();
  for (int tries = 0; tries < 20 && !RequestedStreet; ++tries) {
    const auto hold = Rig.Clock().PauseWhileBusy();  // the response takes real time, so the clock waits for it
    Wait(0.1);
  }
  EXPECT_TRUE(RequestedStreet);
}

TEST_F(SlowNetworkTest, LeavingStreetViewDiscardsLateResponse) {
  OpenStreetView();
  Server.Fail({.Path = "/streetview/metadata", .DelaySeconds = 20});
  Rig.Tap({210, 410});
  ASSERT_TRUE(Rig.RunUntil([this] { return Server.DelayedRequests() == 1; }));
  Click("Toolbar/Bubble/StreetView");
  Wait(0.5);
  Server.ClearFaults();
  const GoogleStreetViewApiClient another(AppSettings::Instance().GoogleApiKey,
                                          SessionProperties());  // this response arrives after the delayed one
  Run(another.GetStreetViewImageryMetadata(Site.Latitude, Site.Longitude)).Result();
  Wait(0.1);
  EXPECT_EQ(Map->CurrentState(), MapState::Default);
  EXPECT_FALSE(RequestedStreet);

  Server.ClearFaults();
  Server.Fail({.Path = "/streetview/metadata", .Status = 500});
  Click("Toolbar/Bubble/StreetView");
  Wait(1);
  Rig.Tap({210, 410});
  Wait(1);
  EXPECT_EQ(Toasts->Texts, std::vector{Localise("SystemMessages/did_not_work")});
}

TEST_F(MapScreenTest, StreetViewStaysWhileUserDragsMap) {
  Open(true);
  Click("Toolbar/Bubble/StreetView");
  for (int i = 0; i < 5; ++i) {
    Wait(6);
    Drag({200, 400}, {230, 430});
  }
  EXPECT_EQ(Map->CurrentState(), MapState::StreetView);
  Wait(21);
  EXPECT_EQ(Map->CurrentState(), MapState::Default);
}

TEST_F(MapScreenTest, UpdatesTextsWhenLanguageChanges) {
  Open(true);
  const auto& hint = *Screen->GetInChildren<InputField>(true)->Placeholder;
  const std::string before = hint.Text();
  SetLanguage("de");
  EXPECT_EQ(hint.Text(), Localise("Map/search"));
  EXPECT_NE(hint.Text(), before);
  SetLanguage("en");
}

TEST_F(MapScreenTest, ShowsStreetCoverageOnlyInStreetView) {
  Open(true);
  const SceneObject& pictures = *Map->AdditionalDataContainer;
  Click("Toolbar/Bubble/StreetView");
  const auto& tiles = *Screen->GetInChildren<TileProvider>(true);
  ASSERT_TRUE(Rig.RunUntil([&] { return pictures.Children().size() >= tiles.GetLoadedTiles().size(); }, 30));
  EXPECT_TRUE(pictures.IsActive());
  Rig.Tap({210, 410});
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestedStreet.has_value(); }, 10));
  EXPECT_LT(GeoCoordinate::Distance(*RequestedStreet, ViewCentre()), 10);
  Map->HideMap();
  Map->ShowMap();
  Wait(0.5);
  EXPECT_EQ(Map->CurrentState(), MapState::Default);
  EXPECT_FALSE(pictures.IsActive());

  const std::size_t known = pictures.Children().size();
  Placemarks().RectTransformer->ScalingTransform->SetLocalScale(Vector3(8));
  Wait(2);
  Click("Toolbar/Bubble/StreetView");
  ASSERT_TRUE(Rig.RunUntil([&] { return pictures.Children().size() > known; }, 30));
  for (const SceneObject* picture : pictures.Children())
    EXPECT_EQ(picture->IsActive(), picture->Name().starts_with("19-")) << picture->Name();

  Map->LoadMap();
  Rig.RunFrames();
  EXPECT_TRUE(pictures.Children().empty());
}

TEST_F(MapScreenTest, ShowsOnlyActiveLayersOfCurrentTiles) {
  Open(true);
  ASSERT_TRUE(Rig.RunUntil([&] { return DrawnLayers().size() == 4; }, 30));
  auto& layers = SingletonOf<ISceneLayersManager>();
  const std::vector<Guid> allLayers = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layers.SetActiveLayersForGroup(LayersGroup::All, {allLayers.front()});
  Wait(0.2);
  EXPECT_EQ(DrawnLayers(), std::set<Guid>{allLayers.front()});

  layers.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  // deactivates all layers but one before they are drawn
  layers.SetActiveLayersForGroup(LayersGroup::All, {allLayers.front()});
  Wait(0.5);
  EXPECT_EQ(DrawnLayers(), std::set<Guid>{allLayers.front()});

  // The user moves the map away while the layers are loading. The removed tiles must not draw anything.
  layers.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  Map->LocationSearchController->LocationSelected.Invoke({Site.Latitude + 0.3, Site.Longitude});
  Wait(5);
  EXPECT_TRUE(DrawnLayers().empty());
}

// After a change of the zoom level, only the new level's placemarks may be visible. The others stay cached, so that
// going back to the first level sends no request.
TEST_F(MapScreenTest, ZoomingShowsEachPlacemarkOnce) {
  Open(true);
  const SceneObject& points = *Placemarks().PointPlacemarkContainer;
  const TileProvider& tiles = *Screen->GetInChildren<TileProvider>(true);
  ASSERT_TRUE(Rig.RunUntil([&] { return points.Children().size() > 20; }, 30));
  const auto zoomTo = [&](float scale, int level) {
    Placemarks().RectTransformer->ScalingTransform->SetLocalScale(Vector3(scale));
    EXPECT_TRUE(Rig.RunUntil([&] { return tiles.CurrentZoom() == level; }, 10));
    Wait(5);
    std::map<std::string, int> shown;
    for (const SceneObject* marker : points.Children())
      if (marker->IsActive()) ++shown[marker->Name()];
    return shown;
  };
  const auto near = zoomTo(5, 18), far = zoomTo(2.5f, 17);
  const int requestCount = Requested("/placemarks/inbbox");
  EXPECT_GE(far.size(), near.size());
  for (const auto& [id, count] : near) EXPECT_EQ(far.at(id), count) << id;
  EXPECT_EQ(zoomTo(5.5f, 18), near);
  EXPECT_EQ(Requested("/placemarks/inbbox"), requestCount);
}

TEST_F(MapScreenTest, ShowsAllPlacemarksOfCrowdedStreet) {
  Open(true);
  ASSERT_TRUE(WaitFor("Hydrant 4"));
  AddManyRecords(*FindDrawn("Hydrant 4")->PlacemarkViewModel, Site, 2.5e-5);
  ReopenAfter(40);
  ReopenAfter(1);  // while the placemarks are being drawn
  const auto isUpToDate = [this] {
    return std::ranges::none_of(Screen->GetInChildren<TileProvider>(true)->GetLoadedTiles(),
                                [](const Ref<MapTile>& tile) { return tile->IsOutOfDate(); });
  };
  EXPECT_TRUE(Rig.RunUntil(isUpToDate, 30));
  Toasts->Texts.clear();
  ZoomTo(2.5f, 17);
  EXPECT_TRUE(Rig.RunUntil([&] { return CountNewHydrants() == MANY_RECORDS; }, 20));
  Wait(1);
  const auto shownPositions = VisiblePositions();
  for (const char* title : {"Water main", "Gas main", "Hydrant 4"})
    EXPECT_TRUE(shownPositions.contains(title)) << title;
  EXPECT_TRUE(Toasts->Texts.empty());

  // Too many records for one response: the request for the whole tile succeeds, but those for its parts fail.
  const int requestCount = Requested("/placemarks/inbbox");
  Placemarks().RectTransformer->ScalingTransform->SetLocalScale(Vector3(0.9f));
  ASSERT_TRUE(Rig.RunUntil([&] { return Requested("/placemarks/inbbox") > requestCount; }, 10));
  Server.Fail({.Path = "/placemarks/inbbox", .Status = 500});
  Wait(5);
  Server.ClearFaults();
  Wait(20);
  EXPECT_EQ(CountNewHydrants(), MANY_RECORDS);
}

TEST_F(SlowNetworkTest, DrawsFirstPlacemarksWhileOthersLoad) {
  Open(true);
  ASSERT_TRUE(WaitFor("Hydrant 4"));
  const GeoCoordinate otherPlace = TileId::CoordinateToTileId({Site.Latitude + 0.01, Site.Longitude}, 18).Center();
  AddManyRecords(*FindDrawn("Hydrant 4")->PlacemarkViewModel, otherPlace, 1e-5);
  Wait(5);
  const int requestCount = Requested("/placemarks/inbbox");
  Map->LocationSearchController->LocationSelected.Invoke(otherPlace);
  ASSERT_TRUE(Rig.RunUntil([&] { return Requested("/placemarks/inbbox") > requestCount; }));
  Server.Fail({.Path = "/placemarks/inbbox", .DelaySeconds = 1000});
  EXPECT_TRUE(Rig.RunUntil([&] { return CountNewHydrants() > MANY_RECORDS / 2; }, 50));
  EXPECT_GT(Server.DelayedRequests(), 0);
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return CountNewHydrants() == MANY_RECORDS; }, 30));
}

// The map also has old tiles of another zoom level. Opening it again must not reload them while they are out of view.
TEST_F(MapScreenTest, ReopeningMapSoonSendsNoRequest) {
  Open(true);
  ASSERT_TRUE(WaitFor("Hydrant 4"));
  Wait(60);
  ZoomTo(2.5f, 17);
  ReopenAfter(40);
  const int requestCount = Requested("/placemarks/inbbox");
  for (int i = 0; i < 3; ++i) ReopenAfter(1);
  EXPECT_EQ(Requested("/placemarks/inbbox"), requestCount);
}

// The pause before a retry grows with each failure. Activating a layer ends it.
TEST_F(MapScreenTest, ActivatingLayerEndsRetryPause) {
  auto& layers = SingletonOf<ISceneLayersManager>();
  const std::vector<Guid> allLayers = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layers.SetActiveLayersForGroup(LayersGroup::All, {allLayers.front()});
  Server.Fail({.Path = "/placemarks/inbbox", .Status = 500});
  Open(true);
  Wait(200);
  Server.ClearFaults();
  layers.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  EXPECT_TRUE(Rig.RunUntil([&] { return DrawnLayers().size() == 4; }, 10));
}

TEST_F(SlowNetworkTest, ReopeningMapRepeatsUnansweredRequests) {
  Server.Fail({.Path = "/placemarks/inbbox", .DelaySeconds = 1000});
  Open(true);
  Wait(3);
  const int unansweredRequests = Server.DelayedRequests();
  EXPECT_GT(unansweredRequests, 0);
  Map->HideMap();
  Wait(1);
  Map->ShowMap();
  Wait(3);
  EXPECT_EQ(Server.DelayedRequests(), 2 * unansweredRequests);
}

// Tiles must expire although the monotonic clock stops during sleep, and the time of day may be set back.
TEST_F(MapScreenTest, ReloadsPlacemarksAfterPhoneSleptOvernight) {
  constexpr double NIGHT = 8 * 3600, DAY = 24 * 3600;
  const auto clock = std::make_shared<PhoneClock>();
  SetCurrentClock(clock);
  Open(true);
  ASSERT_TRUE(WaitFor("Hydrant 4"));
  Wait(5);
  int nights = 0;
  for (const double ahead : {0.0, -DAY}) {
    Engine::Current().NotifyPause(true);
    Add(*FindDrawn("Hydrant 4")->PlacemarkViewModel, {Site.Latitude + ++nights * 1e-5, Site.Longitude});
    Rig.AdvanceWithoutFrames(NIGHT);
    clock->SleepWithoutCounting(NIGHT);
    clock->Set(ahead);
    Engine::Current().NotifyPause(false);
    Wait(5);
    EXPECT_EQ(CountNewHydrants(), nights);
  }
}

TEST_F(MapScreenTest, ReloadsPlacemarksIfPhoneSleptWhileDrawing) {
  constexpr double NIGHT = 8 * 3600;
  const auto clock = std::make_shared<PhoneClock>();
  SetCurrentClock(clock);
  Open(true);
  ASSERT_TRUE(WaitFor("Hydrant 4"));
  const PlacemarkPtr hydrant = FindDrawn("Hydrant 4")->PlacemarkViewModel;
  AddManyRecords(*hydrant, Site, 5e-5);
  DestroyNow(Screen);
  Open(true);
  Engine::Current().NotifyPause(true);
  Add(*hydrant, Site);
  Rig.AdvanceWithoutFrames(NIGHT);
  clock->SleepWithoutCounting(NIGHT);
  Engine::Current().NotifyPause(false);
  Wait(30);
  EXPECT_TRUE(VisiblePositions().contains(Format("Hydrant (new {0})", MANY_RECORDS + 1)));
}

TEST_F(MapScreenTest, ZoomingKeepsRecordsOfUnavailableSource) {
  Open(true);
  ASSERT_TRUE(WaitFor("Hydrant 4"));
  Wait(5);
  Server.CloseSource("water");
  for (const auto& [scale, level] : {std::pair(2.5f, 17), {8.f, 19}}) {
    ZoomTo(scale, level);
    const auto shownPositions = VisiblePositions();
    for (const char* title : {"Water main", "Hydrant 4"})
      EXPECT_TRUE(shownPositions.contains(title)) << title << " " << level;
  }
}

// If a data source fails, the map shows no water mains. The user must be told that they are missing.
TEST_F(MapScreenTest, WarnsUntilMissingPlacemarksAreLoaded) {
  const auto isWarningVisible = [this] {
    return std::ranges::any_of(Toasts->Permanent, [](const auto& toast) {
      return toast.second == Localise("SystemMessages/partial_success");
    });
  };
  const std::function<void()> faults[]{[this] { Server.CloseSource("water"); },
                                       [this] { Server.Fail({.Path = "/placemarks/inbbox", .Status = 503}); }};
  for (const auto& fail : faults) {
    fail();
    Open(true);
    Wait(90);
    EXPECT_FALSE(FindDrawn("Water main"));
    EXPECT_TRUE(isWarningVisible());
    Map->HideMap();
    Wait(1);
    EXPECT_FALSE(isWarningVisible());
    Map->ShowMap();
    Wait(6);
    EXPECT_TRUE(isWarningVisible());
    Server.ClearFaults();
    EXPECT_TRUE(Rig.RunUntil([&] { return FindDrawn("Water main") && !isWarningVisible(); }, 300));
    DestroyNow(Screen);
  }
}

TEST_F(MapScreenTest, ReopenedMapShowsChangesByColleagues) {
  Open(true);
  ASSERT_TRUE(WaitFor("Hydrant 3") && WaitFor("Hydrant 4") && WaitFor("Hydrant 5") && WaitFor("Meter box 12"));
  Wait(5);
  const PlacemarkPtr movedHydrant = FindDrawn("Hydrant 3")->PlacemarkViewModel;
  const Ref<PlacemarkController> untouchedHydrant = FindDrawn("Hydrant 4");
  const GeoCoordinate newPosition(movedHydrant->Latitude + 0.0001, movedHydrant->Longitude);
  Move(*movedHydrant, newPosition);
  Delete(*FindDrawn("Hydrant 5")->PlacemarkViewModel);
  Add(*movedHydrant, Site);
  const int requestCount = Requested("/placemarks/inbbox");
  ReopenAfter(10);
  EXPECT_EQ(Requested("/placemarks/inbbox"), requestCount);

  // One data source is unavailable. Its records may still exist, so they must stay on the map.
  Server.CloseSource("water");
  Delete(*FindDrawn("Meter box 12")->PlacemarkViewModel);
  Add(*FindDrawn("Meter box 11")->PlacemarkViewModel, Site);
  Toasts->Texts.clear();
  ReopenAfter(40);
  auto shownPositions = VisiblePositions();
  EXPECT_GT(Requested("/placemarks/inbbox"), requestCount);
  EXPECT_TRUE(shownPositions.contains("Meter box (new 2)"));
  EXPECT_TRUE(shownPositions.contains("Meter box 12"));
  EXPECT_TRUE(shownPositions.contains("Hydrant 5"));

  Server.ClearFaults();
  ReopenAfter(40);
  shownPositions = VisiblePositions();
  EXPECT_TRUE(shownPositions.contains("Hydrant (new 1)"));
  EXPECT_LT(GeoCoordinate::Distance(shownPositions["Hydrant 3"], newPosition), 0.1);
  EXPECT_FALSE(shownPositions.contains("Hydrant 5"));
  EXPECT_FALSE(shownPositions.contains("Meter box 12"));
  EXPECT_TRUE(untouchedHydrant);
  EXPECT_TRUE(Toasts->Texts.empty());

  // While the map is hidden, the team loses access to all layers but one.
  const Guid remainingLayer = movedHydrant->SceneLayer;
  Server.Fail({.Path = "/placemarks/inbbox", .IsCut = true});
  Map->HideMap();
  SingletonOf<ISceneLayersManager>().SetSceneLayerOptions(Company->Id, Company->TeamSlug, {remainingLayer},
                                                          {remainingLayer}, LayersGroup::All);
  Map->ShowMap();
  Wait(1);
  EXPECT_EQ(DrawnLayers(), std::set<Guid>{remainingLayer});
}

TEST_F(MapScreenTest, SelectedMarkerStaysVisibleUntilDeselected) {
  Open(true);
  ASSERT_TRUE(WaitFor("Hydrant 4"));
  Wait(5);
  auto& selector = SingletonOf<IPlacemarkSelector>();
  const auto markerWidth = [&] {
    float width = 0;
    for (const PlacemarkController* one : Screen->GetAllInChildren<PlacemarkController>(false)) {
      if (one->PlacemarkViewModel->Title != "Hydrant 4") continue;
      EXPECT_EQ(width, 0) << "it is shown twice";
      width = RectOf(one->Object()).Size().x;
    }
    return width;
  };
  const float normalWidth = markerWidth();
  const PlacemarkPtr record = FindDrawn("Hydrant 4")->PlacemarkViewModel;
  Map->SelectPlacemark(FindDrawn("Hydrant 4")->Object());
  EXPECT_EQ(markerWidth(), 2 * normalWidth);
  ZoomTo(2.5f, 17);
  EXPECT_EQ(markerWidth(), 2 * normalWidth);
  ZoomTo(5.5f, 18);
  EXPECT_EQ(markerWidth(), 2 * normalWidth);

  const GeoCoordinate newPosition(record->Latitude + 0.0001, record->Longitude);
  Move(*record, newPosition);
  ReopenAfter(40);
  EXPECT_EQ(markerWidth(), 2 * normalWidth);
  EXPECT_LT(GeoCoordinate::Distance(VisiblePositions()["Hydrant 4"], newPosition), 0.1);
  Map->LocationSearchController->LocationSelected.Invoke({Site.Latitude + 0.3, Site.Longitude});
  Wait(2);
  Click("Toolbar/UserPositionButton");
  Wait(5);
  EXPECT_EQ(markerWidth(), 2 * normalWidth);
  EXPECT_LT(GeoCoordinate::Distance(VisiblePositions()["Hydrant 4"], newPosition), 0.1);

  Delete(*record);
  ReopenAfter(40);
  EXPECT_EQ(markerWidth(), 2 * normalWidth);  // the marker stays until the card of the deleted record is closed
  selector.DeselectPlacemark();
  EXPECT_EQ(markerWidth(), 0);
  Map->SelectPlacemark(FindDrawn("Hydrant 3")->Object());
  selector.DeselectPlacemark();
  EXPECT_TRUE(VisiblePositions().contains("Hydrant 3"));
}

TEST_F(MapScreenTest, LoadsActivatedLayerWhenOnlineAgain) {
  auto& layers = SingletonOf<ISceneLayersManager>();
  const std::vector<Guid> allLayers = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layers.SetActiveLayersForGroup(LayersGroup::All, {allLayers.front()});
  Open(true);
  ASSERT_TRUE(Rig.RunUntil([&] { return DrawnLayers() == std::set<Guid>{allLayers.front()}; }, 30));
  Wait(3);
  Server.Fail({.Path = "/placemarks/inbbox", .IsCut = true});
  layers.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  Wait(5);
  EXPECT_EQ(DrawnLayers(), std::set<Guid>{allLayers.front()});
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return DrawnLayers().size() == 4; }, 30));
}

TEST_F(MapScreenTest, ReloadsLayerAfterOwnChange) {
  Open(true);
  const auto findPlacemark = [&](std::string_view title) {
    for (PlacemarkController* one : Screen->GetAllInChildren<PlacemarkController>(true))
      if (one->PlacemarkViewModel->Title == title) return Ref<PlacemarkController>(one);
    return Ref<PlacemarkController>();
  };
  ASSERT_TRUE(Rig.RunUntil([&] { return findPlacemark("Hydrant 3") && findPlacemark("Hydrant 4"); }, 30));
  Wait(3);
  Map->HideMap();
  Rig.RunFrames();
  const Ref<PlacemarkController> hydrant = findPlacemark("Hydrant 3"), neighbour = findPlacemark("Hydrant 4");
  const PlacemarkPtr record = hydrant->PlacemarkViewModel;
  const NewPosition place{record->Latitude + 0.0001, record->Longitude, 0};
  EXPECT_FALSE(Run(PlacemarkOperationsApi(Server.Url(), SessionProperties())
                       .EditPosition({"acme", "north", record->DataSourceSlug, record->FeatureLayerConfigurationId},
                                     record->Id, std::make_shared<PointDto>(place, std::nullopt)))
                   .IsFaulted());
  SingletonOf<IPlacemarksManager>().AddPlacemark(std::make_shared<PlacemarkBaseDataViewModel>(*record), Site);
  EXPECT_TRUE(hydrant);
  Map->ShowMap();
  Wait(3);
  EXPECT_NEAR(findPlacemark("Hydrant 3")->PlacemarkViewModel->Latitude, record->Latitude + 0.0001, 1e-7);
  EXPECT_FALSE(hydrant);
  EXPECT_TRUE(neighbour);  // still the same object, because its record has not changed
}

TEST_F(MapScreenTest, RemovingPlacemarkKeepsOthers) {
  Open(true);
  const auto drawnPlacemarks = [&] { return Screen->GetAllInChildren<PlacemarkController>(true); };
  ASSERT_TRUE(Rig.RunUntil([&] { return !drawnPlacemarks().empty(); }, 30));
  Placemarks().RemovePlacemarks(TileId(0, 0, 18));  // removes one tile's placemarks while other tiles are being drawn
  Wait(5);
  for (const SceneObject* point : Placemarks().PointPlacemarkContainer->Children())
    EXPECT_FALSE(point->FindChild("Center")) << point->Name() << " has lost its symbol";

  const PlacemarkPtr deletedPlacemark = drawnPlacemarks().front()->PlacemarkViewModel;
  const auto countPartsWithSameId = [&] {
    return std::ranges::count_if(drawnPlacemarks(), [&](const PlacemarkController* one) {
      return one->PlacemarkViewModel->Id == deletedPlacemark->Id;
    });
  };
  const auto partCount = countPartsWithSameId();
  // Gives some parts another data source, in which a different record has the same id.
  auto& layers = SingletonOf<ISceneLayersManager>();
  const std::vector<Guid> allLayers = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  for (PlacemarkController* one : drawnPlacemarks()) {
    if (one->PlacemarkViewModel->Id != deletedPlacemark->Id) continue;
    const auto other = std::make_shared<PlacemarkBaseDataViewModel>(*deletedPlacemark);
    other->DataSourceId = Guid::New();
    other->SceneLayer =
        *std::ranges::find_if(allLayers, [&](const Guid& layer) { return layer != deletedPlacemark->SceneLayer; });
    one->PlacemarkViewModel = other;
  }
  const auto hideAndShowLayer = [&] {
    std::vector<Guid> otherLayers = allLayers;
    std::erase(otherLayers, deletedPlacemark->SceneLayer);
    layers.SetActiveLayersForGroup(LayersGroup::All, otherLayers);
    layers.SetActiveLayersForGroup(LayersGroup::All, allLayers);
    Wait(3);
  };
  hideAndShowLayer();
  EXPECT_EQ(countPartsWithSameId(), 2 * partCount);
  Map->RemovePlacemark(deletedPlacemark->DataSourceId, deletedPlacemark->Id);
  Rig.RunFrames();
  EXPECT_EQ(countPartsWithSameId(), partCount);
  hideAndShowLayer();
  EXPECT_EQ(countPartsWithSameId(), partCount);
}

TEST_F(MapScreenTest, TapWorksWhileThumbRestsOnMap) {
  Open(true);
  ASSERT_TRUE(WaitFor("Hydrant 4"));
  Wait(5);
  Rig.Put(TouchPhase::Began, {8, 300}, 1);
  Rig.Frame();
  Drag({200, 200}, {200, 240});
  Wait(1);
  Rig.Tap(PixelOf(FindDrawn("Hydrant 4")->Object()));
  const auto selected = SingletonOf<IPlacemarkSelector>().GetCurrentPlacemark();
  ASSERT_TRUE(selected);
  EXPECT_EQ(selected->PlacemarkViewModel->Title, "Hydrant 4");
}

// Lines are at most a millimetre wide on the screen, so a tap near a line must select it, too.
TEST_F(MapScreenTest, TapBesideLinesSelectsNearestLine) {
  Open(true);
  const auto positionAt = [this](double east, double north) {
    return Site + GpsUtils::ConvertMetersToGeodetic(north, east, 0, Site.Latitude);
  };
  constexpr double EAST = -86;  // metres from the site, where there are no markers
  Map->LocationSearchController->LocationSelected.Invoke(positionAt(EAST, 3));
  ASSERT_TRUE(WaitFor("Gas main"));
  Wait(3);
  for (const auto& [north, title] : {std::pair(7.0, "Gas main"), {2.4, "Sewer"}}) {
    Rig.Tap(Vector2(Placemarks().LinePlacemarksContainer->ToWorld(
        Vector3(Position().GeoToLocalCoordinates(positionAt(EAST, north)), 0))));
    Wait(0.5);
    const auto selected = SingletonOf<IPlacemarkSelector>().GetCurrentPlacemark();
    ASSERT_TRUE(selected) << title;
    EXPECT_EQ(selected->PlacemarkViewModel->Title, title);
  }
}

TEST_F(MapScreenTest, TapSelectsPlacemark) {
  Open(true);
  auto& placemarks = Placemarks();
  ASSERT_TRUE(Rig.RunUntil([&] { return placemarks.PointPlacemarkContainer->Children().size() > 20; }, 30));
  PlacemarkPtr selected;
  SingletonOf<IPlacemarkSelector>().OnPlacemarkSelected.AddListener(
      &*Owner, [&](const PlacemarkPtr& placemark) { selected = placemark; });
  for (SceneObject* marker : placemarks.PointPlacemarkContainer->Children()) {
    const Vector2 pixel(marker->Position());
    if (std::abs(pixel.x - 200) > 80 || std::abs(pixel.y - 400) > 150) continue;
    Rig.Tap(pixel);
    Wait(0.5);
    ASSERT_TRUE(selected);
    EXPECT_EQ(selected->Id, marker->Name());  // the tap selects this marker, not another one within reach
    return;
  }
  FAIL() << "There is no placemark in the middle of the map.";
}

}  // namespace
}  // namespace plom
