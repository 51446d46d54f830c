// Tells when the eye, which is the screen's centre, comes to rest upon an object and when it leaves. The two come in
// turn, also when the object is hidden or destroyed.
#pragma once

#include "Component.h"
#include "Event.h"
#include "SceneObject.h"

namespace plom {

class HoverHelper : public Component {
 public:
  Event<> OnObjectGetFocus;
  Event<> OnObjectLostFocus;

  bool IsInFocus() const { return _isInFocus; }
  void OnFocusEnter();
  void OnFocusExit();

  void OnCreated() override;

 private:
  bool _isInFocus = false;
};

// Calls the listener's OnFocusEnter and OnFocusExit; the first at once where the eye rests on the object already.
template <class Listener>
void FollowFocus(SceneObject& object, Listener& listener) {
  auto& hover = object.Ensure<HoverHelper>();
  hover.OnObjectGetFocus.AddListener(&listener, &Listener::OnFocusEnter);
  hover.OnObjectLostFocus.AddListener(&listener, &Listener::OnFocusExit);
  if (hover.IsInFocus()) listener.OnFocusEnter();
}

}  // namespace plom
