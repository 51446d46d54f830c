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
  _requestedBubbles.Adapters = BubblesFor(gazedObject, calloutState, isPitViewOpen);
  _requestedBubbles.Callout = calloutState;
  StartTimer(SWITCH_TIMER, DELAY_EXECUTE_COMMAND, [this] { Execute(); });
}

void InfoBubbleSwitcher::SwitchBubblesNow() {
  CancelTimer(SWITCH_TIMER);
  Execute();
}

// Shows the requested bubbles and hides all others. A requested bubble that is already visible stays visible, because
// hiding it would end the user's press on it.
void InfoBubbleSwitcher::Execute() {
  _requestedBubbles.HitObject = _cursorState->HitObject();
  _requestedBubbles.IsGazingAtObject = _cursorState->IsGazingAtObject();
  if (_requestedBubbles == _shownBubbles) return;
  for (const auto& bubble : _shownBubbles.Adapters)
    if (std::ranges::count(_requestedBubbles.Adapters, bubble) == 0) bubble->Hide();
  for (const auto& bubble : _requestedBubbles.Adapters) bubble->Show(*_cursorState, _requestedBubbles.Callout);
  _shownBubbles = _requestedBubbles;
}

}  // namespace plom
