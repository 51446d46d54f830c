// Tells when a pointer, such as the screen's centre, comes upon an object and when it leaves.
#pragma once

#include "Component.h"
#include "Event.h"
#include "PointerTracker.h"

namespace plom {

class HoverHelper : public Component {
 public:
  Event<> OnObjectGetFocus;
  Event<> OnObjectLostFocus;

  void OnFocusEnter() { OnObjectGetFocus.Invoke(); }
  void OnFocusExit() { OnObjectLostFocus.Invoke(); }

  void OnFirstFrame() override;
};

}  // namespace plom
