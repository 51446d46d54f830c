#include "ButtonPairController.h"

namespace plom {
namespace {

constexpr float PICTURE_WIDTH = 48;

// A button with an icon on the left and a text beside it.
struct CaptionedButton {
  Ref<SceneObject> Object;
  Ref<plom::Button> Button;
  Ref<ImageGraphic> Picture;
  Ref<TextGraphic> Text;
};

CaptionedButton AddCaptionedButton(SceneObject& pair, const char* name, std::string_view icon, std::string text,
                                   Colour background, float rightMargin) {
  auto& plate = AddImage(pair, name, background);
  plate.SetSprite(RoundedSprite(CORNER_RADIUS));
  RectOf(plate.Object()).Stretch();
  auto& picture = AddIcon(plate.Object(), "Picture", icon, ACCENT_COLOUR);
  RectOf(picture.Object())
      .SetAnchors({0, 0}, {0, 1})
      .SetPivot({0, 0.5f})
      .SetSizeDelta({PICTURE_WIDTH, -SCREEN_SPACING})
      .SetAnchoredPosition({SCREEN_SPACING / 2, 0});
  TextFormat format = FormatOf(TextRole::Body);
  format.Wrap = false;
  format.Overflow = TextFormat::TextOverflow::Ellipsis;
  auto& caption = AddText(plate.Object(), "Text", std::move(text), format);
  RectOf(caption.Object()).Stretch(PICTURE_WIDTH + 2 * SCREEN_SPACING, 0, rightMargin, 0);
  return {&plate.Object(), &plate.Object().Add<Button>(), &picture, &caption};
}

}  // namespace

void ButtonPairController::SetIsMediaRecorded(bool isRecorded) {
  SetActiveButton(!isRecorded);
  SetActiveButtonPreview(isRecorded);
}

ButtonPairController& AddButtonPair(SceneObject& list, std::string name, std::string_view icon, std::string caption) {
  SceneObject& object = AddRectangle(list, std::move(name));
  RectOf(object).SetSizeDelta({0, TOUCH_SIZE});
  auto& pair = object.Add<ButtonPairController>();
  const CaptionedButton add = AddCaptionedButton(object, "Add", icon, std::move(caption), FIELD_COLOUR, SCREEN_SPACING);
  const CaptionedButton preview = AddCaptionedButton(object, "Preview", icon, "", SELECTED_COLOUR, TOUCH_SIZE);
  pair.Button = add.Object;
  pair.AddButton = add.Button;
  pair.ButtonPreview = preview.Object;
  pair.PreviewButton = preview.Button;
  pair.Picture = preview.Picture;
  pair.Text = preview.Text;
  pair.RemoveButton = &AddIconButton(*preview.Object, "Remove", ICON_CLOSE, Background::Sheet);
  RectOf(pair.RemoveButton->Object()).Place({1, 0.5f}, Vector2(TOUCH_SIZE));
  pair.SetIsMediaRecorded(false);
  return pair;
}

}  // namespace plom
