/*
 * Shows a callout with a picture and one or two lines of text for the tag that the cursor hits.
 * Show() looks up the marker, keeps it in _tagMarker, fills the texts and fades the bubble in; a
 * click then raises TagSelected on that same marker. BuildTagInfoBubble() must have run first,
 * because ShowTag() writes through the references that it sets.
 */
#include "TagInfoBubble.h"

#include "Culture.h"
#include "ISceneTags.h"
#include "PlacemarkBubble.h"

namespace plom {

void TagInfoBubble::OnCreated() {
  AddFadeAnimations(Object(), [this] { Object().SetActive(false); });
}

void TagInfoBubble::Show(const ICursorState& hitObject) {
  const Ref<SceneObject> objectUnderCursor = hitObject.HitObject();
  _tagMarker = objectUnderCursor ? objectUnderCursor->GetInParents<TagPreviewController>() : nullptr;
  // The object must be active again before the fade, since the callback set in OnCreated()
  // switches it off.
  Object().SetActive(true);
  if (_tagMarker) ShowTag(*_tagMarker->TagModel);
  Visible(true);
}

void TagInfoBubble::Visible(bool state) { FadeInOrOut(Object(), state); }

void TagInfoBubble::ShowTag(const TagViewModel& tag) {
  const std::string date = FormatDateForUser(tag.LastUpdatedAtUtc, "yMMMMd");
  const bool hasComment = !tag.Comment.empty(), hasDevice = !tag.CreatorDevice.empty();
  const auto showTextLine = [](TextGraphic& line, const std::string& text) {
    line.SetText(text);
    line.Object().SetActive(!text.empty());
  };
  // A tag with a comment shows the comment alone. Without one, the device becomes the heading and
  // the date stands below it. If the device is missing too, the date moves up to the heading and
  // its own line is hidden, so that it does not appear twice.
  showTextLine(*CommentText, tag.Comment);
  showTextLine(*HeadingText, hasComment ? "" : hasDevice ? tag.CreatorDevice : date);
  showTextLine(*DateText, !hasComment && hasDevice ? date : "");
  Image->SetTexture(SingletonOf<ISceneTags>().GetTagImage(tag.Type));
}

void TagInfoBubble::TagInfoBubbleClick() {
  if (_tagMarker) _tagMarker->TagSelected.Invoke(_tagMarker->TagModel);
}

void BuildTagInfoBubble(SceneObject& root) {
  constexpr float PICTURE_SIZE = 36;
  auto& bubble = root.Add<TagInfoBubble>();
  auto& background = root.GetOrAdd<ImageGraphic>();
  background.SetTint(GLASS_COLOUR);
  background.SetSprite(RoundedSprite(CORNER_RADIUS));
  root.Add<Button>().Clicked.AddListener(&bubble, &TagInfoBubble::TagInfoBubbleClick);
  bubble.Image = &AddImage(root, "Type");
  bubble.Image->IsHittable = false;
  RectOf(bubble.Image->Object()).PlaceAtAnchor({0, 0.5f}, Vector2(PICTURE_SIZE), {SCREEN_SPACING, 0});

  SceneObject& textLines = AddRectangle(root, "Lines");
  // The left inset is the picture's width plus the spacing on both sides of it.
  RectOf(textLines).FillParent(PICTURE_SIZE + 2 * SCREEN_SPACING, 4, SCREEN_SPACING, 4);
  auto& linesLayout = textLines.Add<ListLayout>();
  linesLayout.ChildAlignment = TextAlignment::Left;
  const auto addTextLine = [&](const char* name, TextRole role, bool isWrapped) {
    TextFormat textFormat = FormatOf(role, Background::Glass);
    textFormat.Wrap = isWrapped;
    textFormat.Overflow = TextFormat::TextOverflow::Ellipsis;
    return &AddText(textLines, name, "", textFormat);
  };
  bubble.HeadingText = addTextLine("Layer", TextRole::Heading, false);
  bubble.DateText = addTextLine("Id", TextRole::Note, false);
  bubble.CommentText = addTextLine("Message", TextRole::Body, false);
}

}  // namespace plom
