#include "SceneSliderTemplates.h"

#include "Screens.h"

namespace plom {
namespace {

constexpr float MAXIMUM_LENGTH = 190, TRACK_WIDTH = 8, HANDLE_SIZE = 26, ICON_HEIGHT = 36;

// Returns the length of a slider's track. In landscape, the button in the corner limits it.
float TrackLength(const Canvas& canvas) {
  constexpr float OTHER_WIDGETS_HEIGHT = 181;
  const Vector2 size = canvas.UnitSize();
  return std::min(MAXIMUM_LENGTH, std::min(size.x, size.y) - OTHER_WIDGETS_HEIGHT);
}

// Adds a slider at the left (0) or right (1) edge. The user can drag anywhere on its panel.
void AddSceneSlider(SceneObject& root, float side, std::string_view icon) {
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneHud);
  const float length = TrackLength(*root.Get<Canvas>());
  auto& glass = AddRoundedPanel(screen, "Slider", Background::Glass);
  RectOf(glass.Object())
      .Place({side, 0.5f}, {TOUCH_SIZE, length + ICON_HEIGHT + 2 * SCREEN_MARGIN},
             {(1 - 2 * side) * SCREEN_SPACING, -(TOUCH_SIZE + SCREEN_SPACING) / 2});  // below the button in the corner
  auto& iconImage = AddIcon(glass.Object(), "Icon", icon, WHITE);
  RectOf(iconImage.Object()).Place({0.5f, 0}, Vector2(ICON_SIZE), {0, SCREEN_SPACING});

  SceneObject& track = AddRectangle(glass.Object(), "Track");
  RectOf(track).SetAnchors({0.5f, 0}, {0.5f, 0}).SetPivot({0.5f, 0}).SetSizeDelta({TRACK_WIDTH, length});
  RectOf(track).SetAnchoredPosition({0, ICON_HEIGHT + SCREEN_MARGIN});
  const auto addBar = [](SceneObject& area, const char* name, Colour colour) {
    auto& bar = AddImage(area, name, colour);
    bar.SetSprite(RoundedSprite(TRACK_WIDTH / 2));
    bar.IsHittable = false;
    RectOf(bar.Object()).Stretch();
  };
  addBar(track, "Whole", GLASS_FIELD_COLOUR);
  SceneObject& filled = AddRectangle(track, "Filled");
  RectOf(filled).Stretch();
  addBar(filled, "Bar", ACCENT_COLOUR);
  auto& handle = AddImage(track, "Handle", WHITE);
  handle.SetSprite(DiscSprite());
  handle.IsHittable = false;
  RectOf(handle.Object()).SetSizeDelta(Vector2(HANDLE_SIZE));

  auto& slider = glass.Object().Add<Slider>();
  slider.DisabledColour = WHITE;
  slider.SetInteractable(false);  // the user moves it with the drag area
  slider.Direction = SliderDirection::BottomToTop;
  slider.Handle = &RectOf(handle.Object());
  slider.FillArea = &RectOf(filled);
  auto& dragArea = glass.Object().Add<PointerGesture>();
  auto& greyOut = glass.Object().Add<ImagesGreyOut>();
  for (auto* image : glass.Object().GetAllInChildren<ImageGraphic>())
    if (image != &glass) greyOut.AddConfig(image);  // the panel stays visible: the slider needs a dark background
  auto& fadeController = glass.Object().Add<SliderFadeController>();
  fadeController.DragArea = &dragArea;
  fadeController.TransparencyRegulators.push_back(&greyOut);
  auto& controller = root.Add<SliderController>();
  controller.Slider = &slider;
  controller.DragArea = &dragArea;
  controller.Sensitivity = 1 / (length * root.Get<Canvas>()->ScaleFactor());
}

}  // namespace

void BuildTransparencySlider(SceneObject& root) {
  AddSceneSlider(root, 1, "a 12 12 9 90 270, f 12 3 12 21 16 20 19.5 17 21 12 19.5 7 16 4");
}
void BuildCrossSectionSlider(SceneObject& root) { AddSceneSlider(root, 0, "4 4 4 16 16 16 16 4 4 4, 20 20 2 2"); }

}  // namespace plom
