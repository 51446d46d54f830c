// Which fingers count.
#pragma once

#include <functional>

#include "ActiveList.h"
#include "Component.h"
#include "Placement.h"

namespace plom {

// On a button that does what can't be taken back: once it has come up under the last tap, it takes no finger, wherever
// on it, until its user can have seen it.
class TapGuard : public Component {
 public:
  // It does one more deed with each press: a second tap does nothing until its user can have seen what the first has
  // done.
  bool GuardsRepeatedTaps = false;

  void OnEnabled() override { ActiveList<TapGuard>::Enter(this); }
  void OnDisabled() override { ActiveList<TapGuard>::Leave(this); }
};

// Whoever is told of a finger has all others press nothing until isOver; what they move goes on. Told of none, every
// finger waits.
void BlockOtherFingers(std::function<bool()> isOver);
// Recognisers hear of one right now.
bool IsHandlingFinger();

// A button goes by itself within so many seconds, while a finger may be on its way to it: for a moment that one presses
// nothing of what comes in its place. Pixels.
void IgnoreLateTap(const Vector2& place, float reach, double seconds);

}  // namespace plom
