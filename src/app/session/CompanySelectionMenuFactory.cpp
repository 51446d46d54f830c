#include "CompanySelectionMenuFactory.h"

#include "CanvasSafeArea.h"
#include "CompaniesManager.h"
#include "Localisation.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

// Canvas units.
constexpr float TITLE_HEIGHT = 60;
constexpr float SEARCH_HEIGHT = 44;
constexpr float MARGIN = 16;

Button& AddCross(SceneObject& parent, const char* name) {
  auto& button = AddButton(parent, name, "×");
  button.Object().Get<ImageGraphic>()->SetTint(CLEAR);
  button.Object().GetInChildren<TextGraphic>(true)->SetFormat(
      {.Size = 28, .Alignment = TextAlignment::Centre, .Tint = HINT_COLOUR});
  return button;
}

// The last row of the list.
Button& AddCompanyAddingRow(SceneObject& list) {
  constexpr float HEIGHT = 60;
  auto& button = AddButton(list, "AddCompany", Localise("CompanySelection/add"));
  button.Object().Get<ImageGraphic>()->SetTint(WHITE);
  RectOf(button.Object()).SetSizeDelta({0, HEIGHT});
  auto& text = *button.Object().GetInChildren<TextGraphic>(true);
  text.SetFormat(
      {.Size = WIDGET_TEXT_SIZE, .Style = FontStyle::Bold, .Alignment = TextAlignment::Left, .Tint = ACCENT_COLOUR});
  RectOf(text.Object()).Stretch(CompanyButtonController::NAMES_LEFT, 0, MARGIN, 0);
  return button;
}

SearchController& AddSearch(SceneObject& screen) {
  auto& field = AddInputField(screen, "Search", Localise("CompanySelection/search"));
  RectOf(field.Object())
      .SetAnchors({0, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetSizeDelta({-2 * MARGIN, SEARCH_HEIGHT})
      .SetAnchoredPosition({0, -TITLE_HEIGHT});
  auto& clear = AddCross(field.Object(), "Clear");
  RectOf(clear.Object()).Place({1, 0.5f}, Vector2(SEARCH_HEIGHT));
  auto& search = screen.Add<SearchController>();
  search.SearchInputField = &field;
  search.ClearButton = &clear;
  return search;
}

void BuildMenu(SceneObject& root, bool hasSearch) {
  SceneObject& screen = AddScreen(root, 30, WHITE);
  auto& title = AddText(screen, "Title", Localise("CompanySelection/title"),
                        {.Size = 22, .Style = FontStyle::Bold, .Alignment = TextAlignment::Left, .Tint = TEXT_COLOUR});
  RectOf(title.Object())
      .SetAnchors({0, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetSizeDelta({-2 * MARGIN - TITLE_HEIGHT, TITLE_HEIGHT})
      .SetAnchoredPosition({-TITLE_HEIGHT / 2, 0});

  auto& companies = AddScrollView(screen, "Companies");
  companies.Object().Get<ImageGraphic>()->SetTint(WHITE);
  RectOf(companies.Object()).Stretch(0, 0, 0, TITLE_HEIGHT + (hasSearch ? SEARCH_HEIGHT + MARGIN / 2 : 0));

  auto& menu = root.Add<CompanySelectionMenuController>();
  menu.Container = &companies.Content->Object();
  menu.CloseButton = &AddCross(screen, "Close");
  RectOf(menu.CloseButton->Object()).Place({1, 1}, Vector2(TITLE_HEIGHT));
  menu.AddCompanyButton = &AddCompanyAddingRow(*menu.Container);
  if (hasSearch) menu.CompaniesSearch = &AddSearch(screen);
}

}  // namespace

void BuildFewCompaniesMenu(SceneObject& root) { BuildMenu(root, false); }
void BuildManyCompaniesMenu(SceneObject& root) { BuildMenu(root, true); }

Ref<CompanySelectionMenuController> CompanySelectionMenuFactory::CreateMenu(
    bool allowsToAddCompany, bool isClosable, const Ref<CompanyLogoProvider>& companyLogoProvider) {
  const bool areMany = SingletonOf<CompaniesManager>().DeviceCompanies().size() >= COMPANIES_LIMIT;
  const auto object = Instantiate(areMany ? &BuildManyCompaniesMenu : &BuildFewCompaniesMenu, "CompanyMenu");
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
