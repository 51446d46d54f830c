/*
 * Turns a scroll position and a visible ratio into anchors of the handle, so that its length and
 * place scale with the rectangle around it.
 */
#include "Scrollbar.h"

namespace plom {

void Scrollbar::Show(float position, float visibleRatio) {
  if (!Handle) return;
  constexpr float MIN_HANDLE_RATIO = 0.06f;  // of the bar's length
  const float handleRatio = std::clamp(visibleRatio, MIN_HANDLE_RATIO, 1.0f);
  // The handle travels only over the length it leaves free: position 0.5 and ratio 0.2 make it
  // reach from 0.4 to 0.6.
  const float handleStart = std::clamp(position, 0.0f, 1.0f) * (1 - handleRatio);
  const Vector2 handleMinimum = IsVertical ? Vector2(0, handleStart) : Vector2(handleStart, 0);
  const Vector2 handleMaximum =
      IsVertical ? Vector2(1, handleStart + handleRatio) : Vector2(handleStart + handleRatio, 1);
  if (const bool isVisible = visibleRatio < 1; Handle->Object().IsActiveSelf() != isVisible)
    Handle->Object().SetActive(isVisible);
  // SetAnchors marks the whole subtree as changed, so it is skipped for equal anchors.
  if (Handle->AnchorMin() != handleMinimum || Handle->AnchorMax() != handleMaximum)
    Handle->SetAnchors(handleMinimum, handleMaximum);
}

void Scrollbar::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<Scrollbar&>(copy).Handle = map.Find(Handle);
  static_cast<Scrollbar&>(copy).IsVertical = IsVertical;
}

}  // namespace plom
