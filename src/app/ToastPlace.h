// Where toasts appear: below the buttons at the upper edge, and clear of an accuracy bubble that has been opened. On a
// lying phone they take the right part, as forms stand at the left.
#pragma once

#include "Component.h"

namespace plom {

// On a rectangle that fills the screen; the column of toasts hangs in it.
class ToastPlace : public Component {
 public:
  void OnEveryFrame() override;
};

}  // namespace plom
