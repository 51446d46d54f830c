#include "InfoBubbleSwitcher.h"

namespace plom {
namespace {
constexpr const char* SWITCH = "switch";
}

void InfoBubbleSwitcher::Init(IIBubbleAdapter& sceneBubble, IIBubbleAdapter& placemarkBubble,
                              IIBubbleAdapter& tagBubble, IIBubbleAdapter& pitViewBubble) {
  _scene = &sceneBubble;
  _placemark = &placemarkBubble;
  _tag = &tagBubble;
  _pitView = &pitViewBubble;
}

InfoBubbleSwitcher::Bubbles InfoBubbleSwitcher::BubblesFor(InfoBubbleState gazedObject, CalloutState calloutState,
                                                           bool isInPit) const {
  if (gazedObject == InfoBubbleState::PitViewInfoBubble) return {_pitView};
  const auto& bar = isInPit ? _pitView : _scene;
  if (gazedObject == InfoBubbleState::SceneToolsBubble || calloutState == CalloutState::None) return {bar};
  const auto& told = gazedObject == InfoBubbleState::TagInfoBubble ? _tag : _placemark;
  if (calloutState == CalloutState::ActionBarOverlay) return {told};  // in the place of the tools
  return {bar, told};
}

void InfoBubbleSwitcher::SwitchBubble(const Ref<ICursorState>& cursorState, InfoBubbleState gazedObject,
                                      CalloutState calloutState, bool isInPit) {
  // Nothing may take the place of the bar that closes the pit.
  if (isInPit && calloutState == CalloutState::ActionBarOverlay) calloutState = CalloutState::BubbleTop;
  _cursorState = cursorState;
  _next.Shown = BubblesFor(gazedObject, calloutState, isInPit);
  _next.Callout = calloutState;
  StartTimer(SWITCH, DELAY_EXECUTE_COMMAND, [this] { Execute(); });
}

void InfoBubbleSwitcher::SwitchNow() {
  CancelTimer(SWITCH);
  Execute();
}

// What stays in sight is not hidden in between: a press on its buttons goes on.
void InfoBubbleSwitcher::Execute() {
  _next.HitObject = _cursorState->HitObject();
  _next.IsGazing = _cursorState->IsGazingAtObject();
  if (_next == _shown) return;
  for (const auto& bubble : _shown.Shown)
    if (std::ranges::count(_next.Shown, bubble) == 0) bubble->Hide();
  for (const auto& bubble : _next.Shown) bubble->Show(*_cursorState, _next.Callout);
  _shown = _next;
}

}  // namespace plom
