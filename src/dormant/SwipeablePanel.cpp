/*
 * Adds the optional buttons and the flick gesture to the panel's content on the first frame, and
 * leads them all to SwitchState. SwitchState activates or deactivates the whole object and reports
 * when it hides. Content and the templates must therefore be set before the first frame.
 */
#include "SwipeablePanel.h"

#include "Button.h"

namespace plom {
namespace {

constexpr float SHOW_BUTTON_WIDTH = 60;
constexpr float HIDE_BUTTON_WIDTH = 64;

Routine MoveContentToBottom(Ref<RectTransform> content, float height) {
  // A caller that steps the routine by hand, as OnFirstFrame does, passes this wait at once.
  co_yield EndOfFrame{};
  // Moves the content to the bottom edge of its parent, and sets its height.
  content->SetAnchors({content->AnchorMin().x, 0}, {content->AnchorMax().x, 0});
  content->SetSizeDelta({content->SizeDelta().x, height});
  // The position refers to the pivot: with a height of 216 and a pivot of 0.5, the pivot must be
  // 108 above the parent's bottom edge.
  content->SetAnchoredPosition({content->AnchoredPosition().x, height * content->Pivot().y});
}

}  // namespace

void SwipeablePanel::OnFirstFrame() {
  // Sets the height at once instead of at the end of the frame, because SwitchState(false) below would stop a waiting
  // routine.
  if (ContentHeightInPixels)
    for (Routine heightRoutine = SetContentHeightInPixels(*ContentHeightInPixels); heightRoutine.Step();) {
    }
  _showButton = AddPanelButton(ShowButtonTemplate, "ShowButton", {SHOW_BUTTON_WIDTH, SHOW_BUTTON_HEIGHT},
                               &SwipeablePanel::ShowButtonClicked);
  AddPanelButton(HideButtonTemplate, "HideButton", {HIDE_BUTTON_WIDTH, HIDE_BUTTON_HEIGHT},
                 &SwipeablePanel::HideButtonClicked);
  if (CloseButton) CloseButton->Clicked.AddListener(this, &SwipeablePanel::HideButtonClicked);
  auto& flickGesture = Content->Add<FlickGesture>();
  flickGesture.AllowedDirection = SwipeDirection;
  // Negative y is a downward flick. An upward one is ignored.
  flickGesture.Flicked.AddListener(this, [this](const Vector2& pixels, double) {
    if (ActivateSwipes && pixels.y < 0) SwitchState(false);
  });
  // A panel that starts hidden raises PanelHidden here too.
  SwitchState(IsShown);
}

Ref<Button> SwipeablePanel::AddPanelButton(const ButtonTemplate& createButton, const char* name, const Vector2& size,
                                           void (SwipeablePanel::*onClicked)()) {
  if (!createButton) return nullptr;
  Button& button = createButton(*Content);
  button.Object().SetName(name);
  button.Object().SetAsLastSibling();
  button.Clicked.AddListener(this, onClicked);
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
  // Listeners still read the old IsShown. Hiding a hidden panel notifies them again.
  if (!show) PanelHidden.Invoke();
  IsShown = show;
}

Routine SwipeablePanel::SetContentHeightInPixels(int height) {
  // The height changes only once the caller runs the returned routine.
  return MoveContentToBottom(&RectOf(*Content),
                             static_cast<float>(height + (ShowButtonTemplate ? SHOW_BUTTON_HEIGHT : 0)));
}

}  // namespace plom
