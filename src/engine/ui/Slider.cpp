#include "Slider.h"

namespace plom {

void Slider::SetValue(float value) {
  const float before = _value;
  SetValueSilently(value);
  if (_value != before) ValueChanged.Invoke(_value);
}

void Slider::SetValueSilently(float value) {
  _value = std::max(Minimum, std::min(WholeNumbers ? std::round(value) : value, Maximum));
  const Vector2 along = IsVertical() ? Vector2(0, 1) : Vector2(1, 0);
  const Vector2 across = 1.0f - along;
  const float place = IsReversed() ? 1 - Share() : Share();
  if (Handle) Handle->SetAnchors(along * place + across * 0.5f, along * place + across * 0.5f);
  if (FillArea) FillArea->SetAnchors(along * (IsReversed() ? place : 0), along * (IsReversed() ? 1 : place) + across);
}

void Slider::OnEnabled() {
  Selectable::OnEnabled();
  SetValueSilently(_value);
}

void Slider::OnPressed(const PointerEvent& finger) {
  Selectable::OnPressed(finger);
  if (!IsInteractable()) return;
  SetState(GestureState::Began);  // the finger belongs to the slider, not to a list that could scroll
  Follow(finger.Position);
}

void Slider::OnMoved() {
  if (IsRecognised() && !Fingers().empty()) Follow(Fingers().front().Position);
}

void Slider::Follow(const Vector2& pixel) {
  const Canvas* canvas = CanvasOf(Object());
  const auto corners = RectOf(Object()).WorldCorners();
  const auto toPixels = [&](const Vector3& point) { return canvas ? canvas->ToPixels(point) : Vector2(point); };
  Vector2 start = toPixels(corners[0]), end = toPixels(IsVertical() ? corners[1] : corners[3]);
  if (IsReversed()) std::swap(start, end);
  const Vector2 way = end - start;
  const float share = glm::dot(pixel - start, way) / std::max(glm::dot(way, way), 1e-6f);
  SetValue(glm::mix(Minimum, Maximum, std::clamp(share, 0.0f, 1.0f)));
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
