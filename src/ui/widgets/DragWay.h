// How far fingers drag something. A tap that strays a little drags nothing.
#pragma once

#include <map>

#include "Pointers.h"

namespace plom {

class DragWay {
 public:
  void Begin(const PointerEvent& finger);
  // Pixels since it was last asked: none while it may yet be a tap, then all from the start.
  Vector2 Follow(const PointerEvent& finger);

 private:
  struct Press {
    Vector2 Start, Told;
    double Since = 0;
  };
  std::map<int, Press> _presses;  // by finger
};

}  // namespace plom
