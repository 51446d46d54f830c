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

void TagMenuController::Initialize(const TagPtr& tag) {
  _tag = tag;
  TypeIcon->SetTexture(SingletonOf<ISceneTags>().GetTagImage(tag->Type));
  CreatorDevice->SetText(tag->CreatorDevice);
  CreationDate->SetText(FormatDateForUser(tag->LastUpdatedAtUtc, "yMMMMd"));
  Comment->SetText(tag->Comment);
  Comment->Object().SetActive(!tag->Comment.empty());

  PhotoPreview->Object().SetActive(!tag->Photo.empty());
  if (!tag->Photo.empty()) StartRoutine(LoadAndShowPhoto(tag->Photo));
  Player->Object().SetActive(!tag->Recording.empty());
  if (!tag->Recording.empty()) StartRoutine(LoadVoiceMessage(tag->Recording));

  LinkedPlacemark->Object().SetActive(!tag->ObjectId.empty());
  if (tag->ObjectId.empty()) return;
  const auto placemark = tag->DataSourceId
                             ? SingletonOf<IPlacemarksManager>().FindPlacemarkRef(*tag->DataSourceId, tag->ObjectId)
                             : nullptr;
  placemark ? LinkedPlacemark->Show(*placemark->PlacemarkViewModel) : LinkedPlacemark->Show(tag->ObjectId);
}

Routine TagMenuController::LoadAndShowPhoto(std::string url) {
  const auto download = AsTask(LoadPhoto(std::move(url)));
  co_yield download.Run();
  if (download.IsFaulted()) {
    LogManager::GetLogger<TagMenuController>()->LogException(download.Exception());
    PhotoPreview->Object().SetActive(false);
    co_return;
  }
  const TexturePtr picture = download.Result();
  PhotoPreview->Object().FindChild("Awaited")->SetActive(false);
  PhotoPreview->SetTint(WHITE);
  PhotoPreview->SetTexture(picture);
  FullScreenPhoto->SetTexture(picture);
}

Routine TagMenuController::LoadVoiceMessage(std::string url) {
  const auto download = AsTask(LoadRecording(std::move(url)));
  co_yield download.Run();
  if (download.IsFaulted())
    LogManager::GetLogger<TagMenuController>()->LogException(download.Exception());
  else
    Player->SetClip(download.Result());
}

void TagMenuController::Close() {
  if (ResolveToggle->IsOn()) SingletonOf<ISceneTags>().RemoveTag(_tag->Id);
  ResolveToggle->SetOnSilently(false);  // so that a second call does not delete the tag again
  PanelHidden.Invoke();
}

void TagMenuController::ShowPhotoPreview() {
  if (FullScreenPhoto->CurrentSprite().Image) FullScreenPhoto->Object().Parent()->SetActive(true);
}

void TagMenuController::HidePhotoPreview() { FullScreenPhoto->Object().Parent()->SetActive(false); }

// Sets the width of the card: the full width of the screen in portrait, half of it in landscape.
void TagMenuController::OnEveryFrame() {
  constexpr float LANDSCAPE_WIDTH = 0.5f;  // fraction of the screen
  const Vector2 screenSize = ScreenSize();
  const float rightAnchor = screenSize.y > screenSize.x ? 1 : LANDSCAPE_WIDTH;
  if (Panel->AnchorMax().x != rightAnchor) Panel->SetAnchors({0, 0}, {rightAnchor, 0});
}

// ---- functions that build the card ----

namespace {

constexpr float PHOTO_HEIGHT = 150, HEADER_HEIGHT = TOUCH_TARGET_SIZE + SCREEN_SPACING;

// Lets the user close the card by a flick down on this part of the card, unless this part can be scrolled.
void AddClosingFlick(SceneObject& part, TagMenuController& menu) {
  part.Add<SwipeEventHandler>().SwipeEvent.AddListener(&menu, [&part, &menu](SwipeDirection direction) {
    const auto* scrollView = part.Get<ScrollView>();
    const bool canScroll = scrollView && scrollView->Content->Size().y > scrollView->Viewport->Size().y + 1;
    if (direction == SwipeDirection::Down && !canScroll) menu.Close();
  });
}

SceneObject& AddHeader(SceneObject& panel, TagMenuController& menu) {
  SceneObject& header = AddImage(panel, "Header", TRANSPARENT).Object();
  RectOf(header).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, HEADER_HEIGHT});
  menu.TypeIcon = &AddImage(header, "Type");
  menu.TypeIcon->IsHittable = false;
  RectOf(menu.TypeIcon->Object()).PlaceAtAnchor({0, 0.5f}, Vector2(40), {SCREEN_MARGIN, 0});
  const auto addText = [&](const char* name, TextRole role, float bottom, float top) {
    TextFormat format = FormatOf(role);
    format.Wrap = false;
    format.Overflow = TextFormat::TextOverflow::Ellipsis;
    auto& text = AddText(header, name, "", format);
    text.IsHittable = false;
    RectOf(text.Object()).SetAnchors({0, bottom}, {1, top}).SetOffsetMin({68, 0}).SetOffsetMax({-TOUCH_TARGET_SIZE, 0});
    return &text;
  };
  menu.CreatorDevice = addText("Device", TextRole::Heading, 0.42f, 0.84f);
  menu.CreationDate = addText("Date", TextRole::Note, 0.04f, 0.42f);
  return header;
}

