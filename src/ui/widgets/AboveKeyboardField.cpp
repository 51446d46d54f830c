#include "AboveKeyboardField.h"

#include "Canvas.h"
#include "CanvasExtensions.h"
#include "Clock.h"
#include "EngineLog.h"
#include "Phone.h"
#include "ScreenMetrics.h"
#include "Task.h"

namespace plom {
namespace {
constexpr double SETTLING_SECONDS = 0.1;
constexpr double KEYBOARD_PATIENCE_SECONDS = 2;  // a floating or hardware keyboard never grows tall
constexpr int SMALLEST_KEYBOARD = 3;             // a part of the screen's height
}  // namespace

float PixelHeightOf(const RectTransform& rectangle) {
  rectangle.PlaceWithParents();
  return rectangle.Object().Position().y;
}

void MoveByPixels(RectTransform& rectangle, float pixels) {
  const Canvas* canvas = CanvasOf(rectangle.Object());
  const float scale = canvas ? canvas->ScaleFactor() : 1;
  rectangle.SetAnchoredPosition(rectangle.AnchoredPosition() + Vector2(0, pixels / scale));
}

void AboveKeyboardField::OnEnabled() {
  DisplayOrientation::Instance().OrientationChanged.AddListener(
      this, &AboveKeyboardField::UpdateInitialPositionWhenOrientationChanged);
}

void AboveKeyboardField::OnDisabled() {
  StopReplacing();
  HoldOrientation(false);
  if (auto* orientation = FindComponent<DisplayOrientation>())
    orientation->OrientationChanged.RemoveListener(this,
                                                   &AboveKeyboardField::UpdateInitialPositionWhenOrientationChanged);
}

void AboveKeyboardField::UpdateInitialPositionWhenOrientationChanged(ScreenOrientation) {
  RunCoroutine(AsTask(RecordHeight(this)), *this);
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

Routine AboveKeyboardField::RecordHeight(Ref<AboveKeyboardField> screen) {
  co_yield Seconds{SETTLING_SECONDS};
  screen->_screenHeight = PixelHeightOf(*screen->ScreenRect);
}

Routine AboveKeyboardField::LiftAbove(Ref<AboveKeyboardField> screen, Ref<RectTransform> field) {
  screen->Block(true);
  screen->HoldOrientation(true);
  co_yield RecordHeight(screen);
  const double patience = CurrentClock().FrameSeconds() + KEYBOARD_PATIENCE_SECONDS;
  int keyboard = 0;
  bool isRising = true;  // some keyboards slide in
  while ((isRising || keyboard < static_cast<int>(ScreenSize().y) / SMALLEST_KEYBOARD) &&
         CurrentClock().FrameSeconds() < patience) {
    co_yield NextFrame{};
    const int height = ScreenKeyboard::GetKeyboardHeight(true);
    isRising = height != std::exchange(keyboard, height);
  }
  WriteLog(LogKind::Info, Format("Keyboard height is {0}", keyboard));
  const float top = PixelHeightOf(*field);
  const float height = RectPointsToPixelsHeight(*screen->MainCanvasRect, field->SizeDelta().y);
  if (static_cast<float>(keyboard) > top - height) {
    MoveByPixels(*screen->ScreenRect, height + static_cast<float>(keyboard) - top);
    screen->FieldReplaced.Invoke(true);
  }
  screen->Block(false);
  screen->_replacingRoutine = {};
}

void AboveKeyboardField::ReplaceFieldToDefaultPosition() {
  StopReplacing();
  HoldOrientation(false);
  if (_screenHeight) MoveByPixels(*ScreenRect, *_screenHeight - PixelHeightOf(*ScreenRect));
  _screenHeight.reset();  // others may move the screen before the next lift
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
