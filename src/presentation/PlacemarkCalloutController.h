// Shows the title, the layer and the distance from the user's feet above a placemark while the user aims at it. On a
// pipe, line or area, the text follows the cursor.
#pragma once

#include "HoverHelper.h"
#include "ICursorState.h"

namespace plom {

class PlacemarkCalloutController : public Component, public IFocusListener {
 public:
  // The component must be on a placemark's object.
  void Init(ICursorState& cursorState);
  void OnFocusEnter() override { ShowOrHideCalloutAfterDelay(true); }
  void OnFocusExit() override { ShowOrHideCalloutAfterDelay(false); }

  void OnEveryFrame() override;
  void OnDisabled() override;

 private:
  void ShowOrHideCalloutAfterDelay(bool isInFocus);
  void InitCallout();
  Vector3 DistanceTarget() const;  // on the ground below the placemark or the cursor

  Ref<ICursorState> _cursor;
  Ref<SceneObject> _callout;  // null while it is hidden
  bool _isCursorDependent = false;
};

}  // namespace plom
