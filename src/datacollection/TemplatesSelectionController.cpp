#include "TemplatesSelectionController.h"

#include "DisplayOrientation.h"
#include "InfoCardAttributesControlle.h"
#include "Localisation.h"
#include "NotifyUser.h"
#include "RecentTemplatesStorage.h"
#include "Screens.h"
#include "SheetWidthLimiter.h"

namespace plom {
namespace {

constexpr float ROW_HEIGHT = 56, SLIDING_SECONDS = 0.3f;
constexpr float CLOSED_HEIGHT = 0.55f;  // ratio to the screen

Button& AddListRow(SceneObject& content, const std::string& name) {
  auto& background = AddImage(content, name, SHEET_COLOUR);
  background.Object().Add<LayoutElement>().PreferredSize = {-1, ROW_HEIGHT};
  auto& line = AddImage(background.Object(), "Line", LINE_COLOUR);
  line.IsHittable = false;
  RectOf(line.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 1});
  return background.Object().Add<Button>();
}

Ref<SceneObject> AddHeading(SceneObject& content, const char* term) {
  auto& heading = AddText(content, "Heading", Localise(term), FormatOf(TextRole::Note));
  return &heading.Object();
}

}  // namespace

// ---- the header ----

void TemplatesSelectionHeader::OnCreated() {
  BackButton->Clicked.AddListener(this, &TemplatesSelectionHeader::BackButtonClicked);
  SearchButton->Clicked.AddListener(this, &TemplatesSelectionHeader::ShowSearchInputfield);
  HideSearchButton->Clicked.AddListener(this, &TemplatesSelectionHeader::HideSearchInputfield);
  SetState(State::DefaultHeader);
}

void TemplatesSelectionHeader::SetState(State state) {
  _previousState = std::exchange(_state, state);
  const bool isSearching = state == State::SearchField, isFolder = state == State::FolderHeader;
  SearchInput->Object().SetActive(isSearching);
  HideSearchButton->Object().SetActive(isSearching);
  SearchButton->Object().SetActive(!isSearching);
  CloseButton->Object().SetActive(_isSwiped && !isSearching);
  Title->Object().SetActive(!isSearching);
  BackButton->Object().SetActive(isFolder);
  Title->SetText(isFolder ? _folderName : Localise("DataCollection/title"));
}

void TemplatesSelectionHeader::ChangeToFolderView(const std::string& folderName) {
  _folderName = folderName;
  SetState(State::FolderHeader);
}

void TemplatesSelectionHeader::LeaveFolder() {
  if (_state == State::SearchField)
    _previousState = State::DefaultHeader;
  else
    SetState(State::DefaultHeader);
}

void TemplatesSelectionHeader::ShowSearchInputfield() {
  SetState(State::SearchField);
  SearchInput->Focus();
}

void TemplatesSelectionHeader::HideSearchInputfield() {
  if (SearchInput->Text().empty())
    SetState(_previousState);
  else
    SearchInput->SetText("");
}

void TemplatesSelectionHeader::UpdateMenuSwipeState(SwipeDirection swipeDirection) {
  _isSwiped = swipeDirection == SwipeDirection::Up;
  CloseButton->Object().SetActive(_isSwiped && _state != State::SearchField);
}

void TemplatesSelectionHeader::BackButtonClicked() {
  SetState(State::DefaultHeader);
  CloseFolderRequested.Invoke();
}

// ---- the screen ----

void TemplatesSelectionController::OnCreated() {
  DisplayOrientation::Instance().OrientationChanged.AddListener(this,
                                                                [this](ScreenOrientation) { ArrangeForOrientation(); });
  ArrangeForOrientation();
  SwipeScreenComponent->SwipeEnded.AddListener(this, [this](SwipeDirection direction) {
    Header->UpdateMenuSwipeState(direction);
    const auto icon = direction == SwipeDirection::Up ? ICON_DOWN : ICON_UP;
    SwipeButton->Object().FindChild("Icon")->Get<ImageGraphic>()->SetTexture(IconTexture(icon));
  });
  Header->CloseFolderRequested.AddListener(this, [this] { _templateSearch.SearchByAllTemplates(); });
  Header->SearchInput->ValueChanged.AddListener(
      this, [this](const std::string& text) { _templateSearch.UpdateSearchResult(text); });
  // Opens the list fully, because the keyboard would cover the results.
  Header->SearchInput->Focused.AddListener(this, [this] {
    if (!SwipeScreenComponent->AlreadySwiped()) SwipeScreenComponent->Swipe();
  });
}

