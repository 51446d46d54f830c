// Shows any object before what the eye rests on: after a second, until the eye leaves.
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

  Ref<SceneObject> _instance;
};

}  // namespace plom
