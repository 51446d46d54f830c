// Tells when the eye, which is the screen's centre, comes to rest upon an object and when it leaves. The two come in
// turn, also when the object is hidden or destroyed.
#pragma once

#include "PointerTracker.h"

namespace plom {

class IFocusListener {
 public:
  virtual ~IFocusListener() = default;
  virtual void OnFocusEnter() = 0;
  virtual void OnFocusExit() = 0;
};

// The follower, a component, is told as long as it lives; at once where the eye rests on the object already.
void AddFocusListener(SceneObject& object, IFocusListener& follower);

// On each object that is followed.
class HoverHelper : public PointerTracker {
 public:
  Event<> OnObjectGetFocus, OnObjectLostFocus;

  HoverHelper() { CentrePointerOnly = true; }
  void OnFocusEnter();
  void OnFocusExit();

 protected:
  void OnOver(const PointerEvent&) override { OnFocusEnter(); }
  void OnOut(const PointerEvent&) override { OnFocusExit(); }

 private:
  friend void AddFocusListener(SceneObject& object, IFocusListener& follower);
  std::vector<Ref<IFocusListener>> _followers;
  bool _isInFocus = false;
};

}  // namespace plom
