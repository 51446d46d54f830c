// On the object of a pipe or line: shows its mark on the ground while the eye rests on it, also where the scene's mode
// hides marks.
#pragma once

#include "HoverHelper.h"

namespace plom {

class ProjectionController : public Component, public IFocusListener {
 public:
  Ref<SceneObject> ProjectionTubeObject;  // the mark

  void OnFocusEnter() override { ShowLater(true); }
  void OnFocusExit() override { ShowLater(false); }

  void OnCreated() override { AddFocusListener(Object(), *this); }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  void ShowLater(bool isInFocus);
};

}  // namespace plom
