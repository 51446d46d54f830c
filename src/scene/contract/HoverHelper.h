// Reports when the cursor, which is the centre of the screen, moves onto an object and when it leaves the object. The
// two events always alternate, even if the object is hidden or destroyed.
#pragma once

#include "PointerTracker.h"

namespace plom {

class IFocusListener {
 public:
  virtual ~IFocusListener() = default;
  virtual void OnFocusEnter() = 0;
  virtual void OnFocusExit() = 0;
};

// Calls the listener, which must be a component, until the listener is destroyed. If the cursor is on the object
// already, OnFocusEnter() is called at once.
void AddFocusListener(SceneObject& object, IFocusListener& listener);

// A component that calls its object's focus listeners. AddFocusListener() adds it to the object.
class HoverHelper : public PointerTracker {
 public:
  Event<> OnObjectGetFocus, OnObjectLostFocus;

  HoverHelper() { TracksOnlyCentrePointer = true; }
  void OnFocusEnter();
  void OnFocusExit();

 protected:
  void OnPointerEntered(const PointerEvent&) override { OnFocusEnter(); }
  void OnPointerLeft(const PointerEvent&) override { OnFocusExit(); }

 private:
  friend void AddFocusListener(SceneObject& object, IFocusListener& listener);
  std::vector<Ref<IFocusListener>> _focusListeners;
  bool _isInFocus = false;
};

}  // namespace plom
