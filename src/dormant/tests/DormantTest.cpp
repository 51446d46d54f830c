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

struct NamedLayers : Component, ISceneLayersManager {
  SceneLayersOptions Options{Guid::New(), "default"};
  std::map<Guid, std::string> Names;
  const SceneLayersOptions& GetSceneLayersOptions() override { return Options; }
  std::string GetLayerNameById(const Guid& id) const override { return Names.at(id); }
  void SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> active) override {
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
    return *camera;
  }
};

// The scene's north is the world's x axis. The camera's position is known until 10:30.
TEST_F(DormantTest, FixIsCorrectedByTheCamerasMovement) {
  struct AtOrigin : ITimeMachine {
    std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime time) const override {
      return time > HalfPastTen ? std::nullopt : std::optional(PositionAndRotationValue());
    }
    UtcTime HalfPastTen = *ParseIsoTime("2024-05-01T10:30:00Z");
  };
  constexpr double METRE = 1 / 111249.0;  // in degrees of latitude, near 51.5°
  auto& root = SceneObject::Create("Root")->Add<TestRoot>();
  root.Object().SetEuler({0, 90, 0});
  const auto timeMachine = std::make_shared<AtOrigin>();
  const LatencyCompensation compensation(timeMachine, &root);
  GnssData fix(51.5, -0.12, 10, {});
  for (const auto& [minutes, expectedMetres] : {std::pair(29, 1.0), std::pair(31, 0.0), std::pair(-1, 0.0)}) {
    fix.MetaInfo.Gga.FixTime.reset();
    if (minutes > 0) fix.MetaInfo.Gga.FixTime = std::chrono::hours(10) + std::chrono::minutes(minutes);
    const GeoCoordinate now = compensation.CalculateCoordinateNow(fix, timeMachine->HalfPastTen, {1, 0, 0});
    EXPECT_NEAR(now.Latitude - fix.Latitude, expectedMetres * METRE, METRE * 0.01) << minutes;
    EXPECT_NEAR(now.Longitude, fix.Longitude, METRE * 0.01);
  }
}

TEST_F(DormantTest, RaysHitOnlyTheVisibleFloor) {
  auto& floor = SceneObject::Create("Floor")->Add<ARSurfaceMock>();
  const auto hitsFloor = [&](float x, float z) { return floor.GetIntersection({x, 1.5f, z}, -UP).has_value(); };
  EXPECT_FALSE(hitsFloor(0, 0));  // the floor is hidden
  floor.Show();
  EXPECT_TRUE(hitsFloor(0.2f, 0.1f) && hitsFloor(-24, 3.1f) && hitsFloor(23.2f, 2));
  EXPECT_FALSE(hitsFloor(-23, 3) || hitsFloor(26, 0));
  AddCamera().SetPosition({2.2f, 1.5f, 2.1f});
  floor.IsHeightRequest = true;
  Rig.RunFrames(2);
  EXPECT_EQ(Rig.LogCount("(2.2, 0.0, 2.1)"), 1);
}

TEST_F(DormantTest, InterpolatesGridsAndCachesElevationTiles) {
  EXPECT_EQ(Interpolate::Interpolate2D(0, 4, 10, 14, 0.25f, 0.5f), 6);
  EXPECT_EQ(GridCells::GetPlane(3, 1, 1), (GridCells::Plane{0, 1, 3, 4}));
  EXPECT_EQ(GridCells::GetPlane(3, 2, 2), (GridCells::Plane{4, 5, 7, 8}));
  ElevationDataTilesCache tiles;
  tiles.Add("17-1-2", {.Columns = 3});
  tiles.Add("17-1-2", {.Columns = 5});  // must not replace the data of the first call
  EXPECT_EQ(tiles.GetElevationTileData("17-1-2").Columns, 3);
}

