#include "DropDownMenu.h"

namespace plom {

void DropDownMenu::OnCreated() {
  OpenButton->Clicked.AddListener(this, &DropDownMenu::OnButtonClick);
  Timer->OnTimerEnd.AddListener(this, &DropDownMenu::Collapse);
  for (Button* button : ButtonsContainer->GetAllInChildren<Button>(true))
    button->Clicked.AddListener(this, [this] { Timer->ResetTimer(); });
}

void DropDownMenu::Show(bool isShown) {
  ButtonsContainer->SetActive(isShown);
  Timer->Object().SetActive(isShown);
  Timer->ResetTimer();
}

}  // namespace plom
