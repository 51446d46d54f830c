// Tests the parts that no program uses yet, so that they keep working.
#include "ARSurfaceMock.h"
#include "AbstractRenderer.h"
#include "ElevationComponentsContainer.h"
#include "ElevationDataTilesCache.h"
#include "IOSLocalAuthentication.h"
#include "ISceneLayersManager.h"
#include "Interpolate.h"
#include "KeyChainStorage.h"
#include "LatencyCompensation.h"
#include "MapSceneLayerSelectionController.h"
#include "MenusBehaviourOrchestrator.h"
#include "PlacemarkHUDMeasurementsController.h"
#include "PlacemarkMapper.h"
#include "PlomTest.h"
#include "SurfacePositionLoader.h"
#include "SwipeablePanel.h"
#include "TemplateMarkers.h"
#include "TestRoot.h"
#include "Widgets.h"

namespace plom {
namespace {

// Keeps the layer options in memory, so that a test can prepare them and read back what a
// controller has selected. GetLayerNameById throws for an id that is not in LayerNames, so a test
// must enter each name before a controller asks for it.
struct FakeLayersManager : Component, ISceneLayersManager {
  SceneLayersOptions Options{Guid::New(), "default"};
  std::map<Guid, std::string> LayerNames;
  const SceneLayersOptions& GetSceneLayersOptions() override { return Options; }
  std::string GetLayerNameById(const Guid& id) const override { return LayerNames.at(id); }
  void SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> active) override {
    // Passes the group's own layers back, so that only the selection changes.
    Options.SetGroup(group, Options.SceneLayers(group), std::move(active));
  }
  void SetSceneLayerOptions(const Guid&, const std::string&, std::vector<Guid> layers, std::vector<Guid> active,
                            LayersGroup group) override {
    Options.SetGroup(group, std::move(layers), std::move(active));
  }
};

class DormantTest : public PlomTest {
 protected:
  static SceneObject& AddCamera() {
    const auto camera = SceneObject::Create("Camera");
    camera->SetTag("MainCamera");
    camera->Add<Camera>();
    // The scene has to keep the camera alive, because the local handle ends here and some callers
    // ignore the result.
    return *camera;
  }
};

// The camera has moved 1 m to the scene's north, along the world's x axis. Its positions after 10:30 are unknown.
TEST_F(DormantTest, AddsCameraMovementToGnssPosition) {
  struct CameraAtOrigin : ITimeMachine {
    std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime time) const override {
      // The default value puts the camera at the origin, so its movement since the fix equals the
      // current position that the test passes, {1, 0, 0}.
      return time > HalfPastTen ? std::nullopt : std::optional(PositionAndRotationValue());
    }
    UtcTime HalfPastTen = *ParseIsoTime("2024-05-01T10:30:00Z");
  };
  // One metre to the north is therefore about 0.000009° of latitude.
  constexpr double METRE_IN_DEGREES = 1 / 111249.0;  // of latitude, near 51.5°
  auto& sceneRoot = SceneObject::Create("Root")->Add<TestRoot>();
  // A quarter turn about the vertical axis points the scene's north along the world's x axis.
  // Without it, the movement along x would not change the latitude.
  sceneRoot.Object().SetEuler({0, 90, 0});
  const auto timeMachine = std::make_shared<CameraAtOrigin>();
  const LatencyCompensation latencyCompensation(timeMachine, &sceneRoot);
  GnssData fix(51.5, -0.12, 10, {});
  // The fix from 10:29 must move by 1 m. For 10:31 the camera's position is unknown, and -1 stands
  // for a fix without a time, so both must keep their coordinate.
  for (const auto& [fixMinutes, expectedMetres] : {std::pair(29, 1.0), std::pair(31, 0.0), std::pair(-1, 0.0)}) {
    // All cases share one fix, so the time of the previous case has to be removed.
    fix.MetaInfo.Gga.FixTime.reset();
    // The time counts from midnight: 29 becomes 10 h 29 min.
    if (fixMinutes > 0) fix.MetaInfo.Gga.FixTime = std::chrono::hours(10) + std::chrono::minutes(fixMinutes);
    const GeoCoordinate correctedCoordinate =
        latencyCompensation.CalculateCoordinateNow(fix, timeMachine->HalfPastTen, {1, 0, 0});
    // The tolerance is 1 % of a metre, so an error of more than 1 cm fails.
    EXPECT_NEAR(correctedCoordinate.Latitude - fix.Latitude, expectedMetres * METRE_IN_DEGREES, METRE_IN_DEGREES * 0.01)
        << fixMinutes;
    // A movement due north must leave the longitude as it is.
    EXPECT_NEAR(correctedCoordinate.Longitude, fix.Longitude, METRE_IN_DEGREES * 0.01);
  }
}

