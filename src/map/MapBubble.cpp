#include "MapBubble.h"

#include "Clock.h"

namespace plom {
namespace {

constexpr float DIMMED_BUBBLE = 0.2f, DIMMED_MENU = 0.4f;

}  // namespace

void BubbleButtonController::SetActive(BubbleState state) {
  const bool isOffered = IsOffered(state);
  for (const auto& part : {Icon, Label}) part->SetTint(WHITE.WithAlpha(isOffered ? 1 : DIMMED_BUBBLE));
  Object().Get<Button>()->SetInteractable(isOffered);
}

void StreetViewButton::SetActive(BubbleState state) {
  BubbleButtonController::SetActive(state);
  CloseIcon->Object().SetActive(state == BubbleState::StreetView);
  Icon->Object().SetActive(state != BubbleState::StreetView);
}

void ButtonMapMenu::SetActive(bool state) {
  Icon->SetTint(WHITE.WithAlpha(state ? 1 : DIMMED_MENU));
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
  const float turned = SpinSpeed * static_cast<float>(CurrentClock().FrameDelta());
  if (SceneObject* valve = Object().FindChild("Valve"))
    valve->SetLocalRotation(AngleAxis(-turned, FORWARD) * valve->LocalRotation());
}

}  // namespace plom
