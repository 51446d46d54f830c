#include "InfoBubbleSwitcher.h"

namespace plom {
namespace {
constexpr const char* SWITCH_TIMER = "switch";
}

void InfoBubbleSwitcher::Init(IIBubbleAdapter& sceneBubble, IIBubbleAdapter& placemarkBubble,
                              IIBubbleAdapter& tagBubble, IIBubbleAdapter& pitViewBubble) {
  _sceneBubble = &sceneBubble;
  _placemarkBubble = &placemarkBubble;
  _tagBubble = &tagBubble;
  _pitViewBubble = &pitViewBubble;
}

InfoBubbleSwitcher::Bubbles InfoBubbleSwitcher::BubblesFor(InfoBubbleState gazedObject, CalloutState calloutState,
                                                           bool isPitViewOpen) const {
  if (gazedObject == InfoBubbleState::PitViewInfoBubble) return {_pitViewBubble};
  const auto& bar = isPitViewOpen ? _pitViewBubble : _sceneBubble;
  if (gazedObject == InfoBubbleState::SceneToolsBubble || calloutState == CalloutState::None) return {bar};
  const auto& bubble = gazedObject == InfoBubbleState::TagInfoBubble ? _tagBubble : _placemarkBubble;
  if (calloutState == CalloutState::ActionBarOverlay) return {bubble};  // the bubble replaces the bar with the tools
  return {bar, bubble};
}

void InfoBubbleSwitcher::SwitchBubble(const Ref<ICursorState>& cursorState, InfoBubbleState gazedObject,
                                      CalloutState calloutState, bool isPitViewOpen) {
  // In the pit view, the bubble is shown at the top instead of replacing the bar, because the bar has the button that
  // closes the pit view.
  if (isPitViewOpen && calloutState == CalloutState::ActionBarOverlay) calloutState = CalloutState::BubbleTop;
  _cursorState = cursorState;
  _requestedState.VisibleBubbles = BubblesFor(gazedObject, calloutState, isPitViewOpen);
  _requestedState.Callout = calloutState;
  StartTimer(SWITCH_TIMER, DELAY_EXECUTE_COMMAND, [this] { Execute(); });
}

void InfoBubbleSwitcher::SwitchBubblesNow() {
  CancelTimer(SWITCH_TIMER);
  Execute();
}

// Shows the requested bubbles and hides all others. A requested bubble that is already visible stays visible, because
// hiding it would end the user's press on it.
void InfoBubbleSwitcher::Execute() {
  _requestedState.HitObject = _cursorState->HitObject();
  _requestedState.IsGazingAtObject = _cursorState->IsGazingAtObject();
  if (_requestedState == _shownState) return;
  for (const auto& bubble : _shownState.VisibleBubbles)
    if (std::ranges::count(_requestedState.VisibleBubbles, bubble) == 0) bubble->Hide();
  for (const auto& bubble : _requestedState.VisibleBubbles) bubble->Show(*_cursorState, _requestedState.Callout);
  _shownState = _requestedState;
}

}  // namespace plom
