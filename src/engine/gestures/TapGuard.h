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

// Blocks taps until isOver returns true. Drags continue. If a gesture calls this while it handles a release, the
// released pointer can still tap. Otherwise all pointers are blocked.
void BlockOtherPointers(std::function<bool()> isOver);
// True while gestures and their listeners handle touches.
bool IsHandlingPointer();

// Call it when a button will disappear by itself within this time. If the user taps its place shortly afterwards, the
// tap is ignored, and does not press what has appeared there. The position and the radius are in pixels.
void IgnoreLateTap(const Vector2& centre, float radius, double seconds);

}  // namespace plom
