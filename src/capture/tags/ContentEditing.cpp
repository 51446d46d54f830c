/*
 * Builds the form in which the user enters the content of a tag, and shows photos and voice
 * messages in it. AddContentForm() creates the sheet with its scrolling list and stores the
 * widgets in the container. ShowPhoto() and ShowVoiceMessage() later switch the matching row
 * between its empty and its recorded state. AddTagTypeToggles() is separate, because it works on a
 * list that already has rows.
 */
#include "ContentEditing.h"

#include "CroppedPicture.h"
#include "ISceneTags.h"
#include "Localisation.h"
#include "RecordTimer.h"

namespace plom {
namespace {

constexpr float MIN_COMMENT_HEIGHT = 84;  // the field grows with its text
constexpr float COMMENT_MARGIN = 10;

InputField& AddCommentField(SceneObject& list) {
  auto& commentField = AddInputField(list, "Comment", Localise("Tags/comment_hint"));
  commentField.IsMultiLine = true;
  // The typed text and the hint get the same format and margins, so that the hint stands where the
  // text will appear.
  for (const auto& fieldText : {commentField.TextArea, commentField.Placeholder}) {
    TextFormat textFormat = fieldText->Format();
    textFormat.Wrap = true;
    textFormat.Alignment = TextAlignment::TopLeft;
    fieldText->SetFormat(textFormat);
    RectOf(fieldText->Object()).FillParent(0, COMMENT_MARGIN, 0, COMMENT_MARGIN);
  }
  auto& layoutElement = commentField.Object().Add<LayoutElement>();
  layoutElement.PreferredSize = {-1, MIN_COMMENT_HEIGHT};
  // The listener keeps references to the field and its layout element. Both belong to the same
  // object.
  commentField.ValueChanged.AddListener(&commentField, [&commentField, &layoutElement](const std::string&) {
    // Two margins make up for the inset above and below the text, the third is spare room. A text
    // 40 high gives 40 + 30 = 70, so the minimum of 84 applies; a text 100 high gives 130.
    layoutElement.PreferredSize.y =
        std::max(MIN_COMMENT_HEIGHT, commentField.TextArea->PreferredSize().y + 3 * COMMENT_MARGIN);
    // The line above writes directly into a member of PreferredSize, so the change must be
    // announced here.
    commentField.Object().MarkSubtreeChanged();
  });
  return commentField;
}

}  // namespace

// For null, only the state of the row changes and the old texture stays in the preview image.
// GetOrAdd() keeps repeated calls from adding a second CroppedPicture.
void ContentEditingUIContainer::ShowPhoto(const TexturePtr& photo) {
  ButtonPairController& photoRow = *PhotoButtonPairController;
  photoRow.SetIsMediaRecorded(photo != nullptr);
  if (!photo) return;
  photoRow.PreviewImage->SetTint(WHITE);
  photoRow.PreviewImage->Object().GetOrAdd<CroppedPicture>();
  photoRow.PreviewImage->SetTexture(photo);
}

// A length of 0 still counts as a recorded message, because the optional is tested and not the
// number.
void ContentEditingUIContainer::ShowVoiceMessage(const std::optional<double>& seconds) {
  AudioButtonPairController->SetIsMediaRecorded(seconds.has_value());
  if (seconds) AudioButtonPairController->Text->SetText(FormatDuration(*seconds));
}

ContentEditingUIContainer& AddContentForm(SceneObject& screen, std::string title, std::string submitCaption) {
  SceneObject& formObject = AddRectangle(screen, "ContentEditing");
  RectOf(formObject).FillParent();
  auto& form = formObject.Add<ContentEditingUIContainer>();
  form.Panel = &AddSheetPanel(formObject, formObject, "Panel", std::move(title));
  SceneObject& sheet = form.Panel->Object();
  SceneObject& list = AddScrollingList(sheet, "List", true);
  list.Parent()->Add<FocusedFieldScroller>();
  form.List = &list;
  form.TextNoteInputField = &AddCommentField(list);
  form.PhotoButtonPairController = &AddButtonPair(list, "Photo", ICON_CAMERA, Localise("Tags/add_photo"));
  form.PhotoButtonPairController->Text->SetText(Localise("Tags/photo"));
  form.AudioButtonPairController = &AddButtonPair(list, "Voice", ICON_MICROPHONE, Localise("Tags/add_voice"));
  form.LinkedPlacemarkPreview = &AddLinkedPlacemark(list);
  form.SubmitButton = &AddActionButton(AddFooter(sheet), "Submit", std::move(submitCaption));
  formObject.SetActive(false);
  return form;
}

// The buttons come from the entries of the enum. A new TagType therefore gets a button without a
// change here, but it needs a picture from ISceneTags and a text under "Tags/" plus its name.
std::vector<TagToggle> AddTagTypeToggles(SceneObject& list) {
  constexpr float ROW_HEIGHT = 74, PICTURE_SIZE = 40, CAPTION_HEIGHT = 22;
  SceneObject& typeRow = AddRectangle(list, "Types");
  // The list already contains the rows of the form, so the new row has to be moved to the top.
  typeRow.SetAsFirstSibling();
  RectOf(typeRow).SetSizeDelta({0, ROW_HEIGHT});
  auto& typeRowLayout = typeRow.Add<ListLayout>();
  typeRowLayout.IsVertical = false;
  typeRowLayout.ExpandsWidth = true;
  typeRowLayout.Spacing = SCREEN_SPACING / 2;
  auto& typeToggleGroup = typeRow.Add<ToggleGroup>();
  std::vector<TagToggle> toggles;
  for (const auto& [tagType, typeName] : EnumEntries<TagType>()) {
    auto& typeButton = AddImage(typeRow, std::string(typeName), TRANSPARENT);
    RectOf(typeButton.Object()).SetSizeDelta({TOUCH_TARGET_SIZE, ROW_HEIGHT});
    auto& selectionMark = AddImage(typeButton.Object(), "Chosen", SELECTED_COLOUR);
    selectionMark.SetSprite(RoundedSprite(CORNER_RADIUS));
    // The mark and the icon lie on top of the button and must let touches through to it, because
    // the button's object has the Toggle.
    selectionMark.IsHittable = false;
    RectOf(selectionMark.Object()).FillParent();
    auto& typeIcon = AddImage(typeButton.Object(), "Picture", WHITE, SingletonOf<ISceneTags>().GetTagImage(tagType));
    typeIcon.IsHittable = false;
    RectOf(typeIcon.Object()).PlaceAtAnchor({0.5f, 1}, Vector2(PICTURE_SIZE), {0, -6});
    TextFormat textFormat = FormatOf(TextRole::Note, Background::Sheet, TextAlignment::Centre);
    textFormat.Size = 14;
    textFormat.Tint = TEXT_COLOUR;
    textFormat.Wrap = false;
    auto& caption = AddText(typeButton.Object(), "Caption", Localise("Tags/" + std::string(typeName)), textFormat);
    RectOf(caption.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, CAPTION_HEIGHT});
    auto& toggle = typeButton.Object().Add<Toggle>();
    toggle.Checkmark = &selectionMark;
    toggle.SetGroup(&typeToggleGroup);
    toggle.SetOnSilently(false);
    toggles.push_back({tagType, &toggle});
  }
  return toggles;
}

}  // namespace plom
