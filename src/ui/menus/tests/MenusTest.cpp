#include "ApplicationOptionsFileStore.h"
#include "Localisation.h"
#include "MainMenuController.h"
#include "MapSceneLayerSelectionController.h"
#include "MenusBehaviourOrchestrator.h"
#include "RoomTest.h"
#include "SceneLayersMenuController.h"

namespace plom {
namespace {

struct TestLayers : Component, ISceneLayersManager {
  SceneLayersOptions Options{Guid::New(), "default"};
  std::map<Guid, std::string> Names;
  int Changes = 0;
  const SceneLayersOptions& GetSceneLayersOptions() override { return Options; }
  std::string GetLayerNameById(const Guid& id) const override { return Names.at(id); }
  void SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> active) override {
    Options.SetGroup(group, Options.SceneLayers(group), std::move(active));
  }
  void SetSceneLayerOptions(const Guid&, const std::string&, std::vector<Guid> layers, std::vector<Guid> active,
                            LayersGroup group) override {
    ++Changes;
    Options.SetGroup(group, std::move(layers), std::move(active));
  }
};

class MenusTest : public RoomTest {
 protected:
  MenusTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    const auto company = std::make_shared<CompanyViewModel>();
    company->TeamSlug = "default";
    for (const char* name : {"Water", "Gas", "Sewer"}) company->Layers.push_back({Guid::New(), name, false, "#00FF00"});
    Company = company;
    Layers = &SceneObject::Create("Layers")->Add<TestLayers>();
    std::vector<Guid> ids;
    for (const auto& layer : Company->Layers) ids.push_back(layer.Id);
    Layers->Options.SetGroup(LayersGroup::All, ids, ids);
  }

  CompanyPtr Company;
  Ref<TestLayers> Layers;
};

TEST_F(MenusTest, LayersCountOnceTheMenuCloses) {
  Session->SetProperty("ActiveCompany", Company);
  auto& menu = OpenScreen<SceneLayersMenuController>(&BuildSceneLayersMenu, "Layers");
  const auto buttons = menu.Object().GetAllInChildren<SceneLayerButtonController>();
  ASSERT_EQ(buttons.size(), 3u);
  const auto label = [&] { return menu.SelectAllButton->Object().GetInChildren<TextGraphic>()->Text(); };
  EXPECT_EQ(label(), "Deselect all");
  buttons[1]->SetState(false);
  EXPECT_EQ(label(), "Select all");
  buttons[1]->SetState(true);
  menu.UpdateLayersState();
  EXPECT_EQ(Layers->Changes, 0);  // as it was

  menu.SelectAllButton->Click();
  buttons[2]->SetState(true);
  EXPECT_EQ(Layers->Changes, 0);
  menu.PanelHiddenHandler();
  EXPECT_EQ(Layers->Options.ActiveSceneLayers(LayersGroup::All), std::vector{Company->Layers[2].Id});
  menu.UpdateLayersState();  // by whoever destroys the menu
  EXPECT_EQ(Layers->Changes, 1);
}

