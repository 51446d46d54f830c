// Button for one company and team in the company menu.
#pragma once

#include "Company.h"
#include "CompanyLogoProvider.h"
#include "Widgets.h"

namespace plom {

class CompanyButtonController : public Component {
 public:
  static constexpr std::string_view DEFAULT_TEAM_SLUG = "default";  // the name of this team is not shown
  static constexpr int ICON_SIZE = 128;                             // pixels
  static constexpr float NAMES_OFFSET_X = 76;                       // canvas units from the row's left edge

  Ref<TextGraphic> CompanyName, TeamName;
  Ref<ImageGraphic> CompanyIcon;
  Ref<SceneObject> Underline;
  Event<const CompanyPtr&> CompanySelected;

  // Shows the names at once, and the logo when it is loaded. The button also works without a logo.
  Routine InitializeButton(CompanyPtr company, Ref<CompanyLogoProvider> logoProvider, int logoSizePixels = ICON_SIZE);

  void OnCreated() override;

 private:
  void ShowNames() const;
  static Routine ShowLogo(CompanyButtonController* button, Ref<CompanyLogoProvider> logoProvider, int sizePixels);

  CompanyPtr _company;
};

// Adds a button with a logo and the names of a company and its team, as a row of the list.
CompanyButtonController& CreateCompanyRow(SceneObject& list);

}  // namespace plom