TEST_F(DormantTest, EachScreenLockErrorHasAResult) {
  const LogPtr log = LogManager::GetLogger("Lock");
  constexpr auto BIOMETRICS = LAPolicy::deviceOwnerAuthenticationWithBiometrics,
                 PASSCODE = LAPolicy::deviceOwnerAuthentication;
  const struct {
    int Error;
    LAPolicy Policy;
    std::optional<AuthenticationStatus> Status;
  } cases[]{{-1, BIOMETRICS, AuthenticationStatus::Failed},
            {-2, BIOMETRICS, AuthenticationStatus::Canceled},
            {-3, BIOMETRICS, {}},
            {-5, PASSCODE, AuthenticationStatus::Succeeded},
            {-8, BIOMETRICS, {}},
            {-8, PASSCODE, AuthenticationStatus::Canceled},
            {-77, BIOMETRICS, AuthenticationStatus::Canceled}};
  for (const auto& [error, policy, status] : cases)
    EXPECT_EQ(StatusAfter(static_cast<LAErrorCode>(error), policy, "why", *log), status) << error;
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
  storage.Save("token", std::string("\"<é&"));
  storage.Save("size", 7);
  EXPECT_EQ(storage.Load<std::string>("token"), "\"<é&");
  EXPECT_EQ(storage.Load<int>("size"), 7);
  EXPECT_EQ(storage.Load<int>("token"), std::nullopt);
  storage.Remove("token");
  EXPECT_EQ(storage.Load<std::string>("token"), std::nullopt);
}

TEST_F(DormantTest, ObjectMovesDownToTheGeoid) {
  struct Detector : IGeoidUndulationDetector {
    static RoutineOf<double> Answer() {
      co_yield NextFrame{};
      co_yield -32.5;
    }
    RoutineOf<double> DetectUndulation(const GeoCoordinate&) override { return Answer(); }
  };
  const auto object = SceneObject::Create("Mark");
  object->SetLocalPosition({1, 2, 3});
  object->Add<SurfacePositionLoader>().Init(std::make_shared<Detector>(), {45.5, -73.6});
  Rig.RunFrames(4);
  EXPECT_EQ(object->LocalPosition(), Vector3(1, 34.5f, 3));
}

TEST_F(DormantTest, DownwardFlickHidesThePanel) {
  const auto canvas = SceneObject::Create("Canvas");
  canvas->Add<Canvas>();
  auto& object = AddRectangle(*canvas, "panel");
  RectOf(object).Stretch();
  auto& content = AddImage(object, "content").Object();
  auto& panel = object.Add<SwipeablePanel>();
  panel.Content = &content;
  panel.ContentHeightInPixels = 200;
  panel.ShowButtonTemplate = [](SceneObject& parent) -> Button& { return AddButton(parent, "", ""); };
  panel.IsShown = false;
  int hideCount = 0;
  panel.PanelHidden.AddListener(&panel, [&] { ++hideCount; });
  Rig.RunFrames();
  EXPECT_FALSE(object.IsActive());
  EXPECT_EQ(RectOf(content).ScreenRectangle().Minimum.y, 0);
  EXPECT_EQ(RectOf(content).Size().y, 216);  // the height includes the button
  panel.SwitchState(true);
  const auto flick = [&](float pixels) {
    Rig.Press({200, 100});
    Rig.Lift({200, 100 + pixels});
  };
  flick(90);
  EXPECT_TRUE(object.IsActive());
  flick(-90);
  EXPECT_FALSE(object.IsActive());
  EXPECT_EQ(hideCount, 2);
}

TEST_F(DormantTest, LayerButtonsAreInTheirSections) {
  const Ref<NamedLayers> layersManager = &SceneObject::Create("Layers")->Add<NamedLayers>();
  const auto company = std::make_shared<CompanyViewModel>();
  company->Slug = "Dunhaven";
  Session->SetProperty("ActiveCompany", CompanyPtr(company));
  std::vector<Guid> ids;
  for (const char* name : {"Pads", "Fracs", "Rock formations 1"}) {
    ids.push_back(Guid::New());
    layersManager->Names[ids.back()] = name;
  }
  layersManager->Options.SetGroup(LayersGroup::Cube3D, ids, {ids[1]});
  const auto root = SceneObject::Create("Panel");
  for (const char* part : {"Others", "FracSectionContainer", "GeologySectionContainer", "TextWrapper2"})
    SceneObject::Create(part, root.Get())->SetActive(false);
  auto& panel = root->Add<MapSceneLayerSelectionController>();
  panel.ButtonContainer = root->FindChild("Others");
  panel.Template = [](SceneObject& parent) -> FullInteractableButton& {
    return SceneObject::Create("Button", &parent)->Add<FullInteractableButton>();
  };
  panel.Init(layersManager, LayersGroup::Cube3D);
  Rig.RunFrames(1);
  std::string containers;
  for (const auto* button : root->GetAllInChildren<FullInteractableButton>(true))
    containers += button->Object().Parent()->Name() + " ";
  EXPECT_EQ(containers, "Others FracSectionContainer GeologySectionContainer ");
  EXPECT_TRUE(root->FindChild("TextWrapper2")->IsActive());

  panel.ToggleLayerButton(ids[0]);
  panel.ToggleLayerButton(ids[1]);
  panel.Done();
  EXPECT_EQ(layersManager->Options.ActiveSceneLayers(LayersGroup::Cube3D), std::vector{ids[0]});
}

