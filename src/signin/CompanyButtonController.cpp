#include "CompanyButtonController.h"

#include "Task.h"
#include "ThrowIfEmpty.h"

namespace plom {
void CompanyButtonController::OnCreated() {
  Object().Get<Button>()->Clicked.AddListener(this, [this] { CompanySelected.Invoke(_company); });
}

Routine CompanyButtonController::InitializeButton(CompanyPtr company, Ref<CompanyLogoProvider> logoProvider,
                                                  int logoSizePixels) {
  ThrowIfEmpty(company, "companyViewModel");
  _company = std::move(company);
  ShowNames();
  return ShowLogo(this, std::move(logoProvider), logoSizePixels);
}

void CompanyButtonController::ShowNames() const {
  const auto showOrHideText = [](TextGraphic& text, bool isVisible, const std::string& name) {
    text.SetText(isVisible ? name : "");
    text.Object().SetActive(isVisible);
  };
  showOrHideText(*TeamName, _company->TeamSlug != DEFAULT_TEAM_SLUG, _company->TeamName);
  showOrHideText(*CompanyName, !_company->IsBrandedTeam, _company->Name);
}

Routine CompanyButtonController::ShowLogo(CompanyButtonController* button, Ref<CompanyLogoProvider> logoProvider,
                                          int sizePixels) {
  const CompanyViewModel& company = *button->_company;
  const auto logoTask =
      AsTask(logoProvider->GetCompanyLogo(company.Slug, company.TeamSlug, company.TeamLogoUrl, sizePixels));
  co_yield logoTask.Run();
  button->CompanyIcon->SetTexture(logoTask.Result());
  button->CompanyIcon->SetTint(WHITE);
}

CompanyButtonController& CreateCompanyRow(SceneObject& list) {
  constexpr float ROW_HEIGHT = 72, ROW_MARGIN = 16, LOGO_SIZE = 44;  // canvas units
  constexpr Colour LOGO_PLACEHOLDER_COLOUR{0.85f, 0.88f, 0.91f, 1};
  constexpr Colour UNDERLINE_COLOUR{0.88f, 0.9f, 0.92f, 1};

  auto& row = AddImage(list, "Company");
  RectOf(row.Object()).SetSizeDelta({0, ROW_HEIGHT});
  auto& icon = AddImage(row.Object(), "Icon", LOGO_PLACEHOLDER_COLOUR);
  icon.SetSprite(RoundedSprite());
  icon.SetPreserveAspect(true);
  RectOf(icon.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(LOGO_SIZE), {ROW_MARGIN, 0});

  SceneObject& namesColumn = AddRectangle(row.Object(), "Names");
  RectOf(namesColumn).FillParent(CompanyButtonController::NAMES_OFFSET_X, 0, ROW_MARGIN, 0);
  namesColumn.Add<ListLayout>().ChildAlignment = TextAlignment::Left;
  const auto addNameText = [&](const char* name, FontStyle style, float size, Colour colour) -> TextGraphic& {
    return AddText(namesColumn, name, "",
                   {.Size = size,
                    .Style = style,
                    .Alignment = TextAlignment::Left,
                    .Tint = colour,
                    .Wrap = false,
                    .Overflow = TextFormat::TextOverflow::Ellipsis});
  };

  auto& underline = AddImage(row.Object(), "Underline", UNDERLINE_COLOUR);
  RectOf(underline.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({-2 * ROW_MARGIN, 1});

  row.Object().Add<Button>();
  auto& button = row.Object().Add<CompanyButtonController>();
  button.CompanyName = &addNameText("CompanyName", FontStyle::Bold, WIDGET_TEXT_SIZE, TEXT_COLOUR);
  button.TeamName = &addNameText("TeamName", FontStyle::Regular, 15, HINT_COLOUR);
  button.CompanyIcon = &icon;
  button.Underline = &underline.Object();
  return button;
}

}  // namespace plom
