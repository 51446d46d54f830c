// Lifts a whole screen so that the field being edited stays above the soft keyboard, and holds the orientation
// meanwhile. Fields need their pivot at the top and no vertical stretch.
#pragma once

#include "RectTransform.h"
#include "Routine.h"
#include "TypedEvents.h"

namespace plom {

class AboveKeyboardField : public Component {
 public:
  BooleanEvent FieldReplaced;  // true: lifted, false: put back
  Ref<RectTransform> ScreenRect;
  Ref<RectTransform> MainCanvasRect;
  Ref<SceneObject> InteractionBlocker;  // covers the screen until the keyboard is there

  void PlaceFieldAboveKeyboard(Ref<RectTransform> field);
  // At once, or when the last finger is lifted: what it has pressed must not slip away from under it.
  void ReplaceFieldToDefaultPosition();
  void StopReplacing();

  void OnDisabled() override;

 private:
  void Block(bool isBlocked);
  void HoldOrientation(bool isHeld);
  void PutBack();
  static Routine LiftAbove(Ref<AboveKeyboardField> screen, Ref<RectTransform> field);
  static Routine PutBackAfterTouch(Ref<AboveKeyboardField> screen);

  std::optional<float> _heightBeforeLift;  // anchored, so that a turn does not matter; none while not lifted
  RoutineHandle _replacingRoutine;
  bool _isOrientationHeld = false;
};

// The pixels at which a rectangle's pivot stands, and moving it by some.
float PivotPixelY(const RectTransform& rectangle);
void MoveByPixels(RectTransform& rectangle, float pixels);

}  // namespace plom
