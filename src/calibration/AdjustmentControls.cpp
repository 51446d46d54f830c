#include "AdjustmentControls.h"

namespace plom {

void PositionAdjustmentControl::OnEnabled() {
  Gesture->Moved.AddListener(this, &PositionAdjustmentControl::PointerUpdatedHandler);
}

void PositionAdjustmentControl::OnDisabled() {
  if (Gesture) Gesture->Moved.RemoveListener(this, &PositionAdjustmentControl::PointerUpdatedHandler);
}

void PositionAdjustmentControl::PointerUpdatedHandler(const PointerEvent& pointer) {
  const Vector2 dragMillimetres = (pointer.Position - pointer.PreviousPosition) / PixelsPerMillimetre();
  OnPositionAdjusted.Invoke(Vector3(dragMillimetres.x, 0, dragMillimetres.y) * Sensitivity);
}

float DriftScaleController::ValidateDriftValue(float value) const {
  const bool isDriftVisible = std::abs(value) >= DRIFT_VISIBILITY_BORDER_IN_CM;
  FixElevationButton->SetActive(isDriftVisible);
  return isDriftVisible ? value : 0;
}

// Shows a drift in centimetres: moves the line on the scale, and makes the bar reach from the middle of the scale to
// the line.
void DriftScaleController::UpdateLinePosition(float driftHeight) {
  const float lineY = ScaleSensitive * driftHeight;
  HeightBorderLine->SetAnchoredPosition({HeightBorderLine->AnchoredPosition().x, lineY});
  DriftScaleTransform->SetPivot({0.5f, lineY < 0 ? 1.0f : 0.0f})
      .SetSizeDelta({DriftScaleTransform->SizeDelta().x, std::abs(lineY)});
}

}  // namespace plom
