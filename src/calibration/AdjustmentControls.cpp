#include "AdjustmentControls.h"

namespace plom {

void PositionAdjustmentControl::OnEnabled() {
  Gesture->Moved.AddListener(this, &PositionAdjustmentControl::PointerUpdatedHandler);
}

void PositionAdjustmentControl::OnDisabled() {
  if (Gesture) Gesture->Moved.RemoveListener(this, &PositionAdjustmentControl::PointerUpdatedHandler);
}

void PositionAdjustmentControl::PointerUpdatedHandler(const PointerEvent& finger) {
  const Vector2 way = (finger.Position - finger.Previous) / PixelsPerMillimetre();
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
