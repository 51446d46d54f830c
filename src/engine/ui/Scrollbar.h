// Shows how much of a list is seen, and where.
#pragma once

#include "RectTransform.h"

namespace plom {

class Scrollbar : public Component {
 public:
  Ref<RectTransform> Handle;  // its anchors follow; hidden while everything is seen
  bool IsVertical = true;

  // The place from 0 at the left or lower end to 1, and the share that is seen.
  void Show(float position, float seen);
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

}  // namespace plom
