// Ignores taps that the user made before they could see what is now under the pointer.
#pragma once

#include <functional>

#include "ActiveList.h"
#include "Component.h"
#include "Placement.h"

namespace plom {

// Add it to a button whose action cannot be undone. If the button appears at the position of the last tap, all
// presses on it are ignored until the user has had time to see it.
class TapGuard : public Component {
 public:
  // For a button that acts again with each press: the next press is ignored until the user has had time to see the
  // result of the last one.
  bool GuardsRepeatedTaps = false;

  void OnEnabled() override { ActiveList<TapGuard>::Enter(this); }
  void OnDisabled() override { ActiveList<TapGuard>::Leave(this); }
};

// Until isOver returns true, other pointers cannot tap, but their drags go on. Called while a gesture handles a
// release, it does not affect that pointer. Otherwise it affects all pointers.
void BlockOtherPointers(std::function<bool()> isOver);
// True while gestures and their listeners handle touches.
bool IsHandlingPointer();

// Call it when a button will disappear by itself within this time. If the user then taps where it was, the tap is
// ignored for a moment, and does not press what has appeared there. The position and the radius are in pixels.
void IgnoreLateTap(const Vector2& centre, float radius, double seconds);

}  // namespace plom
