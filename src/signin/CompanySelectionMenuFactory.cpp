#include "CompanySelectionMenuFactory.h"

#include "CanvasSafeArea.h"
#include "CompaniesManager.h"
#include "DisplayOrientation.h"
#include "Localisation.h"
#include "Screens.h"

namespace plom {
namespace {

// Adds the button for signing in to another company, as the last row of the list.
Button& AddButtonForNewCompany(SceneObject& list) {
  auto& button = AddButton(list, "AddCompany", Localise("CompanySelection/add"));
  button.Object().Get<ImageGraphic>()->SetTint(SHEET_COLOUR);
  auto& text = *button.Object().GetInChildren<TextGraphic>(true);
  TextFormat format = FormatOf(TextRole::Heading);
  format.Tint = ACCENT_COLOUR;
  text.SetFormat(format);
  RectOf(text.Object()).FillParent(CompanyButtonController::NAMES_OFFSET_X, 0, SCREEN_MARGIN, 0);
  return button;
}

SearchController& AddSearchField(SceneObject& screen) {
  auto& searchField = AddInputField(screen, "Search", Localise("CompanySelection/search"));
  RectOf(*searchField.Object().FindChild("Window"))
      .SetOffsetMax({-TOUCH_TARGET_SIZE, 0});  // the text ends before the clear button
  auto& clearButton = AddIconButton(searchField.Object(), "Clear", ICON_CLOSE, Background::Sheet);
  RectOf(clearButton.Object()).PlaceAtAnchor({1, 0.5f}, Vector2(TOUCH_TARGET_SIZE));
  auto& searchController = screen.Add<SearchController>();
  searchController.SearchInputField = &searchField;
  searchController.ClearButton = &clearButton;
  return searchController;
}

// Places the search field below the title. In landscape, places it beside the title, because the keyboard leaves too
// little space for the results.
void ArrangeSearchField(RectTransform& searchField, RectTransform& listWindow) {
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  const float topOffset = isPortrait ? TOUCH_TARGET_SIZE : 0;
  searchField.SetAnchors({isPortrait ? 0 : 0.5f, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetOffsetMin({isPortrait ? SCREEN_MARGIN : 0, -topOffset - TOUCH_TARGET_SIZE})
      .SetOffsetMax({isPortrait ? -SCREEN_MARGIN : -TOUCH_TARGET_SIZE, -topOffset});
  listWindow.FillParent(0, 0, 0, topOffset + TOUCH_TARGET_SIZE + SCREEN_SPACING);
}

void BuildMenu(SceneObject& root, bool hasSearch) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Menu, SHEET_COLOUR);
  root.Get<CanvasSafeArea>()->AvoidsKeyboard = true;
  AddTitle(screen, Localise("CompanySelection/title"));
  SceneObject& companiesList = AddScrollingList(screen, "Companies");
  auto& listLayout = *companiesList.Get<ListLayout>();
  listLayout.InnerPadding = {};
  listLayout.Spacing = 0;

  auto& menu = root.Add<CompanySelectionMenuController>();
  menu.Container = &companiesList;
  menu.CloseButton = &AddCloseButton(screen);
  menu.AddCompanyButton = &AddButtonForNewCompany(companiesList);
  if (!hasSearch) return;
  menu.CompaniesSearch = &AddSearchField(screen);
  auto& searchField = RectOf(menu.CompaniesSearch->SearchInputField->Object());
  auto& listWindow = RectOf(*companiesList.Parent());
  ArrangeSearchField(searchField, listWindow);
  DisplayOrientation::Instance().OrientationChanged.AddListener(
      &menu, [&searchField, &listWindow](ScreenOrientation) { ArrangeSearchField(searchField, listWindow); });
}

}  // namespace

void BuildFewCompaniesMenu(SceneObject& root) { BuildMenu(root, false); }
void BuildManyCompaniesMenu(SceneObject& root) { BuildMenu(root, true); }

Ref<CompanySelectionMenuController> CompanySelectionMenuFactory::CreateMenu(
    bool allowsToAddCompany, bool isClosable, const Ref<CompanyLogoProvider>& companyLogoProvider) {
  const bool hasSearch = SingletonOf<CompaniesManager>().DeviceCompanies().size() >= COMPANIES_LIMIT;
  const auto menuObject = Instantiate(hasSearch ? &BuildManyCompaniesMenu : &BuildFewCompaniesMenu, "CompanyMenu");
  AddToRoot(*menuObject);
  auto* menu = menuObject->Get<CompanySelectionMenuController>();
  try {
    menu->Init(allowsToAddCompany, isClosable, companyLogoProvider);
  } catch (...) {
    DestroyNow(menuObject);
    throw;
  }
  return menu;
}

}  // namespace plom
