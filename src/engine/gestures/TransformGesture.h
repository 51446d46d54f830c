// Recognises pointers that drag, rotate or scale an object. The first Transformed event contains the complete movement
// since the last press or release, so that the dragged object stays under the pointers. During Transformed events,
// State() is Changed.
#pragma once

#include "Gesture.h"

namespace plom {

enum TransformKind : int { TRANSFORM_TRANSLATION = 1, TRANSFORM_ROTATION = 2, TRANSFORM_SCALING = 4 };

class TransformGesture : public Gesture {
 public:
  int AllowedKinds = TRANSFORM_TRANSLATION | TRANSFORM_ROTATION | TRANSFORM_SCALING;
  int MinimumPointers = 1;
  int MaximumPointers = 0;              // 0 if unlimited
  float MinimumMoveMillimetres = 1.6f;  // the gesture begins after this distance, 3° of rotation or 3 % of scaling

  // The change since the last Transformed event, press or release.
  Vector2 DeltaPixels{0};
  float DeltaRotationDegrees = 0;  // counter-clockwise
  float DeltaScale = 1;
  Vector2 CentrePixels{0};  // of all pointers
  Vector2 PreviousCentrePixels{0};
  int ActiveKinds = 0;  // the TransformKind flags of this change
  Event<> TransformStarted;
  Event<> Transformed;
  Event<> TransformCompleted;  // also raised if the gesture is cancelled after TransformStarted

  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& pointer) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& pointer) override;
  void OnCancelled() override;
  // If this function returns false, the gesture does not begin yet, so that other gestures can use the movement.
  virtual bool MayBegin() const { return true; }

 private:
  void StorePointerPositions();
  void ComputeDeltas();
  bool HasMovedFarEnough() const;

  std::vector<Vector2> _previousPointerPositions;  // of all pointers; the next change is measured from here
};

}  // namespace plom
