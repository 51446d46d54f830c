#include "DropDownMenu.h"

namespace plom {

void DropDownMenu::OnCreated() {
  OpenButton->Clicked.AddListener(this, &DropDownMenu::OnButtonClick);
  HideTimer->OnTimerEnd.AddListener(this, &DropDownMenu::Collapse);
  for (Button* button : ButtonsContainer->GetAllInChildren<Button>(true))
    button->Clicked.AddListener(this, [this] { HideTimer->ResetTimer(); });
}

void DropDownMenu::SetExpanded(bool isExpanded) {
  ButtonsContainer->SetActive(isExpanded);
  HideTimer->Object().SetActive(isExpanded);
  HideTimer->ResetTimer();
}

}  // namespace plom
