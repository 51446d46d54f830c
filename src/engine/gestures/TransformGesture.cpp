/*
 * Turns the positions of pressed pointers into translation, rotation and scaling. OnMoved compares
 * the pointers with the stored positions, begins the gesture once the change is large enough and
 * then raises Transformed. The stored positions must match Pointers() one to one, so presses and
 * releases store them again. They stay untouched while a movement is still too small, which lets a
 * slow drag add up.
 */
#include "TransformGesture.h"

#include <numbers>

namespace plom {

void TransformGesture::StorePointerPositions() {
  _previousPointerPositions.clear();
  for (const PointerEvent& pointer : Pointers()) _previousPointerPositions.push_back(pointer.Position);
}

void TransformGesture::OnPressed(const PointerEvent&) { StorePointerPositions(); }

// Computes the change from the previous to the current positions.
void TransformGesture::ComputeDeltas() {
  const std::vector<PointerEvent>& pointers = Pointers();
  const auto pointerCount = static_cast<float>(pointers.size());
  Vector2 previousCentre(0), centre(0);
  for (std::size_t i = 0; i < pointers.size(); ++i) {
    previousCentre += _previousPointerPositions[i] / pointerCount;
    centre += pointers[i].Position / pointerCount;
  }
  float rotationRadians = 0, previousSpread = 0, currentSpread = 0;
  for (std::size_t i = 0; i < pointers.size() && pointers.size() > 1; ++i) {
    const Vector2 a = _previousPointerPositions[i] - previousCentre, b = pointers[i].Position - centre;
    // The signed angle from a to b, averaged over the pointers. From (-20, 0) to (0, -40) the
    // cross product is 800 and the dot product 0, which gives 90°.
    rotationRadians += std::atan2(a.x * b.y - a.y * b.x, glm::dot(a, b)) / pointerCount;
    previousSpread += glm::length(a);
    currentSpread += glm::length(b);
  }
  const bool canScale = previousSpread > 1 && currentSpread > 1;  // false if all pointers are at one point
  DeltaPixels = AllowedKinds & TRANSFORM_TRANSLATION ? centre - previousCentre : Vector2(0);
  DeltaRotationDegrees = AllowedKinds & TRANSFORM_ROTATION ? rotationRadians * 180 / std::numbers::pi_v<float> : 0;
  // Spreads of 40 and then 80 pixels give 2. The check of canScale prevents a division by zero.
  DeltaScale = AllowedKinds & TRANSFORM_SCALING && canScale ? currentSpread / previousSpread : 1;
  PreviousCentrePixels = previousCentre;
  CentrePixels = centre;
  ActiveKinds = (DeltaPixels != Vector2(0) ? TRANSFORM_TRANSLATION : 0) |
                (DeltaRotationDegrees != 0 ? TRANSFORM_ROTATION : 0) | (DeltaScale != 1 ? TRANSFORM_SCALING : 0);
}

bool TransformGesture::HasMovedFarEnough() const {
  constexpr float MINIMUM_DEGREES = 3, MINIMUM_SCALING = 0.03f;
  return glm::length(DeltaPixels) >= MinimumMoveMillimetres * PixelsPerMillimetre() ||
         std::abs(DeltaRotationDegrees) >= MINIMUM_DEGREES || std::abs(DeltaScale - 1) >= MINIMUM_SCALING;
}

void TransformGesture::OnMoved() {
  const auto pointerCount = static_cast<int>(Pointers().size());
  // Storing the positions here keeps movement with a wrong number of pointers out of the next
  // change.
  if (pointerCount < MinimumPointers || (MaximumPointers > 0 && pointerCount > MaximumPointers))
    return StorePointerPositions();
  ComputeDeltas();
  // Returns without storing the positions, so the next call measures from the same start again.
  if (State() == GestureState::Possible && ActiveKinds != 0 && !(HasMovedFarEnough() && MayBegin())) return;
  StorePointerPositions();
  if (ActiveKinds == 0) return;
  if (State() == GestureState::Possible) {
    SetState(GestureState::Began);
    if (!IsRecognised()) return;  // a listener has cancelled the gesture
    TransformStarted.Invoke();
    if (!IsRecognised()) return TransformCompleted.Invoke();
  }
  SetState(GestureState::Changed);
  // A listener of StateChanged may have cancelled the gesture during SetState.
  if (IsRecognised()) Transformed.Invoke();
}

void TransformGesture::OnReleased(const PointerEvent&) {
  // Without this, the centre of the remaining pointers would seem to jump.
  StorePointerPositions();
  if (!Pointers().empty() || !IsRecognised()) return;
  SetState(GestureState::Ended);
  TransformCompleted.Invoke();
}

// Raises TransformCompleted if the gesture was in the state Changed. If a listener of TransformStarted cancels the
// gesture, this function does nothing: OnMoved raises TransformCompleted after the listeners have returned.
void TransformGesture::OnCancelled() {
  if (PreviousState() == GestureState::Changed) TransformCompleted.Invoke();
}

void TransformGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& gestureCopy = static_cast<TransformGesture&>(copy);
  gestureCopy.AllowedKinds = AllowedKinds;
  gestureCopy.MinimumPointers = MinimumPointers;
  gestureCopy.MaximumPointers = MaximumPointers;
  gestureCopy.MinimumMoveMillimetres = MinimumMoveMillimetres;
}

}  // namespace plom
