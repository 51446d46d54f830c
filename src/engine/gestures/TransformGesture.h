// Fingers that drag, turn and stretch. The first event brings the whole way since the press, so what is dragged stays
// under the fingers. Each event comes with the state Changed.
#pragma once

#include "Gesture.h"

namespace plom {

enum TransformKind : int { TRANSFORM_TRANSLATION = 1, TRANSFORM_ROTATION = 2, TRANSFORM_SCALING = 4 };

class TransformGesture : public Gesture {
 public:
  int Kinds = TRANSFORM_TRANSLATION | TRANSFORM_ROTATION | TRANSFORM_SCALING;
  int MinimumFingers = 1;
  int MaximumFingers = 0;           // 0: any
  float MinimumMillimetres = 1.6f;  // until it begins

  // Since the last event.
  Vector2 DeltaPixels{0};
  float DeltaRotationDegrees = 0;  // counter-clockwise
  float DeltaScale = 1;
  Vector2 CentrePixels{0};
  Vector2 PreviousCentrePixels{0};
  int ActiveKinds = 0;
  Event<> TransformStarted;
  Event<> Transformed;
  Event<> TransformCompleted;  // also when cancelled

  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& finger) override;
  void OnCancelled() override;
  // Whether the way since the press is one that it follows. Else the fingers are left to others.
  virtual bool MayBegin() const { return true; }

 private:
  void Remember();
  void Measure();
  bool IsFarEnough() const;

  std::vector<Vector2> _before;  // where each finger was at the last event
};

}  // namespace plom
