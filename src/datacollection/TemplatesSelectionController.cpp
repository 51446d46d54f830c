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
constexpr float CLOSED_HEIGHT_RATIO = 0.55f;  // of the screen's height

Button& AddListRow(SceneObject& content, const std::string& name) {
  auto& background = AddImage(content, name, SHEET_COLOUR);
  background.Object().Add<LayoutElement>().PreferredSize = {-1, ROW_HEIGHT};
  auto& separator = AddImage(background.Object(), "Line", SEPARATOR_COLOUR);
  separator.IsHittable = false;
  RectOf(separator.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 1});
  return background.Object().Add<Button>();
}

Ref<SceneObject> AddHeading(SceneObject& content, const char* textKey) {
  auto& heading = AddText(content, "Heading", Localise(textKey), FormatOf(TextRole::Note));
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
  const bool isSearching = state == State::SearchField, isFolderOpen = state == State::FolderHeader;
  SearchInput->Object().SetActive(isSearching);
  HideSearchButton->Object().SetActive(isSearching);
  SearchButton->Object().SetActive(!isSearching);
  CloseButton->Object().SetActive(_isSwiped && !isSearching);
  Title->Object().SetActive(!isSearching);
  BackButton->Object().SetActive(isFolderOpen);
  Title->SetText(isFolderOpen ? _folderName : Localise("DataCollection/title"));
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
    const auto swipeIcon = direction == SwipeDirection::Up ? ICON_DOWN : ICON_UP;
    SwipeButton->Object().FindChild("Icon")->Get<ImageGraphic>()->SetTexture(IconTexture(swipeIcon));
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
  std::vector<TemplatePtr> recentTemplates;
  if (!recentTemplatesStorage.IsStorageNullOrEmpty()) recentTemplates = recentTemplatesStorage.GetDataFromStorage();
  Loader->StartLoading();
  RunCoroutine(AsTask(Load(this, templatesCacheProvider.GetTemplatesForCompany(*company), std::move(recentTemplates))),
               *this);
}

Routine TemplatesSelectionController::Load(Ref<TemplatesSelectionController> templateList,
                                           RoutineOf<TemplatesCacheProvider::Templates> templatesRoutine,
                                           std::vector<TemplatePtr> recentTemplates) {
  const auto loadingTask = AsTask(std::move(templatesRoutine));
  co_yield loadingTask.Run();
  templateList->Loader->StopLoading();
  templateList->ShowTemplates(loadingTask.Result(), std::move(recentTemplates));
}

void TemplatesSelectionController::ShowTemplates(const TemplatesCacheProvider::Templates& templates,
                                                 std::vector<TemplatePtr> recentTemplates) {
  if (templates.empty())
    LogManager::GetLogger<TemplatesSelectionController>()->LogError(
        "[TemplatesSelectionController]: Templates list null or empty");
  std::erase_if(recentTemplates, [&](const TemplatePtr& objectTemplate) {
    return std::ranges::find(templates, objectTemplate->DataSourceId,
                             &PlacemarkCreationTemplateViewModel::DataSourceId) == templates.end();
  });
  for (TemplatePtr& objectTemplate : recentTemplates)
    if (const auto loadedTemplate = std::ranges::find_if(
            templates, [&](const TemplatePtr& candidate) { return AreEquals(*candidate, *objectTemplate); });
        loadedTemplate != templates.end())
      objectTemplate = *loadedTemplate;
  if (!recentTemplates.empty()) {
    _templateSearch.RecentRows.push_back(AddHeading(*Content, "DataCollection/recent"));
    for (const TemplatePtr& objectTemplate : recentTemplates)
      _templateSearch.RecentRows.push_back(AddTemplateRow(objectTemplate, true).RowObject);
    _templateSearch.RecentRows.push_back(AddHeading(*Content, "DataCollection/all"));
  }
  std::set<Guid> dataSourceIds;
  for (const TemplatePtr& objectTemplate : templates) {
    if (!dataSourceIds.insert(objectTemplate->DataSourceId).second) continue;
    auto& folderRow = AddListRow(*Content, objectTemplate->DataSourceSlug);
    auto& nameText = AddText(folderRow.Object(), "Name", objectTemplate->DataSourceSlug, FormatOf(TextRole::Heading));
    RectOf(nameText.Object()).FillParent(SCREEN_SPACING, 0, TOUCH_TARGET_SIZE, 0);
    auto& icon = AddIcon(folderRow.Object(), "Open", ICON_FORWARD, HINT_COLOUR);
    RectOf(icon.Object()).PlaceAtAnchor({1, 0.5f}, Vector2(ICON_SIZE), {-SCREEN_SPACING, 0});
    folderRow.Clicked.AddListener(this, [this, objectTemplate] {
      Header->ChangeToFolderView(objectTemplate->DataSourceSlug);
      _templateSearch.SearchByConcreteDataSourceTemplates(objectTemplate->DataSourceId);
    });
    _templateSearch.FolderRows.push_back(&folderRow.Object());
  }
  for (const TemplatePtr& objectTemplate : templates)
    _templateSearch.TemplateRows.push_back(AddTemplateRow(objectTemplate, false));
  _templateSearch.SearchByAllTemplates();
}

