/*
 * Creates the rectangles in which the bubbles are built, one for each callout option.
 * AddCalloutBubbles() gets each rectangle from AddBubbleArea() and passes it to a builder
 * function. The InfoBubblePlacement on the rectangle later tells which option it belongs to.
 */
#include "InfoBubblePlacement.h"

#include "Screens.h"

namespace plom {
namespace {

// Lengths in canvas units. A bubble with NARROW_BUBBLE_WIDTH fits between the two sliders on a small phone.
constexpr float BUBBLE_HEIGHT = TOUCH_TARGET_SIZE + 3, WIDE_BUBBLE_WIDTH = 280, NARROW_BUBBLE_WIDTH = 224;
constexpr float DISTANCE_ABOVE_CURSOR = 56;

// Places a bubble above the bar with the scene's tools or, if the screen's height is small, above the cursor.
class AboveActionBar : public Component {
 public:
  void OnEveryFrame() override {
    constexpr float TOOLS_BAR_HEIGHT = TOUCH_TARGET_SIZE + SCREEN_SPACING, MINIMUM_SCREEN_HEIGHT = 460;
    // The parent must exist and fill the screen, because its height is taken as the height of the
    // screen.
    const bool isScreenHeightSmall = RectOf(*Object().Parent()).Size().y < MINIMUM_SCREEN_HEIGHT;
    RectTransform& bubbleRect = RectOf(Object());
    if (isScreenHeightSmall == (bubbleRect.AnchorMin().y == 0.5f)) return;
    // Adds up from the bottom edge: the margin, the bar with the tools, and a gap between the bar
    // and the bubble.
    const float bubbleBottom = SCREEN_MARGIN + TOOLS_BAR_HEIGHT + SCREEN_SPACING;
    bubbleRect.PlaceAtAnchor({0.5f, isScreenHeightSmall ? 0.5f : 0}, {NARROW_BUBBLE_WIDTH, BUBBLE_HEIGHT},
                             {0, isScreenHeightSmall ? DISTANCE_ABOVE_CURSOR : bubbleBottom});
  }
  void OnEnabled() override { OnEveryFrame(); }
};

}  // namespace

SceneObject& AddBubbleArea(SceneObject& parent, CalloutState bubbleType) {
  SceneObject& bubbleArea = AddRectangle(parent, ToText(bubbleType));
  auto& bubbleRect = RectOf(bubbleArea).SetSizeDelta({NARROW_BUBBLE_WIDTH, BUBBLE_HEIGHT});
  // Sets both anchors to one point, so the bubble keeps its size and only its position depends on
  // the screen. With 0.72 and a parent 1000 units high, the anchor is 720 units above the bottom.
  const auto anchorAtHeight = [&](float heightRatio) {
    bubbleRect.SetAnchors({0.5f, heightRatio}, {0.5f, heightRatio});
  };
  switch (bubbleType) {
    case CalloutState::ActionBarOverlay:
      bubbleRect.PlaceAtAnchor({0.5f, 0}, {WIDE_BUBBLE_WIDTH, BUBBLE_HEIGHT}, {0, SCREEN_MARGIN});
      break;
    case CalloutState::BubbleTop: anchorAtHeight(0.72f); break;
    case CalloutState::BubbleBottom: anchorAtHeight(0.36f); break;
    case CalloutState::Text: bubbleArea.Add<AboveActionBar>(); break;
    // Used for BubbleCenter. Only the offset is set, so the anchors stay as AddRectangle() made
    // them.
    default: bubbleRect.SetAnchoredPosition({0, DISTANCE_ABOVE_CURSOR}); break;
  }
  bubbleArea.Add<InfoBubblePlacement>().BubbleType = bubbleType;
  return bubbleArea;
}

void AddCalloutBubbles(SceneObject& parent, void (*buildBubble)(SceneObject& bubbleArea)) {
  for (const CalloutState bubbleType : {CalloutState::ActionBarOverlay, CalloutState::BubbleTop,
                                        CalloutState::BubbleCenter, CalloutState::BubbleBottom, CalloutState::Text}) {
    SceneObject& bubbleArea = AddBubbleArea(parent, bubbleType);
    // Deactivated before the widgets are added, so a half-built bubble is not visible.
    bubbleArea.SetActive(false);
    buildBubble(bubbleArea);
  }
}

}  // namespace plom
