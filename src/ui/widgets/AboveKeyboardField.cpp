/*
 * Lifts the screen when the keyboard would cover an input field, and moves it back afterwards.
 * Lifting runs as a routine that blocks input and locks the orientation, waits until the keyboard
 * height is steady and then shifts the screen. The position before the first lift is kept until
 * MoveScreenBack() restores it, and one routine handle serves both directions, so a new request
 * can stop the earlier one.
 */
#include "AboveKeyboardField.h"

#include "Canvas.h"
#include "CanvasExtensions.h"
#include "Clock.h"
#include "EngineLog.h"
#include "Phone.h"
#include "Screen.h"
#include "ScreenMetrics.h"
#include "TouchHandling.h"

namespace plom {
namespace {
constexpr double CHECK_INTERVAL_SECONDS = 0.1;
// Maximum time to wait for the keyboard, because floating and hardware keyboards may report no height.
constexpr double KEYBOARD_TIMEOUT_SECONDS = 2;
}  // namespace

float PivotPixelY(const RectTransform& rectangle) {
  rectangle.PlaceWithParents();
  return rectangle.Object().Position().y;
}

void MoveRectUpByPixels(RectTransform& rectangle, float pixels) {
  // Anchored positions are in canvas units: 300 pixels at a scale factor of 3 are 100 units.
  const Canvas* canvas = CanvasOf(rectangle.Object());
  const float pixelsPerUnit = canvas ? canvas->ScaleFactor() : 1;
  rectangle.SetAnchoredPosition(rectangle.AnchoredPosition() + Vector2(0, pixels / pixelsPerUnit));
}

void AboveKeyboardField::OnDisabled() {
  StopReplacing();
  // Needed even without a lift, because a routine that is stopped while it waits has already
  // locked the orientation.
  SetOrientationLocked(false);
  if (_anchoredYBeforeLift) MoveScreenBack();
}

void AboveKeyboardField::PlaceFieldAboveKeyboard(Ref<RectTransform> field) {
  _replacingRoutine.Stop();
  _replacingRoutine = StartRoutine(LiftFieldAboveKeyboard(this, std::move(field)));
}

void AboveKeyboardField::StopReplacing() {
  _replacingRoutine.Stop();
  _replacingRoutine = {};
  SetBlockerActive(false);
}

Routine AboveKeyboardField::LiftFieldAboveKeyboard(Ref<AboveKeyboardField> screenMover, Ref<RectTransform> field) {
  screenMover->SetBlockerActive(true);
  screenMover->SetOrientationLocked(true);
  const double stopWaitingAt = CurrentClock().FrameStartedAt() + KEYBOARD_TIMEOUT_SECONDS;
  int previousKeyboardHeight = 0, keyboardHeight = 0;  // in pixels; equal when the keyboard has stopped moving
  // Ends early when two successive checks give the same height other than 0. With heights of 0,
  // 400, 900 and 900 pixels, it ends after the fourth check.
  do {
    co_yield Seconds{CHECK_INTERVAL_SECONDS};
    previousKeyboardHeight = std::exchange(keyboardHeight, ScreenKeyboard::GetKeyboardHeight(true));
  } while ((keyboardHeight == 0 || keyboardHeight != previousKeyboardHeight) &&
           CurrentClock().FrameStartedAt() < stopWaitingAt);
  WriteLog(LogKind::Info, Format("Keyboard height is {0}", keyboardHeight));
  screenMover->SetBlockerActive(false);  // hides the blocker first, because the code below may throw
  screenMover->_replacingRoutine = {};
  const float fieldTop = PivotPixelY(*field);
  const float fieldHeight = RectPointsToPixelsHeight(*screenMover->MainCanvasRect, field->SizeDelta().y);
  // With a keyboard of 900 pixels, a field top at 700 and a field height of 100, the lower edge is
  // at 600, so the screen rises by 300. This requires the pivot to be at the field's top edge.
  if (static_cast<float>(keyboardHeight) > fieldTop - fieldHeight) {
    // A second lift must not overwrite the original position with a lifted one.
    if (!screenMover->_anchoredYBeforeLift)
      screenMover->_anchoredYBeforeLift = screenMover->ScreenRect->AnchoredPosition().y;
    MoveRectUpByPixels(*screenMover->ScreenRect, fieldHeight + static_cast<float>(keyboardHeight) - fieldTop);
    screenMover->FieldReplaced.Invoke(true);
  }
}

void AboveKeyboardField::ReplaceFieldToDefaultPosition() {
  StopReplacing();
  // Waits for the finger to lift, so that the screen does not move under a touch in progress.
  if (IsActiveAndEnabled() && PressedPointerCount() > 0)
    _replacingRoutine = StartRoutine(MoveScreenBackAfterTouch(this));
  else
    MoveScreenBack();
}

Routine AboveKeyboardField::MoveScreenBackAfterTouch(Ref<AboveKeyboardField> screenMover) {
  while (PressedPointerCount() > 0) co_yield NextFrame{};
  screenMover->_replacingRoutine = {};
  screenMover->MoveScreenBack();
}

void AboveKeyboardField::MoveScreenBack() {
  SetOrientationLocked(false);
  const auto originalY = std::exchange(_anchoredYBeforeLift, std::nullopt);
  if (originalY && ScreenRect)  // ScreenRect is null if the screen is being destroyed
    ScreenRect->SetAnchoredPosition({ScreenRect->AnchoredPosition().x, *originalY});
  FieldReplaced.Invoke(false);
}

void AboveKeyboardField::SetBlockerActive(bool isActive) {
  if (InteractionBlocker) InteractionBlocker->SetActive(isActive);
}

void AboveKeyboardField::SetOrientationLocked(bool isLocked) {
  if (isLocked == _isOrientationLocked) return;
  _isOrientationLocked = isLocked;
  IScreen& screen = *CurrentPhone().Screen;
  isLocked ? screen.LockOrientation(screen.Orientation()) : screen.AllowEveryOrientation();
}

}  // namespace plom