void TemplatesSelectionController::ArrangeForOrientation() {
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  SwipeScreenComponent->SetScenario(isPortrait ? "Template_Portrait" : "Template_Landscape");
  SwipeScreenComponent->Interactable = isPortrait;
  SwipeButton->Object().SetActive(isPortrait);
}

void TemplatesSelectionController::Disable() {
  SwipeScreenComponent->ForcedStop();
  Object().SetActive(false);
}

void TemplatesSelectionController::Initialize(const TemplatesCacheProvider& templatesCacheProvider,
                                              const CompanyPtr& company,
                                              const IPersistentStorage<TemplatePtr>& recentTemplatesStorage) {
  std::vector<TemplatePtr> recent;
  if (!recentTemplatesStorage.IsStorageNullOrEmpty()) recent = recentTemplatesStorage.GetDataFromStorage();
  Loader->StartLoading();
  RunCoroutine(AsTask(Load(this, templatesCacheProvider.GetTemplatesForCompany(*company), std::move(recent))), *this);
}

Routine TemplatesSelectionController::Load(Ref<TemplatesSelectionController> screen,
                                           RoutineOf<TemplatesCacheProvider::Templates> loading,
                                           std::vector<TemplatePtr> recent) {
  const auto task = AsTask(std::move(loading));
  co_yield task.Run();
  screen->Loader->StopLoading();
  screen->ShowTemplates(task.Result(), std::move(recent));
}

void TemplatesSelectionController::ShowTemplates(const TemplatesCacheProvider::Templates& templates,
                                                 std::vector<TemplatePtr> recent) {
  if (templates.empty())
    LogManager::GetLogger<TemplatesSelectionController>()->LogError(
        "[TemplatesSelectionController]: Templates list null or empty");
  std::erase_if(recent, [&](const TemplatePtr& entry) {
    return std::ranges::find(templates, entry->DataSourceId, &PlacemarkCreationTemplateViewModel::DataSourceId) ==
           templates.end();
  });
  for (TemplatePtr& entry : recent)
    if (const auto current = std::ranges::find_if(
            templates, [&](const TemplatePtr& candidate) { return AreEquals(*candidate, *entry); });
        current != templates.end())
      entry = *current;
  if (!recent.empty()) {
    _templateSearch.Recent.push_back(AddHeading(*Content, "DataCollection/recent"));
    for (const TemplatePtr& entry : recent) _templateSearch.Recent.push_back(AddTemplate(entry, true).Row);
    _templateSearch.Recent.push_back(AddHeading(*Content, "DataCollection/all"));
  }
  std::set<Guid> sources;
  for (const TemplatePtr& entry : templates) {
    if (!sources.insert(entry->DataSourceId).second) continue;
    auto& folder = AddListRow(*Content, entry->DataSourceSlug);
    auto& name = AddText(folder.Object(), "Name", entry->DataSourceSlug, FormatOf(TextRole::Heading));
    RectOf(name.Object()).Stretch(SCREEN_SPACING, 0, TOUCH_SIZE, 0);
    auto& icon = AddIcon(folder.Object(), "Open", ICON_FORWARD, HINT_COLOUR);
    RectOf(icon.Object()).Place({1, 0.5f}, Vector2(ICON_SIZE), {-SCREEN_SPACING, 0});
    folder.Clicked.AddListener(this, [this, entry] {
      Header->ChangeToFolderView(entry->DataSourceSlug);
      _templateSearch.SearchByConcreteDataSourceTemplates(entry->DataSourceId);
    });
    _templateSearch.Folders.push_back(&folder.Object());
  }
  for (const TemplatePtr& entry : templates) _templateSearch.Templates.push_back(AddTemplate(entry, false));
  _templateSearch.SearchByAllTemplates();
}

