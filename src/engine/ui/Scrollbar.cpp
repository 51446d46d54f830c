#include "Scrollbar.h"

namespace plom {

void Scrollbar::Show(float position, float visibleRatio) {
  if (!Handle) return;
  constexpr float MIN_LENGTH = 0.06f;  // as a ratio of the bar
  const float length = std::clamp(visibleRatio, MIN_LENGTH, 1.0f);
  const float start = std::clamp(position, 0.0f, 1.0f) * (1 - length);
  const Vector2 minimum = IsVertical ? Vector2(0, start) : Vector2(start, 0);
  const Vector2 maximum = IsVertical ? Vector2(1, start + length) : Vector2(start + length, 1);
  if (const bool isVisible = visibleRatio < 1; Handle->Object().IsActiveSelf() != isVisible)
    Handle->Object().SetActive(isVisible);
  if (Handle->AnchorMin() != minimum || Handle->AnchorMax() != maximum) Handle->SetAnchors(minimum, maximum);
}

void Scrollbar::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<Scrollbar&>(copy).Handle = map.Find(Handle);
  static_cast<Scrollbar&>(copy).IsVertical = IsVertical;
}

}  // namespace plom
