#include "Slider.h"

namespace plom {

void Slider::SetValue(float value) {
  const float previous = _value;
  SetValueSilently(value);
  if (_value != previous) ValueChanged.Invoke(_value);
}

void Slider::SetValueSilently(float value) {
  _value = std::max(Minimum, std::min(WholeNumbers ? std::round(value) : value, Maximum));
  const Vector2 along = IsVertical() ? Vector2(0, 1) : Vector2(1, 0);
  const Vector2 across = 1.0f - along;
  const float position = IsReversed() ? 1 - NormalisedValue() : NormalisedValue();
  if (Handle) Handle->SetAnchors(along * position + across * 0.5f, along * position + across * 0.5f);
  if (FillArea)
    FillArea->SetAnchors(along * (IsReversed() ? position : 0), along * (IsReversed() ? 1 : position) + across);
}

void Slider::OnEnabled() {
  Selectable::OnEnabled();
  SetValueSilently(_value);
}

void Slider::OnPressed(const PointerEvent& pointer) {
  Selectable::OnPressed(pointer);
  if (!IsInteractable()) return;
  SetState(GestureState::Began);  // cancels the gestures of a list around the slider
  SetValueAt(pointer.Position);
}

void Slider::OnMoved() {
  if (IsRecognised() && !Pointers().empty()) SetValueAt(Pointers().front().Position);
}

void Slider::SetValueAt(const Vector2& pixel) {
  const Canvas* canvas = CanvasOf(Object());
  const auto corners = RectOf(Object()).WorldCorners();
  const auto toPixels = [&](const Vector3& point) { return canvas ? canvas->ToPixels(point) : Vector2(point); };
  Vector2 start = toPixels(corners[0]), end = toPixels(IsVertical() ? corners[1] : corners[3]);
  if (IsReversed()) std::swap(start, end);
  const Vector2 track = end - start;
  const float ratio = glm::dot(pixel - start, track) / std::max(glm::dot(track, track), 1e-6f);
  SetValue(glm::mix(Minimum, Maximum, std::clamp(ratio, 0.0f, 1.0f)));
}

void Slider::CopyTo(Component& copy, const CopyMap& map) const {
  Selectable::CopyTo(copy, map);
  auto& slider = static_cast<Slider&>(copy);
  slider.Minimum = Minimum;
  slider.Maximum = Maximum;
  slider.WholeNumbers = WholeNumbers;
  slider.Direction = Direction;
  slider.Handle = map.Find(Handle);
  slider.FillArea = map.Find(FillArea);
  slider._value = _value;
}

}  // namespace plom
