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
  const auto showText = [](TextGraphic& text, bool isVisible, const std::string& name) {
    text.SetText(isVisible ? name : "");
    text.Object().SetActive(isVisible);
  };
  showText(*TeamName, _company->TeamSlug != DEFAULT_TEAM_SLUG, _company->TeamName);
  showText(*CompanyName, !_company->IsBrandedTeam, _company->Name);
}

Routine CompanyButtonController::ShowLogo(CompanyButtonController* button, Ref<CompanyLogoProvider> logoProvider,
                                          int sizePixels) {
  const CompanyViewModel& company = *button->_company;
  const auto loading =
      AsTask(logoProvider->GetCompanyLogo(company.Slug, company.TeamSlug, company.TeamLogoUrl, sizePixels));
  co_yield loading.Run();
  button->CompanyIcon->SetTexture(loading.Result());
  button->CompanyIcon->SetTint(WHITE);
}

CompanyButtonController& AddCompanyButton(SceneObject& list) {
  constexpr float HEIGHT = 72, MARGIN = 16, ICON = 44;  // canvas units
  constexpr Colour NO_LOGO{0.85f, 0.88f, 0.91f, 1};
  constexpr Colour LINE{0.88f, 0.9f, 0.92f, 1};

  auto& row = AddImage(list, "Company");
  RectOf(row.Object()).SetSizeDelta({0, HEIGHT});
  auto& icon = AddImage(row.Object(), "Icon", NO_LOGO);
  icon.SetSprite(RoundedSprite());
  icon.SetPreserveAspect(true);
  RectOf(icon.Object()).Place({0, 0.5f}, Vector2(ICON), {MARGIN, 0});

  SceneObject& names = AddRectangle(row.Object(), "Names");
  RectOf(names).Stretch(CompanyButtonController::NAMES_LEFT, 0, MARGIN, 0);
  names.Add<ListLayout>().ChildAlignment = TextAlignment::Left;
  const auto addName = [&](const char* name, FontStyle style, float size, Colour colour) -> TextGraphic& {
    return AddText(names, name, "",
                   {.Size = size,
                    .Style = style,
                    .Alignment = TextAlignment::Left,
                    .Tint = colour,
                    .Wrap = false,
                    .Overflow = TextFormat::TextOverflow::Ellipsis});
  };

  auto& underline = AddImage(row.Object(), "Underline", LINE);
  RectOf(underline.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({-2 * MARGIN, 1});

  row.Object().Add<Button>();
  auto& button = row.Object().Add<CompanyButtonController>();
  button.CompanyName = &addName("CompanyName", FontStyle::Bold, WIDGET_TEXT_SIZE, TEXT_COLOUR);
  button.TeamName = &addName("TeamName", FontStyle::Regular, 15, HINT_COLOUR);
  button.CompanyIcon = &icon;
  button.Underline = &underline.Object();
  return button;
}

}  // namespace plom
