#include "ButtonPairController.h"

namespace plom {
namespace {

constexpr float PICTURE_WIDTH = 48;

// A button with an icon on the left and a text beside it.
struct CaptionedButton {
  Ref<SceneObject> Object;
  Ref<plom::Button> Button;
  Ref<ImageGraphic> IconImage;
  Ref<TextGraphic> Text;
};

CaptionedButton AddCaptionedButton(SceneObject& row, const char* name, std::string_view icon, std::string text,
                                   Colour backgroundColour, float rightMargin) {
  auto& backgroundImage = AddImage(row, name, backgroundColour);
  backgroundImage.SetSprite(RoundedSprite(CORNER_RADIUS));
  RectOf(backgroundImage.Object()).FillParent();
  auto& iconImage = AddIcon(backgroundImage.Object(), "Picture", icon, ACCENT_COLOUR);
  RectOf(iconImage.Object())
      .SetAnchors({0, 0}, {0, 1})
      .SetPivot({0, 0.5f})
      .SetSizeDelta({PICTURE_WIDTH, -SCREEN_SPACING})
      .SetAnchoredPosition({SCREEN_SPACING / 2, 0});
  TextFormat textFormat = FormatOf(TextRole::Body);
  textFormat.Wrap = false;
  textFormat.Overflow = TextFormat::TextOverflow::Ellipsis;
  auto& caption = AddText(backgroundImage.Object(), "Text", std::move(text), textFormat);
  RectOf(caption.Object()).FillParent(PICTURE_WIDTH + 2 * SCREEN_SPACING, 0, rightMargin, 0);
  return {&backgroundImage.Object(), &backgroundImage.Object().Add<Button>(), &iconImage, &caption};
}

}  // namespace

void ButtonPairController::SetIsMediaRecorded(bool isRecorded) {
  SetActiveButton(!isRecorded);
  SetActiveButtonPreview(isRecorded);
}

ButtonPairController& AddButtonPair(SceneObject& list, std::string name, std::string_view icon, std::string caption) {
  SceneObject& rowObject = AddRectangle(list, std::move(name));
  RectOf(rowObject).SetSizeDelta({0, TOUCH_TARGET_SIZE});
  auto& formRow = rowObject.Add<ButtonPairController>();
  const CaptionedButton addButton =
      AddCaptionedButton(rowObject, "Add", icon, std::move(caption), FIELD_COLOUR, SCREEN_SPACING);
  const CaptionedButton previewButton =
      AddCaptionedButton(rowObject, "Preview", icon, "", SELECTED_COLOUR, TOUCH_TARGET_SIZE);
  formRow.Button = addButton.Object;
  formRow.AddMediaButton = addButton.Button;
  formRow.ButtonPreview = previewButton.Object;
  formRow.PreviewButton = previewButton.Button;
  formRow.PreviewImage = previewButton.IconImage;
  formRow.Text = previewButton.Text;
  formRow.RemoveButton = &AddIconButton(*previewButton.Object, "Remove", ICON_CLOSE, Background::Sheet);
  RectOf(formRow.RemoveButton->Object()).PlaceAtAnchor({1, 0.5f}, Vector2(TOUCH_TARGET_SIZE));
  formRow.SetIsMediaRecorded(false);
  return formRow;
}

}  // namespace plom
