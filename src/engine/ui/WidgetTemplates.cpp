#include "WidgetTemplates.h"

#include "Layouts.h"

namespace plom {
namespace {

constexpr Vector2 WIDGET_SIZE{200, TOUCH_TARGET_SIZE};
constexpr float TEXT_MARGIN = 12;

TexturePtr CreateDiscTexture() {
  constexpr int DISC_PIXELS = 64;
  Image image(DISC_PIXELS, DISC_PIXELS);
  for (int y = 0; y < DISC_PIXELS; ++y)
    for (int x = 0; x < DISC_PIXELS; ++x) {
      const float distanceInsideEdge = DISC_PIXELS / 2.0f - glm::length(Vector2(x, y) + 0.5f - DISC_PIXELS / 2.0f);
      image.SetPixel(x, y, WHITE.WithAlpha(std::clamp(distanceInsideEdge + 0.5f, 0.0f, 1.0f)));  // makes the edge soft
    }
  return std::make_shared<Texture>(std::move(image));
}

const TexturePtr& DiscTexture() {
  static const TexturePtr disc = CreateDiscTexture();
  return disc;
}

// Draws a check mark of two strokes, because the fonts have no such character.
MeshGraphic& AddCheckmark(SceneObject& box) {
  auto& checkmark = AddRectangle(box, "Checkmark").Add<MeshGraphic>();
  RectOf(checkmark.Object()).FillParent();
  const auto vertexAt = [](float x, float y) { return CanvasVertex{{x, y, 0}, {}, WHITE}; };
  checkmark.SetTriangles({vertexAt(-7.5f, 0), vertexAt(-5.5f, 2), vertexAt(-2, -5.5f), vertexAt(-2, -1.5f),
                          vertexAt(7.5f, 4), vertexAt(5.5f, 6)},
                         {0, 1, 3, 0, 3, 2, 2, 3, 5, 2, 5, 4});
  checkmark.SetTint(ACCENT_COLOUR);
  checkmark.IsHittable = false;
  return checkmark;
}

}  // namespace

Sprite RoundedSprite(float radius) {
  const float discRadius = static_cast<float>(DiscTexture()->Width()) / 2;
  return {DiscTexture(), Vector4(discRadius), discRadius / radius};
}

Sprite DiscSprite() { return {DiscTexture()}; }

SceneObject& AddRectangle(SceneObject& parent, std::string name) {
  SceneObject& object = *SceneObject::Create(std::move(name), &parent);
  object.SetLayer(parent.Layer());
  RectOf(object);
  return object;
}

ImageGraphic& AddImage(SceneObject& parent, std::string name, Colour tint, TexturePtr texture) {
  auto& image = AddRectangle(parent, std::move(name)).Add<ImageGraphic>();
  image.SetTint(tint);
  image.SetTexture(std::move(texture));
  return image;
}

TextGraphic& AddText(SceneObject& parent, std::string name, std::string text, TextFormat format) {
  auto& textGraphic = AddRectangle(parent, std::move(name)).Add<TextGraphic>();
  textGraphic.SetFormat(std::move(format));
  textGraphic.SetText(std::move(text));
  textGraphic.IsHittable = false;
  return textGraphic;
}

Button& AddButton(SceneObject& parent, std::string name, std::string caption) {
  auto& background = AddImage(parent, std::move(name), ACCENT_COLOUR);
  background.SetSprite(RoundedSprite());
  RectOf(background.Object()).SetSizeDelta(WIDGET_SIZE);
  auto& textGraphic = AddText(background.Object(), "Text", std::move(caption),
                              {.Size = WIDGET_TEXT_SIZE, .Alignment = TextAlignment::Centre, .Tint = WHITE});
  RectOf(textGraphic.Object()).FillParent(TEXT_MARGIN / 2, TEXT_MARGIN / 2, TEXT_MARGIN / 2, TEXT_MARGIN / 2);
  background.Object().Add<TextRowLayout>().Text = &textGraphic;
  return background.Object().Add<Button>();
}

Toggle& AddToggle(SceneObject& parent, std::string name, std::string caption) {
  SceneObject& toggleObject = AddRectangle(parent, std::move(name));
  RectOf(toggleObject).SetSizeDelta(WIDGET_SIZE);
  toggleObject.Add<ImageGraphic>().SetTint(TRANSPARENT);  // transparent, so that taps anywhere in the row count
  auto& boxImage = AddImage(toggleObject, "Box", FIELD_COLOUR);
  boxImage.SetSprite(RoundedSprite(5));
  RectOf(boxImage.Object()).PlaceAtAnchor({0, 0.5f}, {26, 26});
  MeshGraphic& checkmark = AddCheckmark(boxImage.Object());
  auto& textGraphic = AddText(toggleObject, "Text", std::move(caption),
                              {.Size = WIDGET_TEXT_SIZE, .Alignment = TextAlignment::Left, .Tint = TEXT_COLOUR});
  RectOf(textGraphic.Object()).FillParent(26 + TEXT_MARGIN, 0, 0, 0);
  auto& toggle = toggleObject.Add<Toggle>();
  toggle.TintedGraphic = &boxImage;
  toggle.Checkmark = &checkmark;
  toggle.SetOnSilently(false);
  return toggle;
}

Slider& AddSlider(SceneObject& parent, std::string name, SliderDirection direction) {
  const bool isVertical = direction >= SliderDirection::BottomToTop;
  SceneObject& sliderObject = AddRectangle(parent, std::move(name));
  RectOf(sliderObject).SetSizeDelta(isVertical ? Vector2(WIDGET_SIZE.y, WIDGET_SIZE.x) : WIDGET_SIZE);
  sliderObject.Add<ImageGraphic>().SetTint(TRANSPARENT);
  const auto addBar = [&](SceneObject& area, const char* part, Colour colour) {
    auto& bar = AddImage(area, part, colour);
    bar.SetSprite(RoundedSprite(3));
    RectTransform& rect = RectOf(bar.Object());
    isVertical ? rect.SetAnchors({0.5f, 0}, {0.5f, 1}).SetSizeDelta({6, 0})
               : rect.SetAnchors({0, 0.5f}, {1, 0.5f}).SetSizeDelta({0, 6});
  };
  addBar(sliderObject, "Track", {0.78f, 0.82f, 0.86f, 1});
  SceneObject& filledPart = AddRectangle(sliderObject, "Filled");
  RectOf(filledPart).FillParent();
  addBar(filledPart, "Bar", ACCENT_COLOUR);
  auto& handle = AddImage(sliderObject, "Handle", ACCENT_COLOUR);
  handle.SetSprite(DiscSprite());
  RectOf(handle.Object()).SetSizeDelta({24, 24});
  auto& slider = sliderObject.Add<Slider>();
  slider.TintedGraphic = &handle;
  slider.Handle = &RectOf(handle.Object());
  slider.FillArea = &RectOf(filledPart);
  slider.Direction = direction;
  slider.SetValueSilently(0);
  return slider;
}

Dropdown& AddDropdown(SceneObject& parent, std::string name, std::vector<std::string> options) {
  auto& background = AddImage(parent, std::move(name), FIELD_COLOUR);
  background.SetSprite(RoundedSprite());
  RectOf(background.Object()).SetSizeDelta(WIDGET_SIZE);
  auto& textGraphic = AddText(background.Object(), "Caption", "",
                              {.Size = WIDGET_TEXT_SIZE,
                               .Alignment = TextAlignment::Left,
                               .Tint = TEXT_COLOUR,
                               .Wrap = false,
                               .Overflow = TextFormat::TextOverflow::Ellipsis});
  RectOf(textGraphic.Object()).FillParent(TEXT_MARGIN, 0, 36, 0);
  auto& arrow = AddRectangle(background.Object(), "Arrow").Add<MeshGraphic>();
  arrow.SetTriangles({{{-6, 3, 0}, {}, WHITE}, {{6, 3, 0}, {}, WHITE}, {{0, -4, 0}, {}, WHITE}}, {0, 1, 2});
  arrow.SetTint(HINT_COLOUR);
  arrow.IsHittable = false;
  RectOf(arrow.Object()).SetAnchors({1, 0.5f}, {1, 0.5f}).SetSizeDelta({36, 36}).SetAnchoredPosition({-18, 0});
  auto& dropdown = background.Object().Add<Dropdown>();
  dropdown.Caption = &textGraphic;
  dropdown.RowHeight = TOUCH_TARGET_SIZE;
  dropdown.SetOptions(std::move(options));
  return dropdown;
}

InputField& AddInputField(SceneObject& parent, std::string name, std::string placeholder) {
  auto& background = AddImage(parent, std::move(name), FIELD_COLOUR);
  background.SetSprite(RoundedSprite());
  RectOf(background.Object()).SetSizeDelta(WIDGET_SIZE);
  SceneObject& textWindow = AddRectangle(background.Object(), "Window");
  RectOf(textWindow).FillParent(TEXT_MARGIN, 4, TEXT_MARGIN, 4);
  textWindow.Add<Mask>();
  TextFormat textFormat{.Size = WIDGET_TEXT_SIZE, .Alignment = TextAlignment::Left, .Tint = TEXT_COLOUR, .Wrap = false};
  auto& textGraphic = AddText(textWindow, "Text", "", textFormat);
  RectOf(textGraphic.Object()).FillParent();
  textFormat.Tint = HINT_COLOUR;
  textFormat.Overflow = TextFormat::TextOverflow::Ellipsis;
  auto& hint = AddText(textWindow, "Placeholder", std::move(placeholder), textFormat);
  RectOf(hint.Object()).FillParent();
  auto& caret = AddImage(textGraphic.Object(), "Caret", ACCENT_COLOUR);
  caret.IsHittable = false;
  RectOf(caret.Object()).SetSizeDelta({2, WIDGET_TEXT_SIZE});  // ScrollToCaret keeps this width free for the caret
  auto& inputField = background.Object().Add<InputField>();
  inputField.TextArea = &textGraphic;
  inputField.Placeholder = &hint;
  inputField.Caret = &caret;
  inputField.SetTextSilently("");
  return inputField;
}

ScrollView& AddScrollView(SceneObject& parent, std::string name) {
  auto& background = AddImage(parent, std::move(name), FIELD_COLOUR);
  background.Object().Add<Mask>();
  SceneObject& content = AddRectangle(background.Object(), "Content");
  RectOf(content).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, 0});
  content.Add<ListLayout>();
  content.Add<ContentFitter>();
  auto& scrollView = background.Object().Add<ScrollView>();
  scrollView.Viewport = &RectOf(background.Object());
  scrollView.Content = &RectOf(content);
  SceneObject& scrollbar = AddRectangle(background.Object(), "Scrollbar");
  RectOf(scrollbar).SetAnchors({1, 0}, {1, 1}).SetPivot({1, 0.5f}).SetOffsetMin({-6, 3}).SetOffsetMax({-2, -3});
  auto& handle = AddImage(scrollbar, "Handle", HINT_COLOUR.WithAlpha(0.5f));
  handle.SetSprite(RoundedSprite(2));
  handle.IsHittable = false;
  scrollView.VerticalScrollbar = &scrollbar.Add<Scrollbar>();
  scrollView.VerticalScrollbar->Handle = &RectOf(handle.Object()).FillParent();
  handle.Object().SetActive(false);  // hidden until the list is longer than its window
  return scrollView;
}

}  // namespace plom
