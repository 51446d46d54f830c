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
constexpr double KEYBOARD_TIMEOUT_SECONDS = 2;  // then the keyboard counts as floating or hardware, with a height of 0
}  // namespace

float PivotPixelY(const RectTransform& rectangle) {
  rectangle.PlaceWithParents();
  return rectangle.Object().Position().y;
}

void MoveByPixels(RectTransform& rectangle, float pixels) {
  const Canvas* canvas = CanvasOf(rectangle.Object());
  const float scale = canvas ? canvas->ScaleFactor() : 1;
  rectangle.SetAnchoredPosition(rectangle.AnchoredPosition() + Vector2(0, pixels / scale));
}

void AboveKeyboardField::OnDisabled() {
  StopReplacing();
  LockOrientation(false);
  if (_anchoredYBeforeLift) MoveBack();
}

void AboveKeyboardField::PlaceFieldAboveKeyboard(Ref<RectTransform> field) {
  _replacingRoutine.Stop();
  _replacingRoutine = StartRoutine(LiftAboveKeyboard(this, std::move(field)));
}

void AboveKeyboardField::StopReplacing() {
  _replacingRoutine.Stop();
  _replacingRoutine = {};
  SetBlockerActive(false);
}

Routine AboveKeyboardField::LiftAboveKeyboard(Ref<AboveKeyboardField> screen, Ref<RectTransform> field) {
  screen->SetBlockerActive(true);
  screen->LockOrientation(true);
  const double deadlineSeconds = CurrentClock().FrameSeconds() + KEYBOARD_TIMEOUT_SECONDS;
  int previousHeight = 0, keyboardHeight = 0;  // in pixels; equal once the keyboard has stopped sliding in
  do {
    co_yield Seconds{CHECK_INTERVAL_SECONDS};
    previousHeight = std::exchange(keyboardHeight, ScreenKeyboard::GetKeyboardHeight(true));
  } while ((keyboardHeight == 0 || keyboardHeight != previousHeight) &&
           CurrentClock().FrameSeconds() < deadlineSeconds);
  WriteLog(LogKind::Info, Format("Keyboard height is {0}", keyboardHeight));
  screen->SetBlockerActive(false);  // first, as the code below may fail and must not leave the screen blocked
  screen->_replacingRoutine = {};
  const float top = PivotPixelY(*field);
  const float height = RectPointsToPixelsHeight(*screen->MainCanvasRect, field->SizeDelta().y);
  if (static_cast<float>(keyboardHeight) > top - height) {
    if (!screen->_anchoredYBeforeLift) screen->_anchoredYBeforeLift = screen->ScreenRect->AnchoredPosition().y;
    MoveByPixels(*screen->ScreenRect, height + static_cast<float>(keyboardHeight) - top);
    screen->FieldReplaced.Invoke(true);
  }
}

void AboveKeyboardField::ReplaceFieldToDefaultPosition() {
  StopReplacing();
  if (IsActiveAndEnabled() && PressedPointerCount() > 0)
    _replacingRoutine = StartRoutine(MoveBackAfterTouch(this));
  else
    MoveBack();
}

Routine AboveKeyboardField::MoveBackAfterTouch(Ref<AboveKeyboardField> screen) {
  while (PressedPointerCount() > 0) co_yield NextFrame{};
  screen->_replacingRoutine = {};
  screen->MoveBack();
}

void AboveKeyboardField::MoveBack() {
  LockOrientation(false);
  const auto anchoredY = std::exchange(_anchoredYBeforeLift, std::nullopt);
  if (anchoredY && ScreenRect)  // ScreenRect is null if the screen is being destroyed
    ScreenRect->SetAnchoredPosition({ScreenRect->AnchoredPosition().x, *anchoredY});
  FieldReplaced.Invoke(false);
}

void AboveKeyboardField::SetBlockerActive(bool isActive) {
  if (InteractionBlocker) InteractionBlocker->SetActive(isActive);
}

void AboveKeyboardField::LockOrientation(bool isLocked) {
  if (isLocked == _isOrientationLocked) return;
  _isOrientationLocked = isLocked;
  IScreen& screen = *CurrentPhone().Screen;
  isLocked ? screen.LockOrientation(screen.Orientation()) : screen.AllowEveryOrientation();
}

}  // namespace plom
