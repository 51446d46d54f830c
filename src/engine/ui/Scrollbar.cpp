#include "Scrollbar.h"

namespace plom {

void Scrollbar::Show(float position, float seen) {
  if (!Handle) return;
  constexpr float SHORTEST = 0.06f;  // of the bar
  const float length = std::clamp(seen, SHORTEST, 1.0f);
  const float start = std::clamp(position, 0.0f, 1.0f) * (1 - length);
  const Vector2 minimum = IsVertical ? Vector2(0, start) : Vector2(start, 0);
  const Vector2 maximum = IsVertical ? Vector2(1, start + length) : Vector2(start + length, 1);
  if (const bool isShown = seen < 1; Handle->Object().IsActiveSelf() != isShown) Handle->Object().SetActive(isShown);
  if (Handle->AnchorMin() != minimum || Handle->AnchorMax() != maximum) Handle->SetAnchors(minimum, maximum);
}

void Scrollbar::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<Scrollbar&>(copy).Handle = map.Find(Handle);
  static_cast<Scrollbar&>(copy).IsVertical = IsVertical;
}

}  // namespace plom
