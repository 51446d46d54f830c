#include "AdjustmentCalibrationSliderController.h"
#include "DialogScreenController.h"
#include "PlomTest.h"
#include "Screens.h"
#include "SymbolController.h"
#include "TestPlacemarks.h"

namespace plom {
namespace {

struct TestScreenController : Component {};

class SharedWidgetsTest : public PlomTest {
 protected:
  SharedWidgetsTest() : Root(&OpenScreen<TestScreenController>(&Build, "Screen").Object()) {}
  static void Build(SceneObject& root) {
    AddScreen(root, ScreenLayer::Screen);
    root.Add<TestScreenController>();
  }
  void Tap(const SceneObject& object) {
    LayOutNow(*Root);
    Rig.Tap(object.Get<RectTransform>()->ScreenRectangle().Centre());
  }

  const Ref<SceneObject> Root;
};

TEST_F(SharedWidgetsTest, DialogRunsActionOfTappedButton) {
  auto& dialog = AddConfirmationDialog(*Root);
  std::string calledActions;
  const auto showDialog = [&](const std::string& question, std::size_t buttonCount) {
    std::vector<DialogButtonDto> buttons;
    for (std::size_t i = 0; i < buttonCount; ++i)
      buttons.push_back({question + std::to_string(i), [&, question, i] {
                           calledActions += question + std::to_string(i) + " ";
                           dialog.HideDialog();
                         }});
    dialog.ShowDialog(question + "?", ButtonsLayout::Horizontal, std::move(buttons));
    Rig.RunFrames(2);
  };
  const auto buttonAt = [&](std::size_t i) { return dialog.HorizontalLayout->FindChild("Container")->Child(i); };

  showDialog("a", 2);
  EXPECT_EQ(dialog.HorizontalLayout->FindChild("Header")->Get<TextGraphic>()->Text(), "a?");
  EXPECT_EQ(buttonAt(1)->GetInChildren<TextGraphic>()->Text(), "a1");
  Tap(*buttonAt(1));
  EXPECT_FALSE(dialog.Object().IsActive());
  showDialog("b", 2);
  Tap(*buttonAt(0));
  EXPECT_EQ(calledActions, "a1 b0 ");

  dialog.AskToConfirm("d?", "d1", {});
  EXPECT_EQ(buttonAt(1)->Get<ImageGraphic>()->Tint(), ACCENT_COLOUR);
  dialog.AskToDiscard({});  // the answer's button must be red again, not blue as after AskToConfirm()
  EXPECT_EQ(buttonAt(1)->Get<ImageGraphic>()->Tint(), DANGER_COLOUR);
  dialog.HideDialog();

  TakeLogTexts();
  showDialog("c", 3);  // logs an error, because the horizontal layout has only two buttons
  EXPECT_FALSE(dialog.Object().IsActive());
  EXPECT_THAT(TakeLogTexts(), ::testing::Contains(::testing::HasSubstr("can`t have more than 3 elements")));
}

TEST_F(SharedWidgetsTest, ShowsPlacemarkSymbolOrTypeIcon) {
  struct Placemarks : TestPlacemarks {
    TexturePtr GetPlacemarkGisSymbol(const std::string& key) const override {
      return key == "valve" ? DiscSprite().Image : nullptr;
    }
  };
  SceneObject::Create("Placemarks")->Add<Placemarks>();
  auto& symbolController = AddRectangle(*Root, "Symbol").Add<SymbolController>();
  AddSymbolImages(symbolController);
  const struct {
    const char* Key;
    ObjectType Type;
    Ref<ImageGraphic> VisibleImage;
    Colour Tint;
  } cases[]{{"valve", ObjectType::Line, symbolController.PlacemarkGisSymbol, WHITE},
            {"unknown", ObjectType::Line, symbolController.DefaultLineIcon, {1, 0, 0, 1}},
            {"", ObjectType::Point, symbolController.PointPlacemarkIcon, {1, 0, 0, 1}},
            {"", ObjectType::Area, symbolController.PlacemarkDefaultIcon, {1, 0, 0, 1}},
            {"", ObjectType::Model3D, symbolController.PlacemarkDefaultIcon, {0.5f, 0.5f, 0.5f, 1}}};
  for (const auto& [symbolKey, objectType, visibleImage, tint] : cases) {
    symbolController.SetSymbol(symbolKey, "#FF0000", objectType);
    EXPECT_TRUE(visibleImage->Object().IsActive()) << symbolKey;
    EXPECT_EQ(visibleImage->Tint(), tint) << symbolKey;
    // No other image is visible.
    EXPECT_EQ(symbolController.Object().GetAllInChildren<ImageGraphic>().size(), 1u) << symbolKey;
  }
}

TEST_F(SharedWidgetsTest, DraggingExtendsEndlessScale) {
  auto& slider = AddEndlessSlider(*Root, "Height", SliderControl::Orientation::Vertical, 1, 2000);
  const auto findMarkPositions = [&] {
    Rig.RunFrames(1);
    std::vector<float> markPositions;
    for (const auto* mark : slider.Object().GetAllInChildren<ScaleBounds>()) markPositions.push_back(mark->MiddleValue);
    std::ranges::sort(markPositions);
    return markPositions;
  };
  std::vector<float> reportedValues;
  const auto subscription =
      slider.OnSliderValueChanged.Subscribe([&](float value) { reportedValues.push_back(value); });
  slider.Initialize(-350);
  EXPECT_EQ(findMarkPositions(), (std::vector<float>{-200, 0, 200, 400, 600}));
  slider.Initialize(350);  // screens initialise their slider again each time they appear
  EXPECT_EQ(findMarkPositions(), (std::vector<float>{-600, -400, -200, 0, 200}));
  EXPECT_TRUE(reportedValues.empty());

  // The user drags the slider by 250 pixels in one frame. Before the drag, the slider's value is 350.
  const Vector2 sliderCentre = RectOf(slider.Object()).ScreenRectangle().Centre();
  Rig.Press(sliderCentre);
  Rig.MoveTo(sliderCentre + Vector2(0, 250));
  Rig.Release(sliderCentre + Vector2(0, 250));
  EXPECT_EQ(reportedValues, std::vector<float>{600});
  EXPECT_EQ(findMarkPositions().front(), -800);
  EXPECT_EQ(slider.ScalesContainer->AnchoredPosition().y, 600);

  slider.SetSliderValue(5000);
  EXPECT_EQ(reportedValues.back(), 2000);
  EXPECT_EQ(findMarkPositions(), (std::vector<float>{-2400, -2200, -2000, -1800, -1600}));
  slider.ResetSliderValue();
  EXPECT_EQ(slider.SliderControl->Value, 0);
  EXPECT_EQ(reportedValues.size(), 2u);
}

TEST_F(SharedWidgetsTest, RejectsInvalidIconDrawings) {
  const auto alphaAtCentre = [](std::string_view drawing) { return IconTexture(drawing)->Pixels().PixelAt(48, 48).A; };
  for (const std::string_view drawing : {"5 12 19 12", "f 4 4 20 4 12 22", ". 12 12 2", "o 12 4 8", "a 12 4 8 0 180"})
    EXPECT_EQ(alphaAtCentre(drawing), 1) << drawing;
  EXPECT_EQ(alphaAtCentre("o 12 12 7"), 0);
  for (const std::string_view drawing : {"5 12 19", "o 1 2", "x 1 2 3 4", "1 2 3 y"})
    EXPECT_THROW(IconTexture(drawing), std::invalid_argument) << drawing;
}

}  // namespace
}  // namespace plom
