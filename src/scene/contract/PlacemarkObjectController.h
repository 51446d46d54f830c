// A component of the container of a placemark whose object is hidden. Shows the object while the user aims at its mark
// on the ground, or at the object itself.
#pragma once

#include "HoverHelper.h"
#include "SceneObject.h"

namespace plom {

class PlacemarkObjectController : public Component, public IFocusListener {
 public:
  void OnFirstFrame() override;

  void OnFocusEnter() override { ShowOrHideObject(true); }
  void OnFocusExit() override { ShowOrHideObject(false); }

 private:
  void ShowOrHideObject(bool isFocused);

  Ref<SceneObject> _placemarkObject;
};

}  // namespace plom