AudioPlayer& AddPlayer(SceneObject& list) {
  auto& row = AddImage(list, "Recording", FIELD_COLOUR);
  row.SetSprite(RoundedSprite(CORNER_RADIUS));
  RectOf(row.Object()).SetSizeDelta({0, TOUCH_TARGET_SIZE});
  auto& player = row.Object().Add<AudioPlayer>();
  const auto addButton = [&](const char* name, std::string_view icon, void (AudioPlayer::*action)()) {
    auto& button = AddIconButton(row.Object(), name, icon, Background::Sheet);
    RectOf(button.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(TOUCH_TARGET_SIZE));
    button.Clicked.AddListener(&player, action);
    return &button.Object();
  };
  player.PlayButton = addButton("Play", ICON_PLAY, &AudioPlayer::StartPlayback);
  player.StopButton = addButton("Stop", ICON_STOP, &AudioPlayer::StopPlayback);
  player.StopButton->SetActive(false);
  constexpr float BAR_HEIGHT = 6, TIME_WIDTH = 60;
  const auto addBar = [&](const char* name, Colour colour) {
    auto& bar = AddImage(row.Object(), name, colour);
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
      &AddText(row.Object(), "Time", "", FormatOf(TextRole::Body, Background::Sheet, TextAlignment::Centre));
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
  areaBesideCard.Object().SetAsFirstSibling();
  areaBesideCard.Object().Add<Button>().Clicked.AddListener(&menu, &TagMenuController::Close);

  SceneObject& panel = AddRoundedPanel(screen, "Panel", Background::Sheet).Object();
  menu.Panel = &RectOf(panel);
  menu.Panel->SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({-2 * SCREEN_SPACING, 0});
  menu.Panel->SetAnchoredPosition({0, SCREEN_SPACING});
  panel.Add<SheetWidthLimiter>();
  SceneObject& list = AddScrollingList(panel, "List");
  RectOf(*list.Parent()).FillParent(0, 0, 0, HEADER_HEIGHT);
  panel.Add<ContentHeightFitter>().Content = &RectOf(list);
  AddClosingFlick(AddHeader(panel, menu), menu);
  AddClosingFlick(*list.Parent(), menu);

  menu.Comment = &AddText(list, "Comment", "", FormatOf(TextRole::Body));
  menu.PhotoPreview = &AddImage(list, "Photo", FIELD_COLOUR);
  menu.PhotoPreview->Object().Add<CroppedPicture>();
  menu.PhotoPreview->Object().Add<LayoutElement>().PreferredSize = {-1, PHOTO_HEIGHT};
  auto& photoPlaceholder = AddIcon(menu.PhotoPreview->Object(), "Awaited", ICON_CAMERA, HINT_COLOUR);
  RectOf(photoPlaceholder.Object()).PlaceAtAnchor({0.5f, 0.5f}, Vector2(ICON_SIZE));
  menu.PhotoPreview->Object().Add<Button>().Clicked.AddListener(&menu, &TagMenuController::ShowPhotoPreview);
  menu.Player = &AddPlayer(list);
  menu.LinkedPlacemark = &AddLinkedPlacemark(list);
  menu.LinkedPlacemark->ButtonPair->RemoveButton->Object().SetActive(false);
  menu.ResolveToggle = &AddToggleRow(list, "Resolve", Localise("Tags/resolve"));

  SceneObject& row = AddButtonRow(list);
  const auto addButton = [&](const char* name, const char* captionKey, GuidEvent& event) {
    AddActionButton(row, name, Localise(captionKey), ButtonRole::Other).Clicked.AddListener(&menu, [&menu, &event] {
      event.Invoke(menu.Id());
    });
  };
  addButton("Edit", "Tags/edit", menu.TagUpdateRequested);
  addButton("Move", "Tags/move", menu.TagMoveRequested);
  // Disables the buttons for editing and moving while ResolveToggle is on: closing the card will then delete the tag.
  menu.ResolveToggle->ValueChanged.AddListener(&menu, [&row](bool isOn) { SetRowActive(row, !isOn); });
  AddCloseButton(panel).Clicked.AddListener(&menu, &TagMenuController::Close);
  AddFullScreenPhoto(root, menu);
}

}  // namespace plom
