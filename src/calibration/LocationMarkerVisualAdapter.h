// The user's marker in the middle of the calibration map, and the line that shows which way he looks.
#pragma once

#include "Animation.h"
#include "CalibrationState.h"
#include "Recognisers.h"
#include "RectTransform.h"

namespace plom {

class LocationMarkerVisualAdapter : public Component {
 public:
  Vector2 GazeVectorSizeOnStart{2, 600};        // canvas units
  float GazeVectorIncreasingCoefficient = 100;  // a frame, until the line leaves the map
  Ref<RectTransform> DirectionVector;
  Ref<Animator> PositionMarkerAnimator;  // on the marker; has the clips "Interact" and "Rest"
  Ref<TransformGesture> Gesture;
  Ref<RectTransform> MapScreenRect;  // the map's height, and how far a drag has moved it

  void SetVisualState(CalibrationState state);

  void OnEnabled() override;
  void OnDisabled() override;
  void OnEveryFrame() override;

 private:
  void GestureChanged(GestureState now, GestureState before);

  CalibrationState _currentState = CalibrationState::Position;
  bool _isInteracting = false;
};

}  // namespace plom
