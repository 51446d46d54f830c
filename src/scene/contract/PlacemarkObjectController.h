// On the container of a placemark whose object is hidden: shows it while the eye rests on its mark on the ground, or on
// the object itself.
#pragma once

#include "HoverHelper.h"
#include "SceneObject.h"

namespace plom {

class PlacemarkObjectController : public Component, public IFocusListener {
 public:
  void OnFirstFrame() override;

  void OnFocusEnter() override { ChangeFocus(true); }
  void OnFocusExit() override { ChangeFocus(false); }

 private:
  void ChangeFocus(bool isFocused);

  Ref<SceneObject> _placemarkObject;
};

}  // namespace plom
