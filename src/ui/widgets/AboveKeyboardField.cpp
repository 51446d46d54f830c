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
constexpr double SETTLING_SECONDS = 0.1;
constexpr double KEYBOARD_PATIENCE_SECONDS = 2;  // a floating or hardware keyboard has no height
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
  HoldOrientation(false);
  if (_heightBeforeLift) PutBack();
}

void AboveKeyboardField::PlaceFieldAboveKeyboard(Ref<RectTransform> field) {
  _replacingRoutine.Stop();
  _replacingRoutine = StartRoutine(LiftAbove(this, std::move(field)));
}

void AboveKeyboardField::StopReplacing() {
  _replacingRoutine.Stop();
  _replacingRoutine = {};
  Block(false);
}

Routine AboveKeyboardField::LiftAbove(Ref<AboveKeyboardField> screen, Ref<RectTransform> field) {
  screen->Block(true);
  screen->HoldOrientation(true);
  const double patience = CurrentClock().FrameSeconds() + KEYBOARD_PATIENCE_SECONDS;
  int before = 0, keyboard = 0;  // some keyboards slide in
  do {
    co_yield Seconds{SETTLING_SECONDS};
    before = std::exchange(keyboard, ScreenKeyboard::GetKeyboardHeight(true));
  } while ((keyboard == 0 || keyboard != before) && CurrentClock().FrameSeconds() < patience);
  WriteLog(LogKind::Info, Format("Keyboard height is {0}", keyboard));
  screen->Block(false);  // before anything that may fail
  screen->_replacingRoutine = {};
  const float top = PivotPixelY(*field);
  const float height = RectPointsToPixelsHeight(*screen->MainCanvasRect, field->SizeDelta().y);
  if (static_cast<float>(keyboard) > top - height) {
    if (!screen->_heightBeforeLift) screen->_heightBeforeLift = screen->ScreenRect->AnchoredPosition().y;
    MoveByPixels(*screen->ScreenRect, height + static_cast<float>(keyboard) - top);
    screen->FieldReplaced.Invoke(true);
  }
}

void AboveKeyboardField::ReplaceFieldToDefaultPosition() {
  StopReplacing();
  if (IsActiveAndEnabled() && PressedFingerCount() > 0)
    _replacingRoutine = StartRoutine(PutBackAfterTouch(this));
  else
    PutBack();
}

Routine AboveKeyboardField::PutBackAfterTouch(Ref<AboveKeyboardField> screen) {
  while (PressedFingerCount() > 0) co_yield NextFrame{};
  screen->_replacingRoutine = {};
  screen->PutBack();
}

void AboveKeyboardField::PutBack() {
  HoldOrientation(false);
  const auto height = std::exchange(_heightBeforeLift, std::nullopt);
  if (height && ScreenRect)  // a field is left, too, when its screen is destroyed
    ScreenRect->SetAnchoredPosition({ScreenRect->AnchoredPosition().x, *height});
  FieldReplaced.Invoke(false);
}

void AboveKeyboardField::Block(bool isBlocked) {
  if (InteractionBlocker) InteractionBlocker->SetActive(isBlocked);
}

void AboveKeyboardField::HoldOrientation(bool isHeld) {
  if (isHeld == _isOrientationHeld) return;
  _isOrientationHeld = isHeld;
  IScreen& screen = *CurrentPhone().Screen;
  isHeld ? screen.LockOrientation(screen.Orientation()) : screen.AllowEveryOrientation();
}

}  // namespace plom
