/*
 * Holds a number between two limits and shows it through the anchors of a handle and a fill area.
 * A press or movement is projected onto the track in pixels, and the resulting ratio becomes a
 * value for SetValue. SetValue leaves limiting and display to SetValueSilently and adds only the
 * event.
 */
#include "Slider.h"

namespace plom {

void Slider::SetValue(float value) {
  const float previousValue = _value;
  SetValueSilently(value);
  // Compares the limited and rounded value, so with whole numbers a change from 2 to 2.4 raises no
  // event.
  if (_value != previousValue) ValueChanged.Invoke(_value);
}

void Slider::SetValueSilently(float value) {
  // Rounding comes before the limits, so a fractional Maximum of 9.5 turns 9.7 into 9.5, not 10.
  _value = std::max(Minimum, std::min(UsesWholeNumbers ? std::round(value) : value, Maximum));
  const Vector2 mainAxis = IsVertical() ? Vector2(0, 1) : Vector2(1, 0);
  const Vector2 crossAxis = 1.0f - mainAxis;
  const float handlePosition = IsReversed() ? 1 - NormalisedValue() : NormalisedValue();
  if (Handle)
    Handle->SetAnchors(mainAxis * handlePosition + crossAxis * 0.5f, mainAxis * handlePosition + crossAxis * 0.5f);
  // From right to left, a normalised value of 0.25 puts the handle at 0.75 and fills from 0.75 to
  // 1.
  if (FillArea)
    FillArea->SetAnchors(mainAxis * (IsReversed() ? handlePosition : 0),
                         mainAxis * (IsReversed() ? 1 : handlePosition) + crossAxis);
}

void Slider::OnEnabled() {
  Selectable::OnEnabled();
  // Changing the limits or Direction does not move the handle by itself; this applies them.
  SetValueSilently(_value);
}

void Slider::OnPressed(const PointerEvent& pointer) {
  Selectable::OnPressed(pointer);
  if (!IsInteractable()) return;
  SetState(GestureState::Began);  // cancels other gestures, such as scrolling the list that contains the slider
  SetValueAt(pointer.Position);
}

void Slider::OnMoved() {
  if (IsRecognised() && !Pointers().empty()) SetValueAt(Pointers().front().Position);
}

void Slider::SetValueAt(const Vector2& pixel) {
  const Canvas* canvas = CanvasOf(Object());
  const auto corners = RectOf(Object()).WorldCorners();
  const auto toPixels = [&](const Vector3& point) { return canvas ? canvas->ToPixels(point) : Vector2(point); };
  Vector2 trackStart = toPixels(corners[0]), trackEnd = toPixels(IsVertical() ? corners[1] : corners[3]);
  if (IsReversed()) std::swap(trackStart, trackEnd);
  const Vector2 trackVector = trackEnd - trackStart;
  // On a track from x = 100 to 300, pixel 150 gives 50 × 200 / 40000 = 0.25. The lower bound of
  // the divisor prevents a division by zero on a track without length.
  const float ratioAlongTrack =
      glm::dot(pixel - trackStart, trackVector) / std::max(glm::dot(trackVector, trackVector), 1e-6f);
  SetValue(glm::mix(Minimum, Maximum, std::clamp(ratioAlongTrack, 0.0f, 1.0f)));
}

void Slider::CopyTo(Component& copy, const CopyMap& map) const {
  Selectable::CopyTo(copy, map);
  auto& sliderCopy = static_cast<Slider&>(copy);
  sliderCopy.Minimum = Minimum;
  sliderCopy.Maximum = Maximum;
  sliderCopy.UsesWholeNumbers = UsesWholeNumbers;
  sliderCopy.Direction = Direction;
  sliderCopy.Handle = map.Find(Handle);
  sliderCopy.FillArea = map.Find(FillArea);
  sliderCopy._value = _value;
}

}  // namespace plom
