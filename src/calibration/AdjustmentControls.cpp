#include "AdjustmentControls.h"

#include "Clock.h"

namespace plom {

void PositionAdjustmentControl::OnEnabled() {
  Gesture->Pressed.AddListener(this, [this](const PointerEvent& finger) {
    _presses[finger.Finger] = {finger.Position, finger.Position, CurrentClock().FrameSeconds()};
  });
  Gesture->Moved.AddListener(this, &PositionAdjustmentControl::PointerUpdatedHandler);
}

void PositionAdjustmentControl::OnDisabled() {
  if (!Gesture) return;
  Gesture->Pressed.RemoveListeners(this);
  Gesture->Moved.RemoveListener(this, &PositionAdjustmentControl::PointerUpdatedHandler);
}

void PositionAdjustmentControl::PointerUpdatedHandler(const PointerEvent& finger) {
  constexpr double TAP_SECONDS = 0.3;
  Press& press = _presses[finger.Finger];
  const bool isNear = glm::distance(finger.Position, press.Start) <= SAME_PLACE * PixelsPerMillimetre();
  if (isNear && press.Told == press.Start && CurrentClock().FrameSeconds() < press.Since + TAP_SECONDS) return;
  const Vector2 way = (finger.Position - std::exchange(press.Told, finger.Position)) / PixelsPerMillimetre();
  OnPositionAdjusted.Invoke(Vector3(way.x, 0, way.y) * Sensitivity);
}

float DriftScaleController::ValidateDriftValue(float value) const {
  const bool isShown = std::abs(value) >= DRIFT_VISIBILITY_BORDER_IN_CM;
  FixElevationButton->SetActive(isShown);
  return isShown ? value : 0;
}

// The bar grows from the middle towards the line.
void DriftScaleController::UpdateLinePosition(float driftHeight) {
  const float way = ScaleSensitive * driftHeight;
  HeightBorderLine->SetAnchoredPosition({HeightBorderLine->AnchoredPosition().x, way});
  DriftScaleTransform->SetPivot({0.5f, way < 0 ? 1.0f : 0.0f})
      .SetSizeDelta({DriftScaleTransform->SizeDelta().x, std::abs(way)});
}

}  // namespace plom
