#include "CompanySelectionMenuFactory.h"

#include "CanvasSafeArea.h"
#include "CompaniesManager.h"
#include "DisplayOrientation.h"
#include "Localisation.h"
#include "Screens.h"

namespace plom {
namespace {

// Adds the button with which the user adds a company, as the last row of the list.
Button& AddCompanyAddingRow(SceneObject& list) {
  auto& button = AddButton(list, "AddCompany", Localise("CompanySelection/add"));
  button.Object().Get<ImageGraphic>()->SetTint(SHEET_COLOUR);
  auto& text = *button.Object().GetInChildren<TextGraphic>(true);
  TextFormat format = FormatOf(TextRole::Heading);
  format.Tint = ACCENT_COLOUR;
  text.SetFormat(format);
  RectOf(text.Object()).Stretch(CompanyButtonController::NAMES_LEFT, 0, SCREEN_MARGIN, 0);
  return button;
}

SearchController& AddSearch(SceneObject& screen) {
  auto& field = AddInputField(screen, "Search", Localise("CompanySelection/search"));
  RectOf(*field.Object().FindChild("Window")).SetOffsetMax({-TOUCH_SIZE, 0});  // the text ends before the clear button
  auto& clear = AddIconButton(field.Object(), "Clear", ICON_CLOSE, Background::Sheet);
  RectOf(clear.Object()).Place({1, 0.5f}, Vector2(TOUCH_SIZE));
  auto& search = screen.Add<SearchController>();
  search.SearchInputField = &field;
  search.ClearButton = &clear;
  return search;
}

// In landscape, the search field is beside the title. Otherwise the keyboard would leave no space for the results.
void ArrangeSearch(RectTransform& field, RectTransform& list) {
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  const float top = isPortrait ? TOUCH_SIZE : 0;
  field.SetAnchors({isPortrait ? 0 : 0.5f, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetOffsetMin({isPortrait ? SCREEN_MARGIN : 0, -top - TOUCH_SIZE})
      .SetOffsetMax({isPortrait ? -SCREEN_MARGIN : -TOUCH_SIZE, -top});
  list.Stretch(0, 0, 0, top + TOUCH_SIZE + SCREEN_SPACING);
}

void BuildMenu(SceneObject& root, bool hasSearch) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Menu, SHEET_COLOUR);
  root.Get<CanvasSafeArea>()->AvoidsKeyboard = true;
  AddTitle(screen, Localise("CompanySelection/title"));
  SceneObject& companies = AddScrollingList(screen, "Companies");
  auto& list = *companies.Get<ListLayout>();
  list.Inside = {};
  list.Spacing = 0;

  auto& menu = root.Add<CompanySelectionMenuController>();
  menu.Container = &companies;
  menu.CloseButton = &AddCloseButton(screen);
  menu.AddCompanyButton = &AddCompanyAddingRow(companies);
  if (!hasSearch) return;
  menu.CompaniesSearch = &AddSearch(screen);
  auto& field = RectOf(menu.CompaniesSearch->SearchInputField->Object());
  auto& window = RectOf(*companies.Parent());
  ArrangeSearch(field, window);
  DisplayOrientation::Instance().OrientationChanged.AddListener(
      &menu, [&field, &window](ScreenOrientation) { ArrangeSearch(field, window); });
}

}  // namespace

void BuildFewCompaniesMenu(SceneObject& root) { BuildMenu(root, false); }
void BuildManyCompaniesMenu(SceneObject& root) { BuildMenu(root, true); }

Ref<CompanySelectionMenuController> CompanySelectionMenuFactory::CreateMenu(
    bool allowsToAddCompany, bool isClosable, const Ref<CompanyLogoProvider>& companyLogoProvider) {
  const bool hasSearch = SingletonOf<CompaniesManager>().DeviceCompanies().size() >= COMPANIES_LIMIT;
  const auto object = Instantiate(hasSearch ? &BuildManyCompaniesMenu : &BuildFewCompaniesMenu, "CompanyMenu");
  AddToRoot(*object);
  auto* menu = object->Get<CompanySelectionMenuController>();
  try {
    menu->Init(allowsToAddCompany, isClosable, companyLogoProvider);
  } catch (...) {
    DestroyNow(object);
    throw;
  }
  return menu;
}

}  // namespace plom
