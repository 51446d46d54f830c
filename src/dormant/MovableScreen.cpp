/*
 * Slides a group of rectangles up by one common distance to lift an input field above the
 * keyboard, and puts them back. A reset needs the positions that UpdateDefaultPositionValues()
 * stored. The direction field links the methods: a running animation checks it after each frame
 * and resets the rectangles when it is no longer Up.
 */
#include "MovableScreen.h"

#include "AboveKeyboardField.h"
#include "Clock.h"
#include "EngineLog.h"
#include "ScreenMetrics.h"
#include "Task.h"

namespace plom {

void MovableScreen::UpdateDefaultPositionValues() {
  _defaultPositions.clear();
  for (const auto& rectangle : ScreenObjectsToMove) _defaultPositions.push_back(rectangle->AnchoredPosition());
}

void MovableScreen::ResetScreenMovement() {
  // Positions are matched by index, so call UpdateDefaultPositionValues() again after changing the
  // list of rectangles.
  for (std::size_t i = 0; i < _defaultPositions.size(); ++i)
    ScreenObjectsToMove[i]->SetAnchoredPosition(_defaultPositions[i]);
}

void MovableScreen::MoveScreenToDefaultPosition() {
  _currentDirection = MovingDirection::Down;
  ResetScreenMovement();
}

Routine MovableScreen::MoveScreenAboveKeyboard(Ref<RectTransform> field, float paddings) {
  return MoveFieldAboveKeyboard(this, std::move(field), paddings);
}

Routine MovableScreen::MoveFieldAboveKeyboard(Ref<MovableScreen> screen, Ref<RectTransform> field, float paddings) {
  constexpr double KEYBOARD_OPENING_SECONDS = 1;
  // Starts from the default positions, so that repeated calls do not add up.
  screen->ResetScreenMovement();
  screen->_currentDirection = MovingDirection::Up;
  co_yield Seconds{KEYBOARD_OPENING_SECONDS};
  const int keyboardHeight = ScreenKeyboard::GetKeyboardHeight(true);
  WriteLog(LogKind::Info, Format("Screen keyboard height {0}", keyboardHeight));
  // Example in pixels: a field 100 high, a keyboard of 800 and paddings of 20 require 920. A field
  // at 300 then moves up by 620.
  const float requiredFieldY = field->ScreenRectangle().Size().y + static_cast<float>(keyboardHeight) + paddings;
  const float fieldY = PivotPixelY(*field);
  if (fieldY < requiredFieldY) RunCoroutine(AsTask(AnimateObjectsUpwards(screen, requiredFieldY - fieldY)), *screen);
}

Routine MovableScreen::AnimateObjectsUpwards(Ref<MovableScreen> screen, float distancePixels) {
  for (float progress = 0; progress < 1;) {
    // The last step is cut to the remaining progress, so that the steps add up to distancePixels.
    const float progressStep =
        std::min(static_cast<float>(CurrentClock().FrameDelta()) * screen->ScreenMovementSpeed, 1 - progress);
    progress += progressStep;
    for (const auto& rectangle : screen->ScreenObjectsToMove)
      MoveRectUpByPixels(*rectangle, distancePixels * progressStep);
    co_yield NextFrame{};
    if (screen->_currentDirection != MovingDirection::Up) {
      screen->ResetScreenMovement();
      co_return;
    }
  }
}

}  // namespace plom
