/*
 * Checks the pit's configuration from three sides: the object and shader values it leads to, the
 * texts shown for it, and the menu that edits it. The fixture creates the camera, the orientation
 * component and the configurator that the tests share, but no pit. Changes made through the
 * configurator or the menu meet in the same ScenePit, where the tests read them back.
 */
#include "Camera.h"
#include "PitViewBubbleController.h"
#include "PitViewConfigurationMenu.h"
#include "PitViewTypeConfigurator.h"
#include "PlomTest.h"
#include "Widgets.h"

namespace plom {
namespace {

class PitTest : public PlomTest {
 protected:
  PitTest() {
    const auto camera = SceneObject::Create("Camera");
    camera->SetTag("MainCamera");
    camera->Add<Camera>();
    SceneObject::Create("Orientation")->Add<DisplayOrientation>();
    Configurator = &SceneObject::Create("MainScene")->Add<PitViewTypeConfigurator>();
  }
  static DefaultPitViewController* Pit() { return FindComponent<DefaultPitViewController>(); }
  Ref<PitViewTypeConfigurator> Configurator;
};

TEST_F(PitTest, AppliesConfigurationToObjectAndShaders) {
  // With no pit set, these are the values of NO_PIT that the configurator wrote when it was
  // created.
  EXPECT_EQ(GetGlobalShaderFloat("PitViewRadius"), 0);
  EXPECT_EQ(GetGlobalShaderVector("PitViewPosition").x, 999999);
  Configurator->SetMeasurementSystem(MeasurementSystem::Imperial);
  EXPECT_EQ(Rig.LogCount("No one pit view type was initialized"), 1);

  Configurator->SetPitViewType(PitViewType::Cylinder);
  // The fields are position, diameter and height, so the scale expected below is (2, 3, 2) and the
  // radius is 2 / 2 = 1.
  Configurator->Configuration() = {{3, -1, 0}, 2, 3};
  Rig.RunFrames(2);
  EXPECT_EQ(GetGlobalShaderFloat("CylinderHeightOffset"), 0.5f);
  EXPECT_EQ(Pit()->Object().Position(), Vector3(3, -1, 0));
  EXPECT_EQ(Pit()->Object().LocalScale(), Vector3(2, 3, 2));
  EXPECT_NEAR(Pit()->Object().Euler().y, 90, 1e-3);  // the pit's forward axis points away from the user
  EXPECT_EQ(GetGlobalShaderFloat("PitViewRadius"), 1);
  for (const PitViewType type : {PitViewType::Pit, PitViewType::Portal}) {
    Configurator->SetPitViewType(type);
    Rig.RunFrames(2);
    EXPECT_EQ(GetGlobalShaderFloat("CylinderHeightOffset"), 0);
    // A second controller would mean that the previous pit was not destroyed.
    EXPECT_EQ(FindComponents<DefaultPitViewController>().size(), 1u);
  }
  Configurator->DestroyPitView();
  Rig.RunFrames(2);
  EXPECT_EQ(Pit(), nullptr);
  EXPECT_EQ(GetGlobalShaderFloat("PitViewRadius"), 0);
}

TEST_F(PitTest, FormatsSizeInMetresOrFeet) {
  using enum MeasurementSystem;
  for (const auto& [sliderMetres, measurementSystem, expectedText] :
       {std::tuple(12.3f, Metric, "12m"), std::tuple(9.87f, Metric, "9.9m"), std::tuple(3.0f, Imperial, "10'")})
    EXPECT_EQ(SliderValueText(sliderMetres, measurementSystem), expectedText);
  // The menu shows whole feet, the bubble one decimal: 3 m is about 9.84 feet, which gives 10' in
  // one and 9.8' in the other.
  const PitViewConfiguration pit{{}, 2, 3};
  EXPECT_EQ(PitSizeText(pit, Metric), "2.0m x 3.0m");
  EXPECT_EQ(PitSizeText(pit, Imperial), "6.6' x 9.8'");
}

TEST_F(PitTest, MenuChangesPitInPortraitAndLandscape) {
  Configurator->SetPitViewType(PitViewType::Pit);
  Configurator->Configuration() = {{}, 2, 3};
  auto& menu = Instantiate(&BuildPitViewConfigurationMenu, "Menu")->Get<PitViewConfigurationMenuDispatcher>()[0];
  std::vector<PitViewType> chosenTypes;
  menu.PitViewTypeChanged.AddListener(&*RoutineHost, [&](PitViewType type) { chosenTypes.push_back(type); });
  menu.Initialize(PitViewType::Pit);
  // Looked up on each call, because turning the phone changes the visible panel.
  const auto findVisibleMenu = [&]() -> PitViewMenuController& {
    return *menu.Orientation->TryGetComponentFromMenu<PitViewMenuController>();
  };
  const auto findToggle = [&](PitViewType type) -> Toggle& {
    for (PitViewTypeToggle* typeToggle : findVisibleMenu().Object().GetAllInChildren<PitViewTypeToggle>())
      if (typeToggle->Type == type) return *typeToggle->ToggleButton;
    throw std::logic_error("There is no such toggle.");
  };
  EXPECT_EQ(findVisibleMenu().DepthSlider->Value(), 3);
  EXPECT_TRUE(findToggle(PitViewType::Pit).IsOn());
  findVisibleMenu().DepthSlider->SetValue(5);
  findToggle(PitViewType::Portal).SetOn(true);

  Phone.Screen->Turn(ScreenOrientation::LandscapeLeft);
  Rig.Wait(0.4);
  // The landscape slider was not moved; its 5 comes from the ScenePit that the portrait slider
  // changed.
  EXPECT_EQ(findVisibleMenu().DepthSlider->Value(), 5);
  EXPECT_TRUE(findToggle(PitViewType::Portal).IsOn());
  findVisibleMenu().DiameterSlider->SetValue(4);
  findToggle(PitViewType::Cylinder).SetOn(true);
  EXPECT_EQ(Configurator->Configuration(), (PitViewConfiguration{{}, 4, 5}));
  // The initial type and the refilled panel are absent, as neither is a choice of the user.
  EXPECT_EQ(chosenTypes, (std::vector{PitViewType::Portal, PitViewType::Cylinder}));
}

}  // namespace
}  // namespace plom
