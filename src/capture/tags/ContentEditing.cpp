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
  auto& field = AddInputField(list, "Comment", Localise("Tags/comment_hint"));
  field.IsMultiLine = true;
  for (const auto& text : {field.TextArea, field.Placeholder}) {
    TextFormat format = text->Format();
    format.Wrap = true;
    format.Alignment = TextAlignment::TopLeft;
    text->SetFormat(format);
    RectOf(text->Object()).FillParent(0, COMMENT_MARGIN, 0, COMMENT_MARGIN);
  }
  auto& layoutElement = field.Object().Add<LayoutElement>();
  layoutElement.PreferredSize = {-1, MIN_COMMENT_HEIGHT};
  field.ValueChanged.AddListener(&field, [&field, &layoutElement](const std::string&) {
    layoutElement.PreferredSize.y =
        std::max(MIN_COMMENT_HEIGHT, field.TextArea->PreferredSize().y + 3 * COMMENT_MARGIN);
    field.Object().MarkSubtreeChanged();
  });
  return field;
}

}  // namespace

void ContentEditingUIContainer::ShowPhoto(const TexturePtr& photo) {
  ButtonPairController& photoRow = *PhotoButtonPairController;
  photoRow.SetIsMediaRecorded(photo != nullptr);
  if (!photo) return;
  photoRow.PreviewImage->SetTint(WHITE);
  photoRow.PreviewImage->Object().GetOrAdd<CroppedPicture>();
  photoRow.PreviewImage->SetTexture(photo);
}

void ContentEditingUIContainer::ShowVoiceMessage(const std::optional<double>& seconds) {
  AudioButtonPairController->SetIsMediaRecorded(seconds.has_value());
  if (seconds) AudioButtonPairController->Text->SetText(FormatDuration(*seconds));
}

ContentEditingUIContainer& AddContentEditing(SceneObject& screen, std::string title, std::string submitCaption) {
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

std::vector<TagToggle> AddTagTypes(SceneObject& list) {
  constexpr float ROW_HEIGHT = 74, PICTURE_SIZE = 40, CAPTION_HEIGHT = 22;
  SceneObject& typeRow = AddRectangle(list, "Types");
  typeRow.SetAsFirstSibling();
  RectOf(typeRow).SetSizeDelta({0, ROW_HEIGHT});
  auto& layout = typeRow.Add<ListLayout>();
  layout.IsVertical = false;
  layout.ExpandsWidth = true;
  layout.Spacing = SCREEN_SPACING / 2;
  auto& group = typeRow.Add<ToggleGroup>();
  std::vector<TagToggle> toggles;
  for (const auto& [type, name] : EnumEntries<TagType>()) {
    auto& typeButton = AddImage(typeRow, std::string(name), TRANSPARENT);
    RectOf(typeButton.Object()).SetSizeDelta({TOUCH_TARGET_SIZE, ROW_HEIGHT});
    auto& selectionMark = AddImage(typeButton.Object(), "Chosen", SELECTED_COLOUR);
    selectionMark.SetSprite(RoundedSprite(CORNER_RADIUS));
    selectionMark.IsHittable = false;
    RectOf(selectionMark.Object()).FillParent();
    auto& picture = AddImage(typeButton.Object(), "Picture", WHITE, SingletonOf<ISceneTags>().GetTagImage(type));
    picture.IsHittable = false;
    RectOf(picture.Object()).PlaceAtAnchor({0.5f, 1}, Vector2(PICTURE_SIZE), {0, -6});
    TextFormat format = FormatOf(TextRole::Note, Background::Sheet, TextAlignment::Centre);
    format.Size = 14;
    format.Tint = TEXT_COLOUR;
    format.Wrap = false;
    auto& caption = AddText(typeButton.Object(), "Caption", Localise("Tags/" + std::string(name)), format);
    RectOf(caption.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, CAPTION_HEIGHT});
    auto& toggle = typeButton.Object().Add<Toggle>();
    toggle.Checkmark = &selectionMark;
    toggle.SetGroup(&group);
    toggle.SetOnSilently(false);
    toggles.push_back({type, &toggle});
  }
  return toggles;
}

}  // namespace plom
