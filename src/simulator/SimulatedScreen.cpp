/*
 * Works out the screen's size, its usable areas and the keyboard's height from a portrait size, a
 * density and an orientation, and turns input events into one list of touches per frame. The size
 * is stored in portrait and swapped when it is read, so a change of size or orientation must be
 * followed by ApplySizeToGraphics(). Input waits in pending lists until BeginFrame() moves it to
 * the current ones, which then stay the same until the next frame.
 */
#include "SimulatedScreen.h"

#include "Clock.h"
#include "Graphics.h"

namespace plom {
namespace {

constexpr double KEYBOARD_SLIDE_SECONDS = 0.25;
constexpr float PORTRAIT_KEYBOARD_RATIO = 0.35f, LANDSCAPE_KEYBOARD_RATIO = 0.5f;  // of the screen's height

bool IsLandscape(ScreenOrientation orientation) {
  return orientation == ScreenOrientation::LandscapeLeft || orientation == ScreenOrientation::LandscapeRight;
}

}  // namespace

SimulatedScreen::SimulatedScreen(const Scenario& scenario) {
  // Without such a line, the size and density from the header stay. The density may also be left
  // out on its own.
  if (const FileLine* screenLine = scenario.FindLastLine("screen")) {
    _portraitSize = {screenLine->NumberArgument(0, "a width in pixels"),
                     screenLine->NumberArgument(1, "a height in pixels")};
    _density = static_cast<float>(screenLine->NumberArgumentOr(2, _density, "a density"));
    if (_portraitSize.x < 1 || _portraitSize.y < 1 || _density <= 0)
      screenLine->ThrowError("expected numbers above 0.");
  }
  ApplySizeToGraphics();
}

glm::vec2 SimulatedScreen::Size() const {
  return IsLandscape(Orientation()) ? glm::vec2(_portraitSize.y, _portraitSize.x) : _portraitSize;
}

PixelRectangle SimulatedScreen::SafeArea() const {
  const glm::vec2 screenSize = Size();
  const float notchHeight = StatusBarHeight();
  // The notch belongs to one edge of the phone's body, so it changes sides with the orientation. y
  // counts upwards from the bottom: in portrait with 540 x 1140 pixels and density 1.5, the notch
  // takes 24 * 1.5 = 36 pixels at the top, and the area is 1104 high from y = 0.
  switch (Orientation()) {
    case ScreenOrientation::Portrait: return {0, 0, screenSize.x, screenSize.y - notchHeight};
    case ScreenOrientation::UpsideDown: return {0, notchHeight, screenSize.x, screenSize.y - notchHeight};
    case ScreenOrientation::LandscapeLeft: return {notchHeight, 0, screenSize.x - notchHeight, screenSize.y};
    case ScreenOrientation::LandscapeRight: return {0, 0, screenSize.x - notchHeight, screenSize.y};
  }
  return {};
}

PixelRectangle SimulatedScreen::UncoveredArea() const {
  const glm::vec2 screenSize = Size();
  // The keyboard slides over the navigation bar, so the larger height counts, not the sum.
  const float coveredHeight = std::max(KeyboardHeight(), NavigationBarHeight());
  return {0, coveredHeight, screenSize.x, screenSize.y - coveredHeight - StatusBarHeight()};
}

void SimulatedScreen::LockOrientation(ScreenOrientation orientation) {
  _lockedOrientation = orientation;
  ApplySizeToGraphics();
}

void SimulatedScreen::AllowEveryOrientation() {
  _lockedOrientation.reset();
  ApplySizeToGraphics();
}

void SimulatedScreen::SetHeldOrientation(ScreenOrientation orientation) {
  _heldOrientation = orientation;
  ApplySizeToGraphics();
}

void SimulatedScreen::SetPortraitSize(glm::vec2 pixels) {
  // This needs the old width, so it must run before the new size is stored. From 540 to 1080
  // pixels, a density of 1.5 becomes 3.
  _density *= pixels.x / _portraitSize.x;
  _portraitSize = pixels;
  ApplySizeToGraphics();
}

void SimulatedScreen::ApplySizeToGraphics() const {
  SetScreenSize(static_cast<int>(Size().x), static_cast<int>(Size().y));
}

void SimulatedScreen::ShowKeyboard(KeyboardKind) {
  // A repeated call must not restart the slide of a keyboard that is already shown.
  if (!_isKeyboardShown) _keyboardShownAt = CurrentClock().FrameStartedAt();
  _isKeyboardShown = true;
}

void SimulatedScreen::HideKeyboard() { _isKeyboardShown = false; }

float SimulatedScreen::KeyboardHeight() const {
  if (!_isKeyboardShown) return 0;
  const double visibleKeyboardRatio = (CurrentClock().FrameStartedAt() - _keyboardShownAt) / KEYBOARD_SLIDE_SECONDS;
  const float fullKeyboardHeight = _chosenKeyboardHeight.value_or(
      Size().y * (IsLandscape(Orientation()) ? LANDSCAPE_KEYBOARD_RATIO : PORTRAIT_KEYBOARD_RATIO));
  // The clamp ends the slide at full height. With 1140 pixels in portrait the full height is 399,
  // and 0.125 seconds after the start it is 199.5.
  return fullKeyboardHeight * static_cast<float>(std::clamp(visibleKeyboardRatio, 0.0, 1.0));
}

void SimulatedTouches::AddTouch(int pointerId, TouchPhase phase, glm::vec2 position) {
  _pendingTouches.push_back({pointerId, phase, position, position});
}

void SimulatedTouches::BeginFrame() {
  const std::vector<Touch> touchesOfLastFrame = std::exchange(_currentTouches, {});
  std::vector<Touch> nextFrameTouches;
  for (Touch pendingTouch : _pendingTouches) {
    const auto hasSamePointerId = [&](const Touch& other) { return other.PointerId == pendingTouch.PointerId; };
    const auto currentTouch = std::find_if(_currentTouches.begin(), _currentTouches.end(), hasSamePointerId);
    const bool continuesMove = currentTouch != _currentTouches.end() && currentTouch->Phase == TouchPhase::Moved &&
                               pendingTouch.Phase == TouchPhase::Moved;
    if (continuesMove) {
      // PreviousPosition stays as it was, so the merged move covers the whole distance since the
      // last frame.
      currentTouch->Position = pendingTouch.Position;
    } else if (currentTouch != _currentTouches.end() ||
               std::any_of(nextFrameTouches.begin(), nextFrameTouches.end(), hasSamePointerId)) {
      // The frame already has another phase for this pointer, so this one waits. Began, Ended and
      // Began again of one pointer, all added at once, take three frames.
      nextFrameTouches.push_back(pendingTouch);
    } else {
      const auto touchOfLastFrame =
          std::find_if(touchesOfLastFrame.begin(), touchesOfLastFrame.end(), hasSamePointerId);
      // Began keeps its own position as the previous one. Otherwise a reused pointer id would seem
      // to jump from where its last touch was.
      if (touchOfLastFrame != touchesOfLastFrame.end() && pendingTouch.Phase != TouchPhase::Began)
        pendingTouch.PreviousPosition = touchOfLastFrame->Position;
      _currentTouches.push_back(pendingTouch);
    }
  }
  // A touch that has not changed since the last frame stays in the list, with the phase Still.
  for (const Touch& touchOfLastFrame : touchesOfLastFrame) {
    // An ended touch is listed for one frame and then drops out.
    const bool hasTouchEnded =
        touchOfLastFrame.Phase == TouchPhase::Ended || touchOfLastFrame.Phase == TouchPhase::Cancelled;
    const bool isInCurrentTouches =
        std::any_of(_currentTouches.begin(), _currentTouches.end(),
                    [&](const Touch& touch) { return touch.PointerId == touchOfLastFrame.PointerId; });
    if (!hasTouchEnded && !isInCurrentTouches)
      _currentTouches.push_back(
          {touchOfLastFrame.PointerId, TouchPhase::Still, touchOfLastFrame.Position, touchOfLastFrame.Position});
  }
  // Touches added later go behind those held back here. Keys and wheel steps are never held back.
  _pendingTouches = std::move(nextFrameTouches);
  _currentKeys = std::exchange(_pendingKeys, {});
  _currentWheelSteps = std::exchange(_pendingWheelSteps, 0);
}

}  // namespace plom
