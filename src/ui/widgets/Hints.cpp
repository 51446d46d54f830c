#include "Hints.h"

#include "Clock.h"
#include "Screens.h"

namespace plom {

void HintsController::OnFirstFrame() { StartRoutine(Show(this)); }

Routine HintsController::Show(Ref<HintsController> controller) {
  co_yield Seconds{controller->DelayTime};
  controller->Hint->SetActive(true);
  co_yield Seconds{controller->LifeTime};
  controller->Hint->SetActive(false);
}

void HintsController::OnDisabled() {
  StopAllRoutines();
  if (Hint) Hint->SetActive(false);
}

void DisclaimerController::OnCreated() {
  if (auto* button = Object().Get<Button>()) button->Clicked.AddListener(this, &DisclaimerController::ClickScreenEvent);
}

void DisclaimerController::OnEveryFrame() {
  _timer += static_cast<float>(CurrentClock().FrameDelta());
  if (_timer >= LIFE_TIME) ClickScreenEvent();
}

void BuildDisclaimer(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Disclaimer, DIMMING_COLOUR);
  root.Add<Button>();
  // The card is low enough that notifications fit above it, even on a small phone.
  constexpr float CARD_ANCHOR_Y = 0.35f;
  RectTransform& card = RectOf(AddCard(screen, "Card"));
  card.SetAnchors({0, CARD_ANCHOR_Y}, {1, CARD_ANCHOR_Y}).SetPivot({0.5f, CARD_ANCHOR_Y});
  card.SetSizeDelta({-2 * SCREEN_MARGIN, 0});  // almost the full width, because some texts are long
  root.Add<DisclaimerController>().Text = &AddText(card.Object(), "Text", "", FormatOf(TextRole::Body));
}

}  // namespace plom