// Also tests that rays pass through the floor's gaps, and that the floor's position is logged.
TEST_F(DormantTest, RaysMissHiddenFloor) {
  auto& floor = SceneObject::Create("Floor")->Add<ARSurfaceMock>();
  // The ray starts 1.5 m above the ground and goes straight down, so x and z alone decide whether
  // it hits.
  const auto hitsFloor = [&](float x, float z) { return floor.GetIntersection({x, 1.5f, z}, -UP).has_value(); };
  EXPECT_FALSE(hitsFloor(0, 0));  // the floor is hidden
  floor.Show();
  EXPECT_TRUE(hitsFloor(0.2f, 0.1f) && hitsFloor(-24, 3.1f) && hitsFloor(23.2f, 2));
  // The point (-23, 3) misses although (-24, 3.1), about 1 m away, hits. This shows that the gaps
  // lie between solid parts.
  EXPECT_FALSE(hitsFloor(-23, 3) || hitsFloor(26, 0));
  AddCamera().SetPosition({2.2f, 1.5f, 2.1f});
  floor.ShouldLogFloorPosition = true;
  Rig.RunFrames(2);
  // The logged point lies below the camera: it has the camera's x and z, but height 0. Two frames
  // must write it only once.
  EXPECT_EQ(Rig.LogCount("(2.2, 0.0, 2.1)"), 1);
}

TEST_F(DormantTest, InterpolatesGridsAndCachesElevationTiles) {
  // A quarter of the way from 0 to 4 is 1, and from 10 to 14 it is 11. Halfway between these two
  // lies 6. Swapped fractions would give 4.5.
  EXPECT_EQ(Interpolate::Interpolate2D(0, 4, 10, 14, 0.25f, 0.5f), 6);
  // Points are numbered row by row, here with 3 in a row, while cells count from 1. Cell (1, 1)
  // thus has the points 0 and 1 and, in the next row, 3 and 4.
  EXPECT_EQ(GridCells::GetPlane(3, 1, 1), (GridCells::Plane{0, 1, 3, 4}));
  EXPECT_EQ(GridCells::GetPlane(3, 2, 2), (GridCells::Plane{4, 5, 7, 8}));
  ElevationDataTilesCache tileCache;
  tileCache.Add("17-1-2", {.Columns = 3});
  tileCache.Add("17-1-2", {.Columns = 5});  // must not replace the data of the first call
  EXPECT_EQ(tileCache.GetElevationTileData("17-1-2").Columns, 3);
}

