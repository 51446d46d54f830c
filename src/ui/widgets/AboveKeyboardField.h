// Moves a whole screen up so that the edited field stays above the soft keyboard, and locks the orientation until the
// screen moves back. The fields need their pivot at the top and no vertical stretching.
#pragma once

#include "RectTransform.h"
#include "Routine.h"
#include "TypedEvents.h"

namespace plom {

class AboveKeyboardField : public Component {
 public:
  BooleanEvent FieldReplaced;  // true: the screen has moved up, false: it is at its original position
  Ref<RectTransform> ScreenRect;
  Ref<RectTransform> MainCanvasRect;
  Ref<SceneObject> InteractionBlocker;  // blocks taps on the screen while the keyboard opens

  void PlaceFieldAboveKeyboard(Ref<RectTransform> field);
  // Moves the screen back to its original position. If the user is touching the screen, first waits for the release, so
  // that a pressed button does not move away.
  void ReplaceFieldToDefaultPosition();
  void StopReplacing();  // cancels a movement that has not started yet; the screen stays where it is

  void OnDisabled() override;

 private:
  void SetBlockerActive(bool isActive);
  void SetOrientationLocked(bool isLocked);
  void MoveScreenBack();
  static Routine LiftFieldAboveKeyboard(Ref<AboveKeyboardField> screenMover, Ref<RectTransform> field);
  static Routine MoveScreenBackAfterTouch(Ref<AboveKeyboardField> screenMover);

  std::optional<float> _anchoredYBeforeLift;  // std::nullopt if the screen has not moved up
  RoutineHandle _replacingRoutine;
  bool _isOrientationLocked = false;
};

// Returns the y coordinate of a rectangle's pivot on the screen, in pixels.
float PivotPixelY(const RectTransform& rectangle);
void MoveRectUpByPixels(RectTransform& rectangle, float pixels);

}  // namespace plom
