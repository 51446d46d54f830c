// Shows a tooltip, which can be any object, when the user has aimed at this component's object for one second. It
// disappears when the cursor leaves the object.
#pragma once

#include "HoverHelper.h"
#include "ICursorState.h"

namespace plom {

class TooltipController : public Component, public IFocusListener {
 public:
  Template Tooltip = nullptr;
  Ref<ICursorState> CursorState;

  void OnFocusEnter() override;
  void OnFocusExit() override;

  void OnCreated() override { AddFocusListener(Object(), *this); }
  void OnDisabled() override { OnFocusExit(); }

 private:
  void Show();

  Ref<SceneObject> _shownTooltip;
};

}  // namespace plom
