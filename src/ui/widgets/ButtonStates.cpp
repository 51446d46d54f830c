/*
 * Keeps the look of buttons in step with their state; for a switchable button, the visibility of
 * its image is the state itself.
 */
#include "ButtonStates.h"

namespace plom {

void ButtonActivitySwitcher::SetActive(bool state) {
  Object().Get<Button>()->SetInteractable(state);
  for (const auto& element : VisualElements) element->SetTint(state ? WHITE : DeactivatedColor);
}

void HighlightButtonController::OnCreated() {
  _button = Object().Get<Button>();
  if (_button) _button->Clicked.AddListener(this, &HighlightButtonController::OnClickButtons);
}

void HighlightButtonController::SetAvailability(bool isAvailable) {
  Init(isAvailable);
  _button->SetInteractable(isAvailable);
}

void HighlightButtonController::OnClickButtons() {
  // Read before Init, which changes the image that GetStateButton looks at.
  const bool isOn = !GetStateButton();
  Init(isOn);
  ValueChangedEvent.Invoke(isOn);
}

}  // namespace plom
