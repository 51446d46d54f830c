// A bubble or bar over the scene, such as the bubble that describes the object under the cursor.
#pragma once

#include "ICursorState.h"

namespace plom {

class IInfoBubble {
 public:
  virtual ~IInfoBubble() = default;
  virtual void Show(const ICursorState& hitObject) = 0;  // shows the bubble for the object under the cursor
  virtual void Hide() = 0;
  virtual void Visible(bool state) = 0;  // shows or hides the bubble without changing its content
};

}  // namespace plom