TEST_F(DormantTest, ConvertsScreenLockErrorsToStatus) {
  const LogPtr log = LogManager::GetLogger("Lock");
  constexpr auto BIOMETRICS = LAPolicy::deviceOwnerAuthenticationWithBiometrics,
                 PASSCODE = LAPolicy::deviceOwnerAuthentication;
  // An empty expected status means that the error yields no status. The two rows with -8 show that
  // the policy matters: the same code gives no status for biometrics, but Canceled for the
  // passcode.
  const struct {
    int ErrorCode;
    LAPolicy Policy;
    std::optional<AuthenticationStatus> ExpectedStatus;
  } cases[]{{-1, BIOMETRICS, AuthenticationStatus::Failed},
            {-2, BIOMETRICS, AuthenticationStatus::Canceled},
            {-3, BIOMETRICS, {}},
            {-5, PASSCODE, AuthenticationStatus::Succeeded},
            {-8, BIOMETRICS, {}},
            {-8, PASSCODE, AuthenticationStatus::Canceled},
            {-77, BIOMETRICS, AuthenticationStatus::Canceled}};
  for (const auto& [errorCode, policy, expectedStatus] : cases)
    EXPECT_EQ(StatusAfterError(static_cast<LAErrorCode>(errorCode), policy, "why", *log), expectedStatus) << errorCode;
  // All cases pass the description "why", so a count of 1 shows that just one of them writes this
  // message.
  EXPECT_EQ(Rig.LogCount("The user failed to provide valid credentials. DESCRIPTION: why"), 1);
}

TEST_F(DormantTest, KeychainStoresValuesOfAnyType) {
  struct TestKeychain : IKeychain {
    std::map<std::string, std::string> Values;
    void Set(const std::string& key, const std::string& value) override { Values[key] = value; }
    std::string Get(const std::string& key) const override { return Values.contains(key) ? Values.at(key) : ""; }
    void Delete(const std::string& key) override { Values.erase(key); }
  };
  const KeyChainStorage storage(std::make_shared<TestKeychain>());
  // Quotes, angle brackets and ampersands often need escaping, and é takes more than one byte in
  // UTF-8. The text must come back unchanged.
  storage.Save("token", std::string("\"<é&"));
  storage.Save("size", 7);
  EXPECT_EQ(storage.Load<std::string>("token"), "\"<é&");
  EXPECT_EQ(storage.Load<int>("size"), 7);
  // Text that is no number must load as no value instead of throwing or becoming 0.
  EXPECT_EQ(storage.Load<int>("token"), std::nullopt);
  storage.Remove("token");
  EXPECT_EQ(storage.Load<std::string>("token"), std::nullopt);
}

TEST_F(DormantTest, LowersObjectByGeoidUndulation) {
  struct FakeUndulationDetector : IGeoidUndulationDetector {
    // The wait before the value makes the loader continue over several steps, so it cannot pass by
    // reading the first thing that is yielded. The function is static and has no parameters, so
    // its coroutine keeps no reference to the detector or to the caller's coordinate.
    static RoutineOf<double> YieldUndulation() {
      co_yield NextFrame{};
      co_yield -32.5;
    }
    RoutineOf<double> DetectUndulation(const GeoCoordinate&) override { return YieldUndulation(); }
  };
  const auto loweredObject = SceneObject::Create("Mark");
  loweredObject->SetLocalPosition({1, 2, 3});
  loweredObject->Add<SurfacePositionLoader>().Init(std::make_shared<FakeUndulationDetector>(), {45.5, -73.6});
  Rig.RunFrames(4);
  // The height becomes 2 - (-32.5) = 34.5. The other two coordinates must not change.
  EXPECT_EQ(loweredObject->LocalPosition(), Vector3(1, 34.5f, 3));
}

