// A widget by which the user sets a number.
#pragma once

#include "Selectable.h"

namespace plom {

enum class SliderDirection { LeftToRight, RightToLeft, BottomToTop, TopToBottom };  // from the minimum to the maximum

class Slider : public Selectable {
 public:
  Event<float> ValueChanged;
  float Minimum = 0;
  float Maximum = 1;
  bool UsesWholeNumbers = false;
  SliderDirection Direction = SliderDirection::LeftToRight;
  Ref<RectTransform> Handle;    // its anchors are moved to the position of the value
  Ref<RectTransform> FillArea;  // covers the part between the minimum and the value

  float Value() const { return _value; }
  float NormalisedValue() const { return Maximum > Minimum ? (_value - Minimum) / (Maximum - Minimum) : 0; }
  void SetValue(float value);
  void SetValueSilently(float value);

  void OnEnabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& pointer) override;
  void OnMoved() override;

 private:
  bool IsVertical() const { return Direction >= SliderDirection::BottomToTop; }
  bool IsReversed() const {
    return Direction == SliderDirection::RightToLeft || Direction == SliderDirection::TopToBottom;
  }
  void SetValueAt(const Vector2& pixel);

  float _value = 0;
};

}  // namespace plom
