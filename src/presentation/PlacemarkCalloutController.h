// Shows a text above a placemark while the user aims at it: its title, its layer and its distance from the user's feet.
// On a pipe, line or area, the text follows the cursor.
#pragma once

#include "HoverHelper.h"
#include "ICursorState.h"

namespace plom {

class PlacemarkCalloutController : public Component, public IFocusListener {
 public:
  // Starts to react to the cursor. The component must be on the object of a placemark.
  void Init(ICursorState& cursorState);
  void OnFocusEnter() override { ShowOrHideCalloutAfterDelay(true); }
  void OnFocusExit() override { ShowOrHideCalloutAfterDelay(false); }

  void OnEveryFrame() override;
  void OnDisabled() override;

 private:
  void ShowOrHideCalloutAfterDelay(bool isInFocus);
  void InitCallout();
  Vector3 DistanceTargetPosition() const;  // on the ground, at the placemark or the cursor

  Ref<ICursorState> _cursor;
  Ref<SceneObject> _callout;  // null while it is hidden
  bool _isCursorDependent = false;
};

}  // namespace plom
