// A placemark's title, layer and distance from the user's feet, above it while the eye rests on it. On a pipe, line or
// area it goes with the eye.
#pragma once

#include "HoverHelper.h"
#include "ICursorState.h"

namespace plom {

class PlacemarkCalloutController : public Component, public IFocusListener {
 public:
  // On the object of a placemark.
  void Init(ICursorState& cursorState);
  void OnFocusEnter() override { ChangeLater(true); }
  void OnFocusExit() override { ChangeLater(false); }

  void OnEveryFrame() override;
  void OnDisabled() override;

 private:
  void ChangeLater(bool isInFocus);
  void InitCallout();
  Vector3 EndPoint() const;  // on the ground below the placemark, or below the eye's focus

  Ref<ICursorState> _cursor;
  Ref<SceneObject> _callout;  // while it is shown
  bool _isCursorDependent = false;
};

}  // namespace plom
