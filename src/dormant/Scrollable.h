// Calculates new positions for scrollable content from hand gestures, touches and four direction buttons. It only
// raises events: the listener must move the content.
#pragma once

#include "Component.h"
#include "Placement.h"
#include "SceneObject.h"

namespace plom {

using OnScrollingEvent = Event<const Vector3& /*localPosition*/>;

class Scrollable : public Component {
 public:
  float Speed = 0.1f;                 // the content moves by this factor times the movement of a gesture
  float ButtonSpeed = 0.3f;           // not a speed: the length of a button's step, in local units
  double ButtonDuration = 0.7;        // seconds for a button's step
  Ref<SceneObject> ScrollableObject;  // null: this component's own object
  Event<> OnScrollFinished;
  OnScrollingEvent OnObjectScrollingEvent;

  // Starts a step in a direction: 0 is backwards, 1 left, 2 forwards and 3 right. Does nothing during another step.
  void ScrollToDirection(int direction);
  // Call OnGestureUpdated() or OnTouchUpdated() when a hand gesture or a touch has moved. These functions do nothing
  // during a button's step, or while this component is disabled.
  void OnGestureUpdated(const Vector3& worldShift) { Move(worldShift); }
  void OnTouchUpdated(const Vector3& worldShift) { Move(worldShift); }
  void OnGestureCompleted() { OnScrollFinished.Invoke(); }
  void OnTouchCompleted();

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  void Move(const Vector3& worldShift);
  bool IsStepRunning() const { return _stepProgress < 1; }

  Vector3 _stepStartPosition{0}, _stepTargetPosition{0};
  double _stepProgress = 1;  // from 0 to 1; 1 if no step is in progress
};

}  // namespace plom
