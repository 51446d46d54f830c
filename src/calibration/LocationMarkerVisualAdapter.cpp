#include "LocationMarkerVisualAdapter.h"

namespace plom {

void LocationMarkerVisualAdapter::SetVisualState(CalibrationState state) {
  _currentState = state;
  DirectionVector->Object().SetActive(state == CalibrationState::Direction);
  PositionMarkerAnimator->Object().SetActive(state != CalibrationState::Walk);
  if (state != CalibrationState::Direction) return;
  DirectionVector->SetSizeDelta(GazeVectorSizeOnStart);
  GestureChanged(GestureState::Idle, GestureState::Idle);
}

void LocationMarkerVisualAdapter::OnEnabled() {
  Gesture->StateChanged.AddListener(this, &LocationMarkerVisualAdapter::GestureChanged);
}

void LocationMarkerVisualAdapter::OnDisabled() {
  if (Gesture) Gesture->StateChanged.RemoveListener(this, &LocationMarkerVisualAdapter::GestureChanged);
}

void LocationMarkerVisualAdapter::GestureChanged(GestureState now, GestureState) {
  const bool isTouched = now == GestureState::Possible || now == GestureState::Changed;
  const bool isInteracting = isTouched && _currentState != CalibrationState::Direction;
  if (isInteracting == _isInteracting || now == GestureState::Began) return;
  _isInteracting = isInteracting;
  PositionMarkerAnimator->Play(isInteracting ? "Interact" : "Rest");
}

void LocationMarkerVisualAdapter::OnEveryFrame() {
  if (_currentState != CalibrationState::Direction || !MapScreenRect) return;
  const float y = MapScreenRect->Object().LocalPosition().y, height = DirectionVector->Size().y;
  if (y <= 0 && -y + MapScreenRect->Size().y / 2 >= height)
    DirectionVector->SetSizeDelta({DirectionVector->Size().x, height + GazeVectorIncreasingCoefficient});
}

}  // namespace plom