TemplateRow TemplatesSelectionController::AddTemplateRow(const TemplatePtr& objectTemplate, bool isRecent) {
  auto& templateRow = AddListRow(*Content, objectTemplate->FeatureLayerName);
  const TexturePtr gisSymbol = GisSymbolOf(*objectTemplate->Template);
  auto& previewHeader = AddPreviewHeader(templateRow.Object(), Background::Sheet);
  RectOf(previewHeader.Object()).FillParent();
  previewHeader.WriteInfoIntoHeader({}, objectTemplate->Template->MainColor, objectTemplate->FeatureLayerName,
                                    gisSymbol);
  previewHeader.Location->SetText(objectTemplate->DataSourceSlug);
  templateRow.Clicked.AddListener(this, [this, objectTemplate, gisSymbol, isRecent] {
    if (!CanBePlaced(objectTemplate->Template->ObjectType))
      return NotifyUser(NotificationType::Warning, "DataCollection/cannot_be_placed");
    if (!isRecent) {
      Header->LeaveFolder();
      _templateSearch.SearchByAllTemplates();
    }
    TemplateSelected.Invoke(objectTemplate, gisSymbol);
  });
  return {&templateRow.Object(), &previewHeader.Location->Object(), objectTemplate->FeatureLayerName,
          objectTemplate->DataSourceId};
}

// ---- creating the screen ----

TemplatesSelectionController& AddTemplatesSelection(SceneObject& screen) {
  SceneObject& templateSheet = AddRoundedPanel(screen, "Templates", Background::Sheet).Object();
  templateSheet.Add<SheetWidthLimiter>();
  auto& templateList = templateSheet.Add<TemplatesSelectionController>();

  SceneObject& headerBar = AddRectangle(templateSheet, "Header");
  RectOf(headerBar).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, TOUCH_TARGET_SIZE});
  auto& listHeader = headerBar.Add<TemplatesSelectionHeader>();
  auto& barLayout = headerBar.Add<ListLayout>();
  barLayout.IsVertical = false;
  barLayout.InnerPadding.Left = SCREEN_SPACING;
  const auto fillRemainingWidth = [](SceneObject& part) { part.GetOrAdd<LayoutElement>().FlexibleSize = {1, -1}; };
  listHeader.BackButton = &AddIconButton(headerBar, "Back", ICON_BACK, Background::Sheet);
  listHeader.Title = &AddText(headerBar, "Title", "", FormatOf(TextRole::Title));
  listHeader.SearchInput = &AddInputField(headerBar, "SearchInput", Localise("DataCollection/search"));
  fillRemainingWidth(listHeader.Title->Object());
  fillRemainingWidth(listHeader.SearchInput->Object());
  listHeader.HideSearchButton = &AddIconButton(headerBar, "HideSearch", ICON_CLOSE, Background::Sheet);
  listHeader.SearchButton = &AddIconButton(headerBar, "Search", ICON_SEARCH, Background::Sheet);
  templateList.SwipeButton = &AddIconButton(headerBar, "Swipe", ICON_UP, Background::Sheet);
  listHeader.CloseButton = &AddIconButton(headerBar, "Close", ICON_CLOSE, Background::Sheet);
  templateList.Header = &listHeader;
  templateList.Content = &AddScrollingList(templateSheet, "List");
  templateList.Content->Get<ListLayout>()->Spacing = 0;

  auto& loaderIcon = AddIcon(templateSheet, "Loader", ICON_TURN, ACCENT_COLOUR);
  auto& listLoader = loaderIcon.Object().Add<AwaitingLoader>();
  listLoader.LoadingAnimation = {.Name = "Loading",
                                 .Loop = true,
                                 .PlacementTracks = {{PlacementPart::Rotation, {{0, {0, 0, 0}}, {1, {0, 0, -360}}}}}};
  templateList.Loader = &listLoader;

  auto& swipeScreen = templateSheet.Add<SwipeUpScreen>();
  const Ref<RectTransform> sheetRectangle = &RectOf(templateSheet);
  swipeScreen.SwipeableScreen = sheetRectangle;
  const auto createSlideClip = [&](const char* name, float from, float to) {
    const auto setSheetTop = [sheetRectangle](float top) { sheetRectangle->SetAnchors({0, 0}, {1, top}); };
    return AnimationClip{.Name = name, .Tracks = {{setSheetTop, {{0, from}, {SLIDING_SECONDS, to}}}}};
  };
  AnimationScenario portraitScenario({{SwipeDirection::Up, createSlideClip("TemplatesUp", CLOSED_HEIGHT_RATIO, 1)},
                                      {SwipeDirection::Down, createSlideClip("TemplatesDown", 1, CLOSED_HEIGHT_RATIO)}},
                                     "Template_Portrait");
  portraitScenario.DefaultPositionPreset = {.AnchorMin = {0, 0}, .AnchorMax = {1, CLOSED_HEIGHT_RATIO}};
  AnimationScenario landscapeScenario({}, "Template_Landscape");
  landscapeScenario.DefaultPositionPreset = {.AnchorMin = {0, 0}, .AnchorMax = {0.5f, 1}};
  swipeScreen.Scenarios = {std::move(portraitScenario), std::move(landscapeScenario)};
  templateList.SwipeScreenComponent = &swipeScreen;
  templateList.SwipeButton->Clicked.AddListener(&swipeScreen, &SwipeUpScreen::Swipe);
  return templateList;
}

}  // namespace plom
