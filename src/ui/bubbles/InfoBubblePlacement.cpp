#include "InfoBubblePlacement.h"

#include "Screens.h"

namespace plom {
namespace {

// Canvas units. The narrow ones fit between the sliders of a small phone.
constexpr float BUBBLE_HEIGHT = TOUCH_SIZE + 3, WIDE = 280, NARROW = 224;
constexpr float ABOVE_CURSOR = 56;

// Above the bar of tools; on a screen too low for that, above the cursor.
class AboveActionBar : public Component {
 public:
  void OnEveryFrame() override {
    constexpr float BAR_HEIGHT = TOUCH_SIZE + SCREEN_SPACING, NEEDED = 460;
    const bool isLow = RectOf(*Object().Parent()).Size().y < NEEDED;
    RectTransform& rect = RectOf(Object());
    if (isLow == (rect.AnchorMin().y == 0.5f)) return;
    const float bottom = SCREEN_MARGIN + BAR_HEIGHT + SCREEN_SPACING;
    rect.Place({0.5f, isLow ? 0.5f : 0}, {NARROW, BUBBLE_HEIGHT}, {0, isLow ? ABOVE_CURSOR : bottom});
  }
  void OnEnabled() override { OnEveryFrame(); }
};

}  // namespace

SceneObject& AddBubblePlace(SceneObject& parent, CalloutState bubbleType) {
  SceneObject& place = AddRectangle(parent, ToText(bubbleType));
  auto& rect = RectOf(place).SetSizeDelta({NARROW, BUBBLE_HEIGHT});
  const auto at = [&](float height) { rect.SetAnchors({0.5f, height}, {0.5f, height}); };
  switch (bubbleType) {
    case CalloutState::ActionBarOverlay: rect.Place({0.5f, 0}, {WIDE, BUBBLE_HEIGHT}, {0, SCREEN_MARGIN}); break;
    case CalloutState::BubbleTop: at(0.72f); break;
    case CalloutState::BubbleBottom: at(0.36f); break;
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