TEST_F(MenusTest, ThePanelInTheSceneKeepsSomeLayersApart) {
  const auto company = std::make_shared<CompanyViewModel>();
  company->Slug = "Dunhaven";
  Session->SetProperty("ActiveCompany", CompanyPtr(company));
  std::vector<Guid> ids;
  for (const char* name : {"Pads", "Fracs", "Rock formations 1"}) {
    ids.push_back(Guid::New());
    Layers->Names[ids.back()] = name;
  }
  Layers->Options.SetGroup(LayersGroup::Cube3D, ids, {ids[1]});
  const auto root = SceneObject::Create("Panel");
  for (const char* part : {"Others", "FracSectionContainer", "GeologySectionContainer", "TextWrapper2"})
    SceneObject::Create(part, root.Get())->SetActive(false);
  auto& panel = root->Add<MapSceneLayerSelectionController>();
  panel.ButtonContainer = root->FindChild("Others");
  panel.Template = [](SceneObject& parent) -> FullInteractableButton& {
    return SceneObject::Create("Button", &parent)->Add<FullInteractableButton>();
  };
  panel.Init(Layers, LayersGroup::Cube3D);
  Rig.RunFrames(1);
  std::string places;
  for (const auto* button : root->GetAllInChildren<FullInteractableButton>(true))
    places += button->Object().Parent()->Name() + " ";
  EXPECT_EQ(places, "Others FracSectionContainer GeologySectionContainer ");
  EXPECT_TRUE(root->FindChild("TextWrapper2")->IsActive());

  panel.ToggleLayerButton(ids[0]);
  panel.ToggleLayerButton(ids[1]);
  panel.Done();
  EXPECT_EQ(Layers->Options.ActiveSceneLayers(LayersGroup::Cube3D), std::vector{ids[0]});
}

TEST_F(MenusTest, OneMenuAtATime) {
  auto& menus = SceneObject::Create("Menus")->Add<MenusBehaviourOrchestrator>();
  menus.Templates = {{MenuType::Settings, [](SceneObject& root) { root.Add<TestLayers>(); }},
                     {MenuType::Report, [](SceneObject&) {}},
                     {MenuType::Help, nullptr}};
  menus.ShowMenu(MenuType::Settings);
  EXPECT_TRUE(menus.GetComponentFromActiveMenu<TestLayers>());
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

TEST_F(MenusTest, TheMainMenuOpensAndAsksWithoutACompany) {
  const auto options = std::make_shared<ApplicationOptionsManager>(
      std::make_shared<ApplicationOptionsFileStore>(Phone.System->Folder.Path, ApplicationOptionsFileStore::FILE_NAME),
      SessionProperties());
  auto& menu = OpenScreen<MainMenuController>(&BuildMainMenu, "Menu");
  menu.Show(options, nullptr, false);
  std::string requests;
  menu.OnOptionsMenuRequested.AddListener(Owner.Get(), [&] { requests += "options "; });
  menu.OnSurfaceOffsetRequested.AddListener(Owner.Get(), [&] { requests += "offset "; });
  const SceneObject& tiles = *menu.Content->FindChild("Requests");
  LayOutNow(menu.Object());
  for (const char* tile : {"Options", "SurfaceOffset"})  // the second one only in the scene
    Rig.Tap(RectOf(*tiles.FindChild(tile)).ScreenRectangle().Centre());
  EXPECT_EQ(requests, "options ");
  EXPECT_FALSE(menu.Content->FindChild("CompanyButton"));
}

TEST_F(MenusTest, TheElevationModeIsStoredAsTwoFlags) {
  MainMenuOptionsController options(std::make_shared<ApplicationOptionsManager>(
      std::make_shared<ApplicationOptionsFileStore>(Phone.System->Folder.Path, ApplicationOptionsFileStore::FILE_NAME),
      SessionProperties()));
  const std::tuple<ElevationMode, bool, bool> cases[]{{ElevationMode::VerticalDrift, false, true},
                                                      {ElevationMode::FixedHeight, true, false},
                                                      {ElevationMode::None, false, false}};
  for (const auto& [mode, isFixed, isCorrected] : cases) {
    options.UpdateElevationMode(mode);
    EXPECT_EQ(options.Options.IsFixedHeightEnabled, isFixed);
    EXPECT_EQ(options.Options.IsAutoVerticalDriftAdjustmentEnabled, isCorrected);
    EXPECT_EQ(options.GetCurrentElevationMode(), mode);
  }
  options.Options.IsFixedHeightEnabled = options.Options.IsAutoVerticalDriftAdjustmentEnabled = true;
  EXPECT_EQ(options.GetCurrentElevationMode(), ElevationMode::FixedHeight);
}

}  // namespace
}  // namespace plom
