#include "InfoBubblePlacement.h"

#include "Screens.h"

namespace plom {
namespace {

// Canvas units. Narrow bubbles fit between the two sliders on a small phone.
constexpr float BUBBLE_HEIGHT = TOUCH_SIZE + 3, WIDE_BUBBLE = 280, NARROW_BUBBLE = 224;
constexpr float ABOVE_CURSOR = 56;

// Keeps a bubble above the bar with the tools. On low screens, the bubble is above the cursor instead.
class AboveActionBar : public Component {
 public:
  void OnEveryFrame() override {
    constexpr float BAR_HEIGHT = TOUCH_SIZE + SCREEN_SPACING, MINIMUM_SCREEN_HEIGHT = 460;
    const bool isScreenLow = RectOf(*Object().Parent()).Size().y < MINIMUM_SCREEN_HEIGHT;
    RectTransform& rect = RectOf(Object());
    if (isScreenLow == (rect.AnchorMin().y == 0.5f)) return;
    const float bottom = SCREEN_MARGIN + BAR_HEIGHT + SCREEN_SPACING;
    rect.Place({0.5f, isScreenLow ? 0.5f : 0}, {NARROW_BUBBLE, BUBBLE_HEIGHT},
               {0, isScreenLow ? ABOVE_CURSOR : bottom});
  }
  void OnEnabled() override { OnEveryFrame(); }
};

}  // namespace

SceneObject& AddBubblePlace(SceneObject& parent, CalloutState bubbleType) {
  SceneObject& place = AddRectangle(parent, ToText(bubbleType));
  auto& rect = RectOf(place).SetSizeDelta({NARROW_BUBBLE, BUBBLE_HEIGHT});
  const auto setHeight = [&](float height) { rect.SetAnchors({0.5f, height}, {0.5f, height}); };
  switch (bubbleType) {
    case CalloutState::ActionBarOverlay: rect.Place({0.5f, 0}, {WIDE_BUBBLE, BUBBLE_HEIGHT}, {0, SCREEN_MARGIN}); break;
    case CalloutState::BubbleTop: setHeight(0.72f); break;
    case CalloutState::BubbleBottom: setHeight(0.36f); break;
    case CalloutState::Text: place.Add<AboveActionBar>(); break;
    default: rect.SetAnchoredPosition({0, ABOVE_CURSOR}); break;
  }
  place.Add<InfoBubblePlacement>().BubbleType = bubbleType;
  return place;
}

void AddBubblePlaces(SceneObject& parent, void (*build)(SceneObject& place)) {
  for (const CalloutState type : {CalloutState::ActionBarOverlay, CalloutState::BubbleTop, CalloutState::BubbleCenter,
                                  CalloutState::BubbleBottom, CalloutState::Text}) {
    SceneObject& place = AddBubblePlace(parent, type);
    place.SetActive(false);
    build(place);
  }
}

}  // namespace plom
