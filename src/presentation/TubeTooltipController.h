// Depth columns along a pipe: they appear half a second after the eye has come to rest on the pipe or on its mark on
// the ground, and go half a second after it has left both.
#pragma once

#include "HoverHelper.h"

namespace plom {

class TubeTooltipController : public Component, public IFocusListener {
 public:
  // On the container of both.
  void Init(SceneObject& placemarkObject, SceneObject& projectionObject, float columnDistance = 2);  // metres
  void OnFocusEnter() override { ChangeLater(true); }
  void OnFocusExit() override { ChangeLater(false); }
  void ShowTooltip();
  void HideTooltip();

 private:
  void ChangeLater(bool isInFocus);
  void AddColumn(const Vector3& placeOnPipe);

  Ref<SceneObject> _placemarkObject;
  Ref<SceneObject> _columnContainer;  // while they are shown, as the next
  Subscription _heightChanges;        // of the pipe
  float _columnDistance = 2;
};

// Shows the columns of a pipe while the eye rests on another object.
class TooltipForTubeFromProjections : public Component, public IFocusListener {
 public:
  Ref<TubeTooltipController> TubeTooltip;

  void OnFocusEnter() override { ChangeLater(true); }
  void OnFocusExit() override { ChangeLater(false); }
  void OnCreated() override { AddFocusListener(Object(), *this); }

 private:
  void ChangeLater(bool isInFocus);
};

}  // namespace plom
