#include "InfoBubbleSwitcher.h"

namespace plom {
namespace {
constexpr const char* SWITCH_TIMER = "switch";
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
  const auto& bubble = gazedObject == InfoBubbleState::TagInfoBubble ? _tag : _placemark;
  if (calloutState == CalloutState::ActionBarOverlay) return {bubble};  // the bubble replaces the bar with the tools
  return {bar, bubble};
}

void InfoBubbleSwitcher::SwitchBubble(const Ref<ICursorState>& cursorState, InfoBubbleState gazedObject,
                                      CalloutState calloutState, bool isInPit) {
  // In the pit view, a bubble must not replace the bar, which has the button that closes the pit view.
  if (isInPit && calloutState == CalloutState::ActionBarOverlay) calloutState = CalloutState::BubbleTop;
  _cursorState = cursorState;
  _requestedState.VisibleBubbles = BubblesFor(gazedObject, calloutState, isInPit);
  _requestedState.Callout = calloutState;
  StartTimer(SWITCH_TIMER, DELAY_EXECUTE_COMMAND, [this] { Execute(); });
}

void InfoBubbleSwitcher::SwitchNow() {
  CancelTimer(SWITCH_TIMER);
  Execute();
}

// Replaces the visible bubbles by the requested ones. One that stays is not hidden, as this would end a press on it.
void InfoBubbleSwitcher::Execute() {
  _requestedState.HitObject = _cursorState->HitObject();
  _requestedState.IsGazing = _cursorState->IsGazingAtObject();
  if (_requestedState == _shownState) return;
  for (const auto& bubble : _shownState.VisibleBubbles)
    if (std::ranges::count(_requestedState.VisibleBubbles, bubble) == 0) bubble->Hide();
  for (const auto& bubble : _requestedState.VisibleBubbles) bubble->Show(*_cursorState, _requestedState.Callout);
  _shownState = _requestedState;
}

}  // namespace plom
