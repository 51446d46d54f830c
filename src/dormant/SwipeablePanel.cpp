#include "SwipeablePanel.h"

#include "Button.h"

namespace plom {
namespace {

constexpr float SHOW_BUTTON_WIDTH = 60;
constexpr float HIDE_BUTTON_WIDTH = 64;

Routine PlaceContent(Ref<RectTransform> content, float height) {
  co_yield EndOfFrame{};
  // At the parent's bottom edge, with that height.
  content->SetAnchors({content->AnchorMin().x, 0}, {content->AnchorMax().x, 0});
  content->SetSizeDelta({content->SizeDelta().x, height});
  content->SetAnchoredPosition({content->AnchoredPosition().x, height * content->Pivot().y});
}

}  // namespace

void SwipeablePanel::OnFirstFrame() {
  // Without its wait: hiding the panel below would end it.
  if (ContentHeightInPixels)
    for (Routine placing = SetContentHeightInPixels(*ContentHeightInPixels); placing.Step();) {
    }
  _showButton = AddPanelButton(ShowButtonTemplate, "ShowButton", {SHOW_BUTTON_WIDTH, SHOW_BUTTON_HEIGHT},
                               &SwipeablePanel::ShowButtonClicked);
  AddPanelButton(HideButtonTemplate, "HideButton", {HIDE_BUTTON_WIDTH, HIDE_BUTTON_HEIGHT},
                 &SwipeablePanel::HideButtonClicked);
  if (CloseButton) CloseButton->Clicked.AddListener(this, &SwipeablePanel::HideButtonClicked);
  auto& flick = Content->Add<FlickGesture>();
  flick.Allowed = SwipeDirection;
  flick.Flicked.AddListener(this, [this](const Vector2& pixels, double) {
    if (ActivateSwipes && pixels.y < 0) SwitchState(false);
  });
  SwitchState(IsShown);
}

Ref<Button> SwipeablePanel::AddPanelButton(const ButtonTemplate& build, const char* name, const Vector2& size,
                                           void (SwipeablePanel::*clicked)()) {
  if (!build) return nullptr;
  Button& button = build(*Content);
  button.Object().SetName(name);
  button.Object().SetAsLastSibling();
  button.Clicked.AddListener(this, clicked);
  const Vector2 topCentre(0.5f, 1);
  RectOf(button.Object())
      .SetPivot(topCentre)
      .SetAnchors(topCentre, topCentre)
      .SetSizeDelta(size)
      .SetAnchoredPosition({0, 0});
  return &button;
}

void SwipeablePanel::SwitchState(bool show) {
  if (_showButton) _showButton->Object().SetActive(show);
  Object().SetActive(show);
  if (!show) PanelHidden.Invoke();
  IsShown = show;
}

Routine SwipeablePanel::SetContentHeightInPixels(int height) {
  return PlaceContent(&RectOf(*Content), static_cast<float>(height + (ShowButtonTemplate ? SHOW_BUTTON_HEIGHT : 0)));
}

}  // namespace plom
