/*
 * Builds the card of one tag and runs it. BuildTagMenu() creates the graphics, stores references
 * to them in the controller and connects the buttons; Initialize() then fills them in for a tag.
 * The photo and the voice message arrive later through routines, so the card can be used while
 * they load. The close button, a tap beside the card and a flick down all end in Close(), which
 * carries out the deletion chosen with ResolveToggle. The buttons for editing and moving only
 * raise events with the tag's id.
 */
#include "TagMenuController.h"

#include "ControlPanel.h"
#include "CroppedPicture.h"
#include "Culture.h"
#include "IPlacemarksManager.h"
#include "Localisation.h"
#include "LogManager.h"
#include "SheetWidthLimiter.h"
#include "StoredMedia.h"
#include "Swipes.h"
#include "Task.h"

namespace plom {

// Needs the references set by BuildTagMenu(), and must run before Id() or a button that uses it,
// since they dereference _tag. Parts for which the tag has no content are hidden.
void TagMenuController::Initialize(const TagPtr& tag) {
  _tag = tag;
  TypeIcon->SetTexture(SingletonOf<ISceneTags>().GetTagImage(tag->Type));
  CreatorDevice->SetText(tag->CreatorDevice);
  LastUpdateText->SetText(FormatDateForUser(tag->LastUpdatedAtUtc, "yMMMMd"));
  Comment->SetText(tag->Comment);
  Comment->Object().SetActive(!tag->Comment.empty());

  PhotoPreview->Object().SetActive(!tag->Photo.empty());
  if (!tag->Photo.empty()) StartRoutine(LoadAndShowPhoto(tag->Photo));
  VoiceMessagePlayer->Object().SetActive(!tag->Recording.empty());
  if (!tag->Recording.empty()) StartRoutine(LoadVoiceMessage(tag->Recording));

  LinkedPlacemark->Object().SetActive(!tag->ObjectId.empty());
  if (tag->ObjectId.empty()) return;
  // An object can be shown in full only if the tag names its data source and the manager finds the
  // placemark there. In the other cases the row shows just the object's id.
  const auto placemark = tag->DataSourceId
                             ? SingletonOf<IPlacemarksManager>().FindPlacemarkRef(*tag->DataSourceId, tag->ObjectId)
                             : nullptr;
  placemark ? LinkedPlacemark->Show(*placemark->PlacemarkViewModel) : LinkedPlacemark->Show(tag->ObjectId);
}

// The URL is passed by value because the routine goes on after its caller has returned; a
// reference could dangle by then.
Routine TagMenuController::LoadAndShowPhoto(std::string url) {
  const auto downloadTask = AsTask(LoadPhoto(std::move(url)));
  co_yield downloadTask.Run();
  // A failed download has no result to read, so this check comes first. Hiding the preview also
  // removes the placeholder, which would otherwise go on announcing a photo.
  if (downloadTask.IsFaulted()) {
    LogManager::GetLogger<TagMenuController>()->LogException(downloadTask.Exception());
    PhotoPreview->Object().SetActive(false);
    co_return;
  }
  const TexturePtr photo = downloadTask.Result();
  PhotoPreview->Object().FindChild("Awaited")->SetActive(false);
  // The preview was built with FIELD_COLOUR as its tint, which would colour the photo; white
  // leaves it unchanged.
  PhotoPreview->SetTint(WHITE);
  PhotoPreview->SetTexture(photo);
  FullScreenPhoto->SetTexture(photo);
}

Routine TagMenuController::LoadVoiceMessage(std::string url) {
  const auto downloadTask = AsTask(LoadRecording(std::move(url)));
  co_yield downloadTask.Run();
  if (downloadTask.IsFaulted())
    LogManager::GetLogger<TagMenuController>()->LogException(downloadTask.Exception());
  else
    VoiceMessagePlayer->SetSoundClip(downloadTask.Result());
}

void TagMenuController::Close() {
  // The deletion waits until the card closes, so the user can still cancel it by switching the
  // toggle off again.
  if (ResolveToggle->IsOn()) SingletonOf<ISceneTags>().RemoveTag(_tag->Id);
  ResolveToggle->SetOnSilently(false);  // so that a second call does not delete the tag again
  PanelHidden.Invoke();
}

void TagMenuController::ShowPhotoPreview() {
  // The image has no texture until LoadAndShowPhoto() sets one. Its parent is the black background
  // with the button that leaves the full-screen view, so activating the parent brings up both.
  if (FullScreenPhoto->CurrentSprite().Image) FullScreenPhoto->Object().Parent()->SetActive(true);
}

void TagMenuController::HidePhotoPreview() { FullScreenPhoto->Object().Parent()->SetActive(false); }

// Sets the width of the card: the full width of the screen in portrait, half of it in landscape.
void TagMenuController::OnEveryFrame() {
  constexpr float LANDSCAPE_WIDTH = 0.5f;  // fraction of the screen
  const Vector2 screenSize = ScreenSize();
  // A screen of 1080 by 1920 gives 1, and one of 1920 by 1080 gives 0.5; a square screen counts as
  // landscape. Checking on every frame lets the card follow a rotation while it is open.
  const float rightAnchor = screenSize.y > screenSize.x ? 1 : LANDSCAPE_WIDTH;
  if (Panel->AnchorMax().x != rightAnchor) Panel->SetAnchors({0, 0}, {rightAnchor, 0});
}

// ---- functions that build the card ----

namespace {

// HEADER_HEIGHT is both the height of the header and the top inset of the list, so that the list
// starts right below the header.
constexpr float PHOTO_HEIGHT = 150, HEADER_HEIGHT = TOUCH_TARGET_SIZE + SCREEN_SPACING;

// Lets the user close the card by a flick down on this part of the card, unless this part can be scrolled.
void AddClosingFlick(SceneObject& part, TagMenuController& menu) {
  part.Add<SwipeEventHandler>().SwipeEvent.AddListener(&menu, [&part, &menu](SwipeDirection direction) {
    const auto* scrollView = part.Get<ScrollView>();
    // Content of 400 in a viewport of 300 can scroll, so there a flick down does not close the
    // card. The extra 1 keeps a tiny excess, such as 300.5 in 300, from counting as scrollable.
    // The header has no ScrollView, so a flick down on it closes the card.
    const bool canScroll = scrollView && scrollView->Content->Size().y > scrollView->Viewport->Size().y + 1;
    if (direction == SwipeDirection::Down && !canScroll) menu.Close();
  });
}

SceneObject& AddHeader(SceneObject& cardPanel, TagMenuController& menu) {
  SceneObject& cardHeader = AddImage(cardPanel, "Header", TRANSPARENT).Object();
  RectOf(cardHeader).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, HEADER_HEIGHT});
  menu.TypeIcon = &AddImage(cardHeader, "Type");
  menu.TypeIcon->IsHittable = false;
  RectOf(menu.TypeIcon->Object()).PlaceAtAnchor({0, 0.5f}, Vector2(40), {SCREEN_MARGIN, 0});
  // The bottom and top values are fractions of the header's height. The two texts meet at 0.42, so
  // they are stacked without overlapping. The offsets keep the icon's area on the left and one
  // touch target on the right free.
  const auto addText = [&](const char* name, TextRole role, float bottom, float top) {
    TextFormat textFormat = FormatOf(role);
    textFormat.Wrap = false;
    textFormat.Overflow = TextFormat::TextOverflow::Ellipsis;
    auto& headerText = AddText(cardHeader, name, "", textFormat);
    headerText.IsHittable = false;
    RectOf(headerText.Object())
        .SetAnchors({0, bottom}, {1, top})
        .SetOffsetMin({68, 0})
        .SetOffsetMax({-TOUCH_TARGET_SIZE, 0});
    return &headerText;
  };
  menu.CreatorDevice = addText("Device", TextRole::Heading, 0.42f, 0.84f);
  menu.LastUpdateText = addText("Date", TextRole::Note, 0.04f, 0.42f);
  return cardHeader;
}