TEST_F(DormantTest, DownwardFlickHidesThePanel) {
  const auto canvas = SceneObject::Create("Canvas");
  canvas->Add<Canvas>();
  auto& panelObject = AddRectangle(*canvas, "panel");
  // The panel fills the canvas, so the content's bottom edge should lie at the bottom of the
  // screen, at y = 0.
  RectOf(panelObject).FillParent();
  auto& content = AddImage(panelObject, "content").Object();
  auto& swipeablePanel = panelObject.Add<SwipeablePanel>();
  swipeablePanel.Content = &content;
  swipeablePanel.ContentHeightInPixels = 200;
  swipeablePanel.ShowButtonTemplate = [](SceneObject& parent) -> Button& { return AddButton(parent, "", ""); };
  // Must be set before the first frame, which applies it.
  swipeablePanel.IsShown = false;
  int hideCount = 0;
  swipeablePanel.PanelHidden.AddListener(&swipeablePanel, [&] { ++hideCount; });
  Rig.RunFrames();
  EXPECT_FALSE(panelObject.IsActive());
  EXPECT_EQ(RectOf(content).ScreenRectangle().Minimum.y, 0);
  // The requested 200 and the show button's 16 give 216.
  EXPECT_EQ(RectOf(content).Size().y, 216);  // the height includes the show button
  // The panel's object is inactive until now, and the flicks below need it active.
  swipeablePanel.SwitchState(true);
  // Screen y grows upwards, so a positive distance flicks up. Both flicks start at y = 100 and end
  // at 190 or 10, within the content's height of 216.
  const auto flickVertically = [&](float pixels) {
    Rig.Press({200, 100});
    Rig.Release({200, 100 + pixels});
  };
  flickVertically(90);
  EXPECT_TRUE(panelObject.IsActive());
  flickVertically(-90);
  EXPECT_FALSE(panelObject.IsActive());
  // The panel was hidden on the first frame and by the downward flick. Showing it and flicking
  // upwards must not count.
  EXPECT_EQ(hideCount, 2);
}

TEST_F(DormantTest, LayerButtonsAreInTheirSections) {
  const Ref<FakeLayersManager> layersManager = &SceneObject::Create("Layers")->Add<FakeLayersManager>();
  const auto company = std::make_shared<CompanyViewModel>();
  company->Slug = "Dunhaven";
  Session->SetProperty("ActiveCompany", CompanyPtr(company));
  std::vector<Guid> layerIds;
  // The names decide the sections: Fracs belongs in the frac section and the rock formations in
  // the geology section, while Pads fits neither and goes to Others.
  for (const char* layerName : {"Pads", "Fracs", "Rock formations 1"}) {
    layerIds.push_back(Guid::New());
    layersManager->LayerNames[layerIds.back()] = layerName;
  }
  // Only Fracs is active at first. The toggles below depend on this.
  layersManager->Options.SetGroup(LayersGroup::Cube3D, layerIds, {layerIds[1]});
  const auto panelObject = SceneObject::Create("Panel");
  // All children start inactive, so TextWrapper2 can be active later only if the controller has
  // activated it.
  for (const char* childName : {"Others", "FracSectionContainer", "GeologySectionContainer", "TextWrapper2"})
    SceneObject::Create(childName, panelObject.Get())->SetActive(false);
  auto& layerSelection = panelObject->Add<MapSceneLayerSelectionController>();
  layerSelection.ButtonContainer = panelObject->FindChild("Others");
  layerSelection.Template = [](SceneObject& parent) -> FullInteractableButton& {
    return SceneObject::Create("Button", &parent)->Add<FullInteractableButton>();
  };
  layerSelection.Init(layersManager, LayersGroup::Cube3D);
  Rig.RunFrames(1);
  std::string containerNames;
  for (const auto* button : panelObject->GetAllInChildren<FullInteractableButton>(true))
    containerNames += button->Object().Parent()->Name() + " ";
  // Each container holds exactly one button. The names follow the order in which the children were
  // created, so reordering the list above changes this text.
  EXPECT_EQ(containerNames, "Others FracSectionContainer GeologySectionContainer ");
  EXPECT_TRUE(panelObject->FindChild("TextWrapper2")->IsActive());

  layerSelection.ToggleLayerButton(layerIds[0]);
  layerSelection.ToggleLayerButton(layerIds[1]);
  layerSelection.Done();
  // Toggling reverses each state: Pads becomes active and Fracs inactive. The third layer was
  // never active, so only Pads remains.
  EXPECT_EQ(layersManager->Options.ActiveSceneLayers(LayersGroup::Cube3D), std::vector{layerIds[0]});
}