TemplateRow TemplatesSelectionController::AddTemplate(const TemplatePtr& entry, bool isRecent) {
  auto& row = AddListRow(*Content, entry->FeatureLayerName);
  const TexturePtr symbol = GisSymbolOf(*entry->Template);
  auto& header = AddPreviewHeader(row.Object(), Background::Sheet);
  RectOf(header.Object()).Stretch();
  header.WriteInfoIntoHeader({}, entry->Template->MainColor, entry->FeatureLayerName, symbol);
  header.Location->SetText(entry->DataSourceSlug);
  row.Clicked.AddListener(this, [this, entry, symbol, isRecent] {
    if (!CanBePlaced(entry->Template->ObjectType))
      return NotifyUser(NotificationType::Warning, "DataCollection/cannot_be_placed");
    if (!isRecent) {
      Header->LeaveFolder();
      _templateSearch.SearchByAllTemplates();
    }
    TemplateSelected.Invoke(entry, symbol);
  });
  return {&row.Object(), &header.Location->Object(), entry->FeatureLayerName, entry->DataSourceId};
}

// ---- building ----

TemplatesSelectionController& AddTemplatesSelection(SceneObject& screen) {
  SceneObject& sheet = AddRoundedPanel(screen, "Templates", Background::Sheet).Object();
  sheet.Add<SheetWidthLimiter>();
  auto& selection = sheet.Add<TemplatesSelectionController>();

  SceneObject& bar = AddRectangle(sheet, "Header");
  RectOf(bar).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, TOUCH_SIZE});
  auto& header = bar.Add<TemplatesSelectionHeader>();
  auto& row = bar.Add<ListLayout>();
  row.IsVertical = false;
  row.Inside.Left = SCREEN_SPACING;
  const auto fillWidth = [](SceneObject& part) { part.GetOrAdd<LayoutElement>().FlexibleSize = {1, -1}; };
  header.BackButton = &AddIconButton(bar, "Back", ICON_BACK, Background::Sheet);
  header.Title = &AddText(bar, "Title", "", FormatOf(TextRole::Title));
  header.SearchInput = &AddInputField(bar, "SearchInput", Localise("DataCollection/search"));
  fillWidth(header.Title->Object());
  fillWidth(header.SearchInput->Object());
  header.HideSearchButton = &AddIconButton(bar, "HideSearch", ICON_CLOSE, Background::Sheet);
  header.SearchButton = &AddIconButton(bar, "Search", ICON_SEARCH, Background::Sheet);
  selection.SwipeButton = &AddIconButton(bar, "Swipe", ICON_UP, Background::Sheet);
  header.CloseButton = &AddIconButton(bar, "Close", ICON_CLOSE, Background::Sheet);
  selection.Header = &header;
  selection.Content = &AddScrollingList(sheet, "List");
  selection.Content->Get<ListLayout>()->Spacing = 0;

  auto& loaderIcon = AddIcon(sheet, "Loader", ICON_TURN, ACCENT_COLOUR);
  auto& loader = loaderIcon.Object().Add<AwaitingLoader>();
  loader.LoadingAnimation = {
      .Name = "Loading", .Loop = true, .Placements = {{PlacementPart::Rotation, {{0, {0, 0, 0}}, {1, {0, 0, -360}}}}}};
  selection.Loader = &loader;

  auto& swipe = sheet.Add<SwipeUpScreen>();
  const Ref<RectTransform> rect = &RectOf(sheet);
  swipe.SwipeableScreen = rect;
  const auto slide = [&](const char* name, float from, float to) {
    const auto move = [rect](float top) { rect->SetAnchors({0, 0}, {1, top}); };
    return AnimationClip{.Name = name, .Tracks = {{move, {{0, from}, {SLIDING_SECONDS, to}}}}};
  };
  AnimationScenario portrait({{SwipeDirection::Up, slide("TemplatesUp", CLOSED_HEIGHT, 1)},
                              {SwipeDirection::Down, slide("TemplatesDown", 1, CLOSED_HEIGHT)}},
                             "Template_Portrait");
  portrait.DefaultPositionPreset = {.AnchorMin = {0, 0}, .AnchorMax = {1, CLOSED_HEIGHT}};
  AnimationScenario landscape({}, "Template_Landscape");
  landscape.DefaultPositionPreset = {.AnchorMin = {0, 0}, .AnchorMax = {0.5f, 1}};
  swipe.Scenarios = {std::move(portrait), std::move(landscape)};
  selection.SwipeScreenComponent = &swipe;
  selection.SwipeButton->Clicked.AddListener(&swipe, &SwipeUpScreen::Swipe);
  return selection;
}

}  // namespace plom
