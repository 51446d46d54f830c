// Shows which part of a list is visible.
#pragma once

#include "RectTransform.h"

namespace plom {

class Scrollbar : public Component {
 public:
  Ref<RectTransform> Handle;  // its anchors are set to the visible part; hidden if everything is visible
  bool IsVertical = true;

  // The position is from 0 at the left or lower end to 1. The visible ratio is 1 if everything is visible.
  void Show(float position, float visibleRatio);
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

}  // namespace plom
