#include "Hints.h"

#include "CanvasSafeArea.h"
#include "Clock.h"
#include "Layouts.h"
#include "WidgetTemplates.h"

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
  SceneObject& screen = AddScreen(root, 60, BLACK.WithAlpha(0.4f));
  root.Add<Button>();
  auto& card = AddImage(screen, "Card");
  card.SetSprite(RoundedSprite(12));
  RectOf(card.Object()).SetAnchors({0, 0.5f}, {1, 0.5f}).SetSizeDelta({-48, 0});
  auto& list = card.Object().Add<ListLayout>();
  list.Inside = {24, 24, 24, 24};
  card.Object().Add<ContentFitter>();
  auto& text = AddText(card.Object(), "Text", "",
                       {.Size = WIDGET_TEXT_SIZE, .Alignment = TextAlignment::Centre, .Tint = TEXT_COLOUR});
  root.Add<DisclaimerController>().Text = &text;
}

}  // namespace plom