TEST_F(DormantTest, OnlyOneMenuIsOpenAtATime) {
  auto& menus = SceneObject::Create("Menus")->Add<MenusBehaviourOrchestrator>();
  // The template for Settings adds a component that the test can look up in the open menu. Report
  // needs none, and Help has an entry without a function.
  menus.Templates = {{MenuType::Settings, [](SceneObject& root) { root.Add<FakeLayersManager>(); }},
                     {MenuType::Report, [](SceneObject&) {}},
                     {MenuType::Help, nullptr}};
  menus.ShowMenu(MenuType::Settings);
  EXPECT_TRUE(menus.GetComponentFromActiveMenu<FakeLayersManager>());
  // Help has no function to build it, and the other two have no entry at all. A request for any of
  // them must leave Settings open.
  for (const MenuType unavailableMenu : {MenuType::Help, MenuType::None, MenuType::CompaniesSelection}) {
    menus.ShowMenu(unavailableMenu);
    EXPECT_EQ(menus.CurrentlyActiveMenu(), MenuType::Settings) << ToText(unavailableMenu);
  }
  menus.ShowMenu(MenuType::Report);
  // Opening Report must remove the object of the previous menu.
  EXPECT_FALSE(FindObject("/DynamicObjects/Settings"));
  // Settings is no longer open, so this call must not close Report.
  menus.CloseMenuIfActive(MenuType::Settings);
  EXPECT_EQ(menus.CurrentlyActiveMenu(), MenuType::Report);
  menus.CloseMenuIfActive(MenuType::Report);
  EXPECT_EQ(menus.CurrentlyActiveMenu(), MenuType::None);
}

TEST_F(DormantTest, DepthTextFollowsItsWorldPosition) {
  AddCamera();
  const auto canvas = SceneObject::Create("Canvas");
  canvas->Add<Canvas>();
  auto& measurementsController = canvas->Add<PlacemarkHUDMeasurementsController>();
  measurementsController.SizeTransform = &RectOf(*canvas);
  measurementsController.DepthText = &AddText(*canvas, "Depth", "", {});
  Rig.RunFrames(1);
  // The point lies straight ahead of the camera, in the middle of the view. The expected 25 is
  // thus the text's sideways offset from the point.
  measurementsController.DepthTextWorldPosition = {0, 0, 10};
  measurementsController.TranslateDepthText();
  EXPECT_EQ(measurementsController.DepthTextPosition(), Vector3(25, 0, 0));
  EXPECT_EQ(measurementsController.DepthText->Object().LocalPosition(), Vector3(25, 0, 0));
  measurementsController.DepthTextWorldPosition = {0, 0, -10};  // behind the camera
  measurementsController.TranslateDepthText();
  EXPECT_EQ(measurementsController.DepthTextPosition(), PlacemarkHUDMeasurementsController::DefaultDepthTextPosition);
  // Only the reported position returns to its default. The text object itself stays where it was
  // last placed.
  EXPECT_EQ(measurementsController.DepthText->Object().LocalPosition(), Vector3(25, 0, 0));
}

TEST_F(DormantTest, ConvertsFullRecordToBaseRecord) {
  PlacemarkFullDataViewModel fullRecord;
  fullRecord.Id = "7";
  fullRecord.Title = "Valve";
  fullRecord.Geometry = std::make_shared<PointGeometry>();
  // This flag and the next differ from their defaults, so the check below notices if the mapper
  // copies them to the base record.
  fullRecord.IsAltitudeFieldValue = true;
  fullRecord.HasLayerAttachments = true;
  const PlacemarkPtr baseRecord = MapPlacemarkFullDataToBaseDataViewModel(&fullRecord);
  EXPECT_EQ(baseRecord->Id + baseRecord->Title, "7Valve");
  // Both records share one geometry object, so a change to it through one shows in the other.
  EXPECT_EQ(baseRecord->Geometry, fullRecord.Geometry);
  EXPECT_FALSE(baseRecord->IsAltitudeFieldValue || baseRecord->HasLayerAttachments);
  // A null record gives a new base record instead of a null pointer, and one log entry that names
  // the argument.
  EXPECT_EQ(MapPlacemarkFullDataToBaseDataViewModel(nullptr)->Id, "");
  EXPECT_EQ(Rig.LogCount("placemarkFullData"), 1);
}

}  // namespace
}  // namespace plom
