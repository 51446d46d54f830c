#include "LocationMarkerVisualAdapter.h"

namespace plom {

void LocationMarkerVisualAdapter::SetVisualState(CalibrationState state) {
  _currentState = state;
  HeadingLine->Object().SetActive(state == CalibrationState::Direction);
  PositionMarkerAnimator->Object().SetActive(state != CalibrationState::Walk);
  if (state != CalibrationState::Direction) return;
  HeadingLine->SetSizeDelta(GazeVectorSizeOnStart);
  UpdateMarkerSize(GestureState::Idle, GestureState::Idle);
}

void LocationMarkerVisualAdapter::OnEnabled() {
  Gesture->StateChanged.AddListener(this, &LocationMarkerVisualAdapter::UpdateMarkerSize);
}

void LocationMarkerVisualAdapter::OnDisabled() {
  if (Gesture) Gesture->StateChanged.RemoveListener(this, &LocationMarkerVisualAdapter::UpdateMarkerSize);
}

void LocationMarkerVisualAdapter::UpdateMarkerSize(GestureState now, GestureState) {
  const bool isMapTouched = now == GestureState::Possible || now == GestureState::Changed;
  const bool shouldEnlargeMarker = isMapTouched && _currentState != CalibrationState::Direction;
  if (shouldEnlargeMarker == _isMarkerEnlarged || now == GestureState::Began) return;
  _isMarkerEnlarged = shouldEnlargeMarker;
  PositionMarkerAnimator->Play(shouldEnlargeMarker ? "Interact" : "Rest");
}

void LocationMarkerVisualAdapter::OnEveryFrame() {
  if (_currentState != CalibrationState::Direction || !MapRect) return;
  const float y = MapRect->Object().LocalPosition().y, lineLength = HeadingLine->Size().y;
  if (y <= 0 && -y + MapRect->Size().y / 2 >= lineLength)
    HeadingLine->SetSizeDelta({HeadingLine->Size().x, lineLength + GazeVectorIncreasingCoefficient});
}

}  // namespace plom
