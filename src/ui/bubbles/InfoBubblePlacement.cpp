#include "InfoBubblePlacement.h"

#include "Screens.h"

namespace plom {
namespace {

constexpr Vector2 BUBBLE_SIZE{280, TOUCH_SIZE + 3};
constexpr float ABOVE_CURSOR = 56;  // canvas units

}  // namespace

SceneObject& AddBubblePlace(SceneObject& parent, CalloutState bubbleType) {
  SceneObject& place = AddRectangle(parent, ToText(bubbleType));
  auto& rect = RectOf(place).SetSizeDelta(BUBBLE_SIZE);
  const auto at = [&](float height) { rect.SetAnchors({0.5f, height}, {0.5f, height}); };
  switch (bubbleType) {
    case CalloutState::ActionBarOverlay: rect.Place({0.5f, 0}, BUBBLE_SIZE, {0, SCREEN_MARGIN}); break;
    case CalloutState::BubbleTop: at(0.72f); break;
    case CalloutState::BubbleBottom: at(0.3f); break;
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