AudioPlayer& AddVoiceMessagePlayer(SceneObject& cardList) {
  auto& playerRow = AddImage(cardList, "Recording", FIELD_COLOUR);
  playerRow.SetSprite(RoundedSprite(CORNER_RADIUS));
  RectOf(playerRow.Object()).SetSizeDelta({0, TOUCH_TARGET_SIZE});
  auto& player = playerRow.Object().Add<AudioPlayer>();
  // Both buttons are placed on the same spot, so only one of them should be active at a time; Stop
  // starts hidden.
  const auto addButton = [&](const char* name, std::string_view icon, void (AudioPlayer::*action)()) {
    auto& button = AddIconButton(playerRow.Object(), name, icon, Background::Sheet);
    RectOf(button.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(TOUCH_TARGET_SIZE));
    button.Clicked.AddListener(&player, action);
    return &button.Object();
  };
  player.PlayButton = addButton("Play", ICON_PLAY, &AudioPlayer::StartPlayback);
  player.StopButton = addButton("Stop", ICON_STOP, &AudioPlayer::StopPlayback);
  player.StopButton->SetActive(false);
  constexpr float BAR_HEIGHT = 6, TIME_WIDTH = 60;
  // The track and the progress bar get the same rectangle, between the button and the time. The
  // progress bar is added second, to lie over the track, and its fill starts at 0.
  const auto addBar = [&](const char* name, Colour colour) {
    auto& bar = AddImage(playerRow.Object(), name, colour);
    bar.IsHittable = false;
    RectOf(bar.Object())
        .SetAnchors({0, 0.5f}, {1, 0.5f})
        .SetOffsetMin({TOUCH_TARGET_SIZE, -BAR_HEIGHT / 2})
        .SetOffsetMax({-TIME_WIDTH - SCREEN_SPACING, BAR_HEIGHT / 2});
    return &bar;
  };
  addBar("Track", SEPARATOR_COLOUR);
  player.TimerProgressBar = addBar("Progress", ACCENT_COLOUR);
  player.TimerProgressBar->SetFill(ImageGraphic::FillMethod::Horizontal, 0);
  player.TimerText =
      &AddText(playerRow.Object(), "Time", "", FormatOf(TextRole::Body, Background::Sheet, TextAlignment::Centre));
  RectOf(player.TimerText->Object()).PlaceAtAnchor({1, 0.5f}, {TIME_WIDTH, TOUCH_TARGET_SIZE});
  return player;
}

