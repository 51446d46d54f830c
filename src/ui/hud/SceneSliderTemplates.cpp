#include "SceneSliderTemplates.h"

#include "Screens.h"

namespace plom {
namespace {

constexpr float MAXIMUM_TRACK_LENGTH = 190, TRACK_WIDTH = 8, HANDLE_SIZE = 26, ICON_HEIGHT = 36;

// Returns the length of a slider's track. With this length, the slider fits below the button in the corner, also in
// landscape.
float TrackLength(const Canvas& canvas) {
  constexpr float OTHER_WIDGETS_HEIGHT = 181;
  const Vector2 canvasSize = canvas.SizeInUnits();
  return std::min(MAXIMUM_TRACK_LENGTH, std::min(canvasSize.x, canvasSize.y) - OTHER_WIDGETS_HEIGHT);
}

// Adds a slider at the left edge (side 0) or right edge (side 1). The user can drag anywhere on the slider's panel.
void AddSceneSlider(SceneObject& root, float side, std::string_view icon) {
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneHud);
  const float trackLength = TrackLength(*root.Get<Canvas>());
  auto& panel = AddRoundedPanel(screen, "Slider", Background::Glass);
  RectOf(panel.Object())
      .PlaceAtAnchor({side, 0.5f}, {TOUCH_TARGET_SIZE, trackLength + ICON_HEIGHT + 2 * SCREEN_MARGIN},
                     {(1 - 2 * side) * SCREEN_SPACING,
                      -(TOUCH_TARGET_SIZE + SCREEN_SPACING) / 2});  // below the button in the corner
  auto& iconImage = AddIcon(panel.Object(), "Icon", icon, WHITE);
  RectOf(iconImage.Object()).PlaceAtAnchor({0.5f, 0}, Vector2(ICON_SIZE), {0, SCREEN_SPACING});

  SceneObject& track = AddRectangle(panel.Object(), "Track");
  RectOf(track).SetAnchors({0.5f, 0}, {0.5f, 0}).SetPivot({0.5f, 0}).SetSizeDelta({TRACK_WIDTH, trackLength});
  RectOf(track).SetAnchoredPosition({0, ICON_HEIGHT + SCREEN_MARGIN});
  const auto addBar = [](SceneObject& area, const char* name, Colour colour) {
    auto& bar = AddImage(area, name, colour);
    bar.SetSprite(RoundedSprite(TRACK_WIDTH / 2));
    bar.IsHittable = false;
    RectOf(bar.Object()).FillParent();
  };
  addBar(track, "Whole", GLASS_FIELD_COLOUR);
  SceneObject& filledArea = AddRectangle(track, "Filled");
  RectOf(filledArea).FillParent();
  addBar(filledArea, "Bar", ACCENT_COLOUR);
  auto& handle = AddImage(track, "Handle", WHITE);
  handle.SetSprite(DiscSprite());
  handle.IsHittable = false;
  RectOf(handle.Object()).SetSizeDelta(Vector2(HANDLE_SIZE));

  auto& slider = panel.Object().Add<Slider>();
  slider.DisabledColour = WHITE;
  slider.SetInteractable(false);  // dragArea handles the user's touches instead
  slider.Direction = SliderDirection::BottomToTop;
  slider.Handle = &RectOf(handle.Object());
  slider.FillArea = &RectOf(filledArea);
  auto& dragArea = panel.Object().Add<PointerGesture>();
  auto& imageDimmer = panel.Object().Add<ImagesGreyOut>();
  // The panel is never dimmed, because the slider needs its dark background.
  for (auto* image : panel.Object().GetAllInChildren<ImageGraphic>())
    if (image != &panel) imageDimmer.AddConfig(image);
  auto& fadeController = panel.Object().Add<SliderFadeController>();
  fadeController.DragArea = &dragArea;
  fadeController.SliderDimmers.push_back(&imageDimmer);
  auto& sliderController = root.Add<SliderController>();
  sliderController.Slider = &slider;
  sliderController.DragArea = &dragArea;
  sliderController.Sensitivity = 1 / (trackLength * root.Get<Canvas>()->ScaleFactor());
}

}  // namespace

void BuildTransparencySlider(SceneObject& root) {
  AddSceneSlider(root, 1, "a 12 12 9 90 270, f 12 3 12 21 16 20 19.5 17 21 12 19.5 7 16 4");
}
void BuildCrossSectionSlider(SceneObject& root) { AddSceneSlider(root, 0, "4 4 4 16 16 16 16 4 4 4, 20 20 2 2"); }

}  // namespace plom
