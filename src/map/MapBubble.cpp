#include "MapBubble.h"

#include "Clock.h"

namespace plom {
namespace {

constexpr float DISABLED_BUBBLE_ALPHA = 0.2f, DISABLED_MENU_ALPHA = 0.4f;

}  // namespace

void BubbleButtonController::SetActive(BubbleState state) {
  const bool isButtonEnabled = IsButtonEnabledIn(state);
  for (const auto& graphic : {Icon, Label})
    graphic->SetTint(WHITE.WithAlpha(isButtonEnabled ? 1 : DISABLED_BUBBLE_ALPHA));
  Object().Get<Button>()->SetInteractable(isButtonEnabled);
}

void StreetViewButton::SetActive(BubbleState state) {
  BubbleButtonController::SetActive(state);
  CloseIcon->Object().SetActive(state == BubbleState::StreetView);
  Icon->Object().SetActive(state != BubbleState::StreetView);
}

void ButtonMapMenu::SetActive(bool state) {
  Icon->SetTint(WHITE.WithAlpha(state ? 1 : DISABLED_MENU_ALPHA));
  Object().Get<Button>()->SetInteractable(state);
}

void MapBubbleController::OnCreated() {
  StreetViewButton->Init(BubbleState::StreetView);
  AdjustButton->Init(BubbleState::Adjust);
  LayersButton->Init(BubbleState::Layers);
  for (const auto& button : {StreetViewButton, LayersButton, AdjustButton})
    BubbleButtonClicked.AddListener(this, [button](BubbleState state) { button->SetActive(state); });
}

void MapLoaderContoller::OnEveryFrame() {
  const float rotationDegrees = SpinSpeed * static_cast<float>(CurrentClock().FrameDelta());
  if (SceneObject* rotatingArc = Object().FindChild("Valve"))
    rotatingArc->SetLocalRotation(AngleAxis(-rotationDegrees, FORWARD) * rotatingArc->LocalRotation());
}

}  // namespace plom
