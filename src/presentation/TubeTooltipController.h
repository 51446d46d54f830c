// Shows columns with the depth along a pipe. They appear half a second after the user has aimed at the pipe or at its
// mark on the ground, and disappear half a second after the cursor has left both.
#pragma once

#include "HoverHelper.h"

namespace plom {

class TubeTooltipController : public Component, public IFocusListener {
 public:
  // The component must be on the parent of the pipe. columnDistance is in metres.
  void Init(SceneObject& placemarkObject, SceneObject& projectionObject, float columnDistance = 2);
  void OnFocusEnter() override { ShowOrHideTooltipAfterDelay(true); }
  void OnFocusExit() override { ShowOrHideTooltipAfterDelay(false); }
  void ShowTooltip();
  void HideTooltip();

 private:
  void ShowOrHideTooltipAfterDelay(bool isInFocus);
  void AddDepthColumn(const Vector3& topOfPipe);

  Ref<SceneObject> _placemarkObject;
  Ref<SceneObject> _columnContainer;  // null while the columns are hidden
  Subscription _pipeHeightSubscription;
  float _columnDistance = 2;
};

// Sits on an object other than the pipe, such as its mark. Shows the pipe's columns while the user aims at this object.
class TooltipForTubeFromProjections : public Component, public IFocusListener {
 public:
  Ref<TubeTooltipController> TubeTooltip;

  void OnFocusEnter() override { ShowOrHideTooltipAfterDelay(true); }
  void OnFocusExit() override { ShowOrHideTooltipAfterDelay(false); }
  void OnCreated() override { AddFocusListener(Object(), *this); }

 private:
  void ShowOrHideTooltipAfterDelay(bool isInFocus);
};

}  // namespace plom
