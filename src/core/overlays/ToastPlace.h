// Keeps a toast off what the user works with, without being told: it looks at what stands on the screen, and takes the
// topmost place where nothing does, or else the one where least does.
#pragma once

#include "Component.h"
#include "Placement.h"

namespace plom {

class ToastPlace : public Component {
 public:
  void OnCreated() override;
  void OnEndOfFrame() override;

 private:
  Vector2 _room{0};
  double _nextLookSeconds = 0;  // frame time
};

}  // namespace plom