void AddFullScreenPhoto(SceneObject& root, TagMenuController& menu) {
  auto& background = AddImage(root, "FullScreenPhoto", BLACK);
  RectOf(background.Object()).FillParent();
  menu.FullScreenPhoto = &AddImage(background.Object(), "Photo");
  menu.FullScreenPhoto->SetPreserveAspect(true);
  RectOf(menu.FullScreenPhoto->Object()).FillParent();
  background.Object().Add<Button>().Clicked.AddListener(&menu, &TagMenuController::HidePhotoPreview);
  background.Object().SetActive(false);
}

}  // namespace

void BuildTagMenu(SceneObject& root) {
  auto& menu = root.Add<TagMenuController>();
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);
  auto& areaBesideCard = AddImage(root, "Beside", TRANSPARENT);
  RectOf(areaBesideCard.Object()).FillParent();
  // Puts this area behind the card. In front of it, the area would catch taps meant for the card
  // and close it.
  areaBesideCard.Object().SetAsFirstSibling();
  areaBesideCard.Object().Add<Button>().Clicked.AddListener(&menu, &TagMenuController::Close);

  SceneObject& cardPanel = AddRoundedPanel(screen, "Panel", Background::Sheet).Object();
  menu.Panel = &RectOf(cardPanel);
  // The panel is fixed to the bottom edge and leaves SCREEN_SPACING free on each side. Its height
  // starts at 0, and ContentHeightFitter derives it from the list.
  menu.Panel->SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({-2 * SCREEN_SPACING, 0});
  menu.Panel->SetAnchoredPosition({0, SCREEN_SPACING});
  cardPanel.Add<SheetWidthLimiter>();
  SceneObject& cardList = AddScrollingList(cardPanel, "List");
  RectOf(*cardList.Parent()).FillParent(0, 0, 0, HEADER_HEIGHT);
  cardPanel.Add<ContentHeightFitter>().Content = &RectOf(cardList);
  AddClosingFlick(AddHeader(cardPanel, menu), menu);
  AddClosingFlick(*cardList.Parent(), menu);

  menu.Comment = &AddText(cardList, "Comment", "", FormatOf(TextRole::Body));
  menu.PhotoPreview = &AddImage(cardList, "Photo", FIELD_COLOUR);
  menu.PhotoPreview->Object().Add<CroppedPicture>();
  menu.PhotoPreview->Object().Add<LayoutElement>().PreferredSize = {-1, PHOTO_HEIGHT};
  auto& photoPlaceholder = AddIcon(menu.PhotoPreview->Object(), "Awaited", ICON_CAMERA, HINT_COLOUR);
  RectOf(photoPlaceholder.Object()).PlaceAtAnchor({0.5f, 0.5f}, Vector2(ICON_SIZE));
  menu.PhotoPreview->Object().Add<Button>().Clicked.AddListener(&menu, &TagMenuController::ShowPhotoPreview);
  menu.VoiceMessagePlayer = &AddVoiceMessagePlayer(cardList);
  menu.LinkedPlacemark = &AddLinkedPlacemark(cardList);
  // The card only displays the link, so the button that removes it is hidden.
  menu.LinkedPlacemark->LinkButtonPair->RemoveButton->Object().SetActive(false);
  menu.ResolveToggle = &AddToggleRow(cardList, "Resolve", Localise("Tags/resolve"));

  SceneObject& buttonRow = AddButtonRow(cardList);
  const auto addButton = [&](const char* name, const char* captionKey, GuidEvent& event) {
    // The id is read at the click and not here, because the tag is not set until Initialize()
    // runs. The event is captured by reference and belongs to the menu.
    AddActionButton(buttonRow, name, Localise(captionKey), ButtonRole::Other)
        .Clicked.AddListener(&menu, [&menu, &event] { event.Invoke(menu.Id()); });
  };
  addButton("Edit", "Tags/edit", menu.TagUpdateRequested);
  addButton("Move", "Tags/move", menu.TagMoveRequested);
  // Disables the buttons for editing and moving while ResolveToggle is on: closing the card will then delete the tag.
  menu.ResolveToggle->ValueChanged.AddListener(&menu, [&buttonRow](bool isOn) { SetRowActive(buttonRow, !isOn); });
  AddCloseButton(cardPanel).Clicked.AddListener(&menu, &TagMenuController::Close);
  AddFullScreenPhoto(root, menu);
}

}  // namespace plom
