// Turns gestures of hands, touches and four direction buttons into places for a content. It moves nothing itself.
#pragma once

#include "Component.h"
#include "Placement.h"
#include "SceneObject.h"

namespace plom {

using OnScrollingEvent = Event<const Vector3& /*localPosition*/>;

class Scrollable : public Component {
 public:
  float Speed = 0.1f;                 // of gestures and touches
  float ButtonSpeed = 0.3f;           // of one step, in local units
  double ButtonDuration = 0.7;        // seconds of one step
  Ref<SceneObject> ScrollableObject;  // none: the component's own
  Event<> OnScrollFinished;
  OnScrollingEvent OnObjectScrollingEvent;

  // 0 back, 1 left, 2 ahead, 3 right; one step at a time.
  void ScrollToDirection(int direction);
  // A gesture or a touch goes on; without effect during a step.
  void OnGestureUpdated(const Vector3& worldShift) { Move(worldShift); }
  void OnTouchUpdated(const Vector3& worldShift) { Move(worldShift); }
  void OnGestureCompleted() { OnScrollFinished.Invoke(); }
  void OnTouchCompleted();

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  void Move(const Vector3& worldShift);
  bool IsStepping() const { return _progress < 1; }

  Vector3 _start{0}, _target{0};
  double _progress = 1;  // share of the step
};

}  // namespace plom
