// Sits on the object of a pipe or line. Shows its mark on the ground while the user aims at the object, even if the
// scene mode hides marks.
#pragma once

#include "HoverHelper.h"

namespace plom {

class ProjectionController : public Component, public IFocusListener {
 public:
  Ref<SceneObject> ProjectionTubeObject;  // the mark

  void OnFocusEnter() override { ShowOrHideMarkAfterDelay(true); }
  void OnFocusExit() override { ShowOrHideMarkAfterDelay(false); }

  void OnCreated() override { AddFocusListener(Object(), *this); }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  void ShowOrHideMarkAfterDelay(bool isInFocus);
};

}  // namespace plom