TEST_F(DormantTest, OnlyOneMenuIsOpenAtATime) {
  auto& menus = SceneObject::Create("Menus")->Add<MenusBehaviourOrchestrator>();
  menus.Templates = {{MenuType::Settings, [](SceneObject& root) { root.Add<NamedLayers>(); }},
                     {MenuType::Report, [](SceneObject&) {}},
                     {MenuType::Help, nullptr}};
  menus.ShowMenu(MenuType::Settings);
  EXPECT_TRUE(menus.GetComponentFromActiveMenu<NamedLayers>());
  for (const MenuType refused : {MenuType::Help, MenuType::None, MenuType::CompaniesSelection}) {
    menus.ShowMenu(refused);
    EXPECT_EQ(menus.CurrentlyActiveMenu(), MenuType::Settings) << ToText(refused);
  }
  menus.ShowMenu(MenuType::Report);
  EXPECT_FALSE(FindObject("/DynamicObjects/Settings"));
  menus.CloseMenuIfActive(MenuType::Settings);
  EXPECT_EQ(menus.CurrentlyActiveMenu(), MenuType::Report);
  menus.CloseMenuIfActive(MenuType::Report);
  EXPECT_EQ(menus.CurrentlyActiveMenu(), MenuType::None);
}

TEST_F(DormantTest, MeasurementsFollowTheirScenePositions) {
  AddCamera();
  const auto canvas = SceneObject::Create("Canvas");
  canvas->Add<Canvas>();
  auto& measurements = canvas->Add<PlacemarkHUDMeasurementsController>();
  measurements.SizeTransform = &RectOf(*canvas);
  measurements.DepthText = &AddText(*canvas, "Depth", "", {});
  Rig.RunFrames(1);
  measurements.DepthTextWorldPosition = {0, 0, 10};
  measurements.TranslateDepthText();
  EXPECT_EQ(measurements.DepthTextPosition(), Vector3(25, 0, 0));
  EXPECT_EQ(measurements.DepthText->Object().LocalPosition(), Vector3(25, 0, 0));
  measurements.DepthTextWorldPosition = {0, 0, -10};  // behind the camera
  measurements.TranslateDepthText();
  EXPECT_EQ(measurements.DepthTextPosition(), PlacemarkHUDMeasurementsController::DefaultDepthTextPosition);
  EXPECT_EQ(measurements.DepthText->Object().LocalPosition(), Vector3(25, 0, 0));
}

TEST_F(DormantTest, ConvertsFullRecordToBaseRecord) {
  PlacemarkFullDataViewModel fullRecord;
  fullRecord.Id = "7";
  fullRecord.Title = "Valve";
  fullRecord.Geometry = std::make_shared<PointGeometry>();
  fullRecord.IsAltitudeFieldValue = true;
  fullRecord.HasLayerAttachments = true;
  const PlacemarkPtr base = MapPlacemarkFullDataToBaseDataViewModel(&fullRecord);
  EXPECT_EQ(base->Id + base->Title, "7Valve");
  EXPECT_EQ(base->Geometry, fullRecord.Geometry);
  EXPECT_FALSE(base->IsAltitudeFieldValue || base->HasLayerAttachments);
  EXPECT_EQ(MapPlacemarkFullDataToBaseDataViewModel(nullptr)->Id, "");
  EXPECT_EQ(Rig.LogCount("placemarkFullData"), 1);
}

}  // namespace
}  // namespace plom
