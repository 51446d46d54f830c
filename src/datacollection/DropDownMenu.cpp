#include "DropDownMenu.h"

namespace plom {

void DropDownMenu::OnCreated() {
  OpenButton->Clicked.AddListener(this, &DropDownMenu::OnButtonClick);
  AutoHideTimer->OnTimerEnd.AddListener(this, &DropDownMenu::Collapse);
  for (Button* button : ButtonsContainer->GetAllInChildren<Button>(true))
    button->Clicked.AddListener(this, [this] { AutoHideTimer->ResetTimer(); });
}

void DropDownMenu::SetExpanded(bool isExpanded) {
  ButtonsContainer->SetActive(isExpanded);
  AutoHideTimer->Object().SetActive(isExpanded);
  AutoHideTimer->ResetTimer();
}

}  // namespace plom
