/*
 * Tests the menus through their real builders, with a substitute for the manager of the scene
 * layers. The fixture prepares a company with three layers that are all active, but each test
 * decides whether that company becomes the active one. The tests check that layer changes are
 * applied once and only on closing, that the main menu works without a company, and that elevation
 * modes survive the conversion to flags.
 */
#include "ApplicationOptionsFileStore.h"
#include "Localisation.h"
#include "MainMenuController.h"
#include "PlomTest.h"
#include "SceneLayersMenuController.h"

namespace plom {
namespace {

// Stores the layer options in memory. It is a component so that it can be added to a scene object,
// and the menu obtains it through SingletonOf<ISceneLayersManager>().
struct TestLayersManager : Component, ISceneLayersManager {
  SceneLayersOptions Options{Guid::New(), "default"};
  // Counts only the calls of SetSceneLayerOptions(), the method that the layers menu uses to apply
  // changes.
  int LayerChangeCount = 0;
  const SceneLayersOptions& GetSceneLayersOptions() override { return Options; }
  std::string GetLayerNameById(const Guid&) const override { return {}; }
  void SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> active) override {
    Options.SetGroup(group, Options.SceneLayers(group), std::move(active));
  }
  void SetSceneLayerOptions(const Guid&, const std::string&, std::vector<Guid> layers, std::vector<Guid> active,
                            LayersGroup group) override {
    ++LayerChangeCount;
    Options.SetGroup(group, std::move(layers), std::move(active));
  }
};

class MenusTest : public PlomTest {
 protected:
  MenusTest() {
    // The tests compare texts that the user sees, so the localisation must be loaded before a menu
    // is built.
    LoadLocalisation(ResourceFolder() / "Localisation");
    const auto company = std::make_shared<CompanyViewModel>();
    company->TeamSlug = "default";
    for (const char* name : {"Water", "Gas", "Sewer"}) company->Layers.push_back({Guid::New(), name, false, "#00FF00"});
    Company = company;
    Layers = &SceneObject::Create("Layers")->Add<TestLayersManager>();
    std::vector<Guid> allLayerIds;
    for (const auto& layer : Company->Layers) allLayerIds.push_back(layer.Id);
    // The same list serves as known and as active layers, so the menu opens with all toggles on.
    Layers->Options.SetGroup(LayersGroup::All, allLayerIds, allLayerIds);
  }

  CompanyPtr Company;
  Ref<TestLayersManager> Layers;
};

TEST_F(MenusTest, AppliesLayersWhenMenuCloses) {
  // Must come before the screen is opened, because the menu reads the active company in
  // OnCreated().
  Session->SetProperty("ActiveCompany", Company);
  auto& menu = OpenScreen<SceneLayersMenuController>(&BuildSceneLayersMenu, "Layers");
  const auto layerButtons = menu.Object().GetAllInChildren<SceneLayerButtonController>();
  ASSERT_EQ(layerButtons.size(), 3u);
  const auto selectAllLabel = [&] { return menu.SelectAllButton->Object().GetInChildren<TextGraphic>()->Text(); };
  EXPECT_EQ(selectAllLabel(), "Deselect all");
  // One layer of three is now off, so the label must change at once, without waiting for the menu
  // to close.
  layerButtons[1]->SetState(false);
  EXPECT_EQ(selectAllLabel(), "Select all");
  layerButtons[1]->SetState(true);
  // All toggles match their defaults again, so this call must return without reaching the manager.
  menu.UpdateLayersState();
  EXPECT_EQ(Layers->LayerChangeCount, 0);  // the user has switched a layer off and on again

  // All layers are on, so the click switches them all off. Switching the third on again leaves
  // "Sewer" as the only active layer, which is what the manager must receive on closing.
  menu.SelectAllButton->Click();
  layerButtons[2]->SetState(true);
  EXPECT_EQ(Layers->LayerChangeCount, 0);
  menu.PanelHiddenHandler();
  EXPECT_EQ(Layers->Options.ActiveSceneLayers(LayersGroup::All), std::vector{Company->Layers[2].Id});
  menu.UpdateLayersState();  // a second call must not apply the same changes again
  EXPECT_EQ(Layers->LayerChangeCount, 1);
}

TEST_F(MenusTest, OptionsButtonWorksWithoutCompany) {
  // The session has no active company here, so the menu must cope with options that are not
  // loaded.
  const auto optionsManager = std::make_shared<ApplicationOptionsManager>(
      std::make_shared<ApplicationOptionsFileStore>(Phone.System->Folder.Path, ApplicationOptionsFileStore::FILE_NAME),
      SessionProperties());
  auto& menu = OpenScreen<MainMenuController>(&BuildMainMenu, "Menu");
  // The logo provider can be null, because the menu adds no company row without a company.
  menu.Show(optionsManager, nullptr, false);
  // Collects the events in order, so one comparison shows that the first was raised exactly once
  // and the second not at all.
  std::string raisedRequests;
  menu.OnOptionsMenuRequested.AddListener(RoutineHost.Get(), [&] { raisedRequests += "options "; });
  menu.OnSurfaceOffsetRequested.AddListener(RoutineHost.Get(), [&] { raisedRequests += "offset "; });
  const SceneObject& tiles = *menu.Content->FindChild("Requests");
  // The taps use screen rectangles, which need a finished layout.
  LayOutNow(menu.Object());
  // Taps two buttons. SurfaceOffset is disabled, because the menu was not opened over the scene.
  for (const char* tileName : {"Options", "SurfaceOffset"})
    Rig.Tap(RectOf(*tiles.FindChild(tileName)).ScreenRectangle().Centre());
  EXPECT_EQ(raisedRequests, "options ");
  EXPECT_FALSE(menu.Content->FindChild("CompanyButton"));
}

TEST_F(MenusTest, ConvertsElevationModeToFlagsAndBack) {
  MainMenuOptionsController menuOptions(std::make_shared<ApplicationOptionsManager>(
      std::make_shared<ApplicationOptionsFileStore>(Phone.System->Folder.Path, ApplicationOptionsFileStore::FILE_NAME),
      SessionProperties()));
  // Each case lists the mode, then the expected flag for fixed height, then the one for drift
  // adjustment.
  const std::tuple<ElevationMode, bool, bool> cases[]{{ElevationMode::VerticalDrift, false, true},
                                                      {ElevationMode::FixedHeight, true, false},
                                                      {ElevationMode::None, false, false}};
  for (const auto& [elevationMode, isFixedHeightEnabled, isDriftAdjustmentEnabled] : cases) {
    menuOptions.UpdateElevationMode(elevationMode);
    EXPECT_EQ(menuOptions.Options.IsFixedHeightEnabled, isFixedHeightEnabled);
    EXPECT_EQ(menuOptions.Options.IsAutoVerticalDriftAdjustmentEnabled, isDriftAdjustmentEnabled);
    EXPECT_EQ(menuOptions.GetCurrentElevationMode(), elevationMode);
  }
  // UpdateElevationMode() never sets both flags, so they are set directly to check which one takes
  // precedence.
  menuOptions.Options.IsFixedHeightEnabled = menuOptions.Options.IsAutoVerticalDriftAdjustmentEnabled = true;
  EXPECT_EQ(menuOptions.GetCurrentElevationMode(), ElevationMode::FixedHeight);
}

}  // namespace
}  // namespace plom
