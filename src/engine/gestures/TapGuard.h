// Ignores taps that the user made before they could see what is now under the pointer.
#pragma once

#include <functional>

#include "ActiveList.h"
#include "Component.h"
#include "Placement.h"

namespace plom {

// Add a TapGuard to a button whose action cannot be undone. If the button appears at the position of the last tap, all
// presses on the button are ignored until the user has had time to see it.
class TapGuard : public Component {
 public:
  // If true, a tap on the button also blocks the next presses on it, until the user has had time to see the result. For
  // buttons that act again with each press.
  bool GuardsRepeatedTaps = false;

  void OnEnabled() override { ActiveList<TapGuard>::Add(this); }
  void OnDisabled() override { ActiveList<TapGuard>::Remove(this); }
};

// Blocks taps until isBlockOver returns true. Drags continue. If a gesture calls this function while it handles a
// release, the released pointer can still tap. Otherwise all pointers are blocked.
void BlockTapsUntil(std::function<bool()> isBlockOver);
// True while gestures and their listeners handle touches.
bool IsHandlingTouches();

// Call this function when a button will disappear by itself within this time. If the user taps the position of the
// button shortly afterwards, the tap is ignored, and does not press a widget or an object that has appeared there. The
// position and the radius are in pixels.
void IgnoreLateTap(const Vector2& centre, float radius, double seconds);

}  // namespace plom
