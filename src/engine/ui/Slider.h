// A number chosen by dragging.
#pragma once

#include "Selectable.h"

namespace plom {

enum class SliderDirection { LeftToRight, RightToLeft, BottomToTop, TopToBottom };  // from the smallest value on

class Slider : public Selectable {
 public:
  Event<float> ValueChanged;
  float Minimum = 0;
  float Maximum = 1;
  bool WholeNumbers = false;
  SliderDirection Direction = SliderDirection::LeftToRight;
  Ref<RectTransform> Handle;    // its anchors follow the value
  Ref<RectTransform> FillArea;  // stretches from the start to the value

  float Value() const { return _value; }
  float Share() const { return Maximum > Minimum ? (_value - Minimum) / (Maximum - Minimum) : 0; }
  void SetValue(float value);
  void SetValueSilently(float value);

  void OnEnabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnMoved() override;

 private:
  bool IsVertical() const { return Direction >= SliderDirection::BottomToTop; }
  bool IsReversed() const {
    return Direction == SliderDirection::RightToLeft || Direction == SliderDirection::TopToBottom;
  }
  void Follow(const Vector2& pixel);

  float _value = 0;
};

}  // namespace plom
