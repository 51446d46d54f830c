// The marker for the user's position in the middle of the calibration map, and the line that shows their heading.
#pragma once

#include "Animation.h"
#include "CalibrationState.h"
#include "Recognisers.h"
#include "RectTransform.h"

namespace plom {

class LocationMarkerVisualAdapter : public Component {
 public:
  Vector2 GazeVectorSizeOnStart{2, 600};        // canvas units
  float GazeVectorIncreasingCoefficient = 100;  // canvas units per frame, until the line reaches the map's edge
  Ref<RectTransform> HeadingLine;
  Ref<Animator> PositionMarkerAnimator;  // on the marker; has the clips "Interact" and "Rest"
  Ref<TransformGesture> Gesture;
  Ref<RectTransform> MapRect;  // has the map's height, and the offset by which a drag has moved the map

  void SetVisualState(CalibrationState state);

  void OnEnabled() override;
  void OnDisabled() override;
  void OnEveryFrame() override;

 private:
  void UpdateMarkerSize(GestureState now, GestureState before);

  CalibrationState _currentState = CalibrationState::Position;
  bool _isMarkerEnlarged = false;
};

}  // namespace plom
