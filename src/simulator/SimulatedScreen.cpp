#include "SimulatedScreen.h"

#include "Clock.h"
#include "Graphics.h"

namespace plom {
namespace {

constexpr double KEYBOARD_SLIDE_SECONDS = 0.25;
constexpr float KEYBOARD_SHARE = 0.35f, LYING_KEYBOARD_SHARE = 0.5f;  // of the screen's height

bool IsLying(ScreenOrientation orientation) {
  return orientation == ScreenOrientation::LandscapeLeft || orientation == ScreenOrientation::LandscapeRight;
}

}  // namespace

SimulatedScreen::SimulatedScreen(const Scenario& scenario) {
  if (const FileLine* screen = scenario.Line("screen")) {
    _upright = {screen->Number(0, "a width in pixels"), screen->Number(1, "a height in pixels")};
    _density = static_cast<float>(screen->NumberOr(2, _density, "a density"));
    if (_upright.x < 1 || _upright.y < 1 || _density <= 0) screen->Fail("expected numbers above 0.");
  }
  Apply();
}

glm::vec2 SimulatedScreen::Size() const {
  return IsLying(Orientation()) ? glm::vec2(_upright.y, _upright.x) : _upright;
}

PixelRectangle SimulatedScreen::SafeArea() const {
  const glm::vec2 size = Size();
  const float notch = StatusBarHeight();
  switch (Orientation()) {
    case ScreenOrientation::Portrait: return {0, 0, size.x, size.y - notch};
    case ScreenOrientation::UpsideDown: return {0, notch, size.x, size.y - notch};
    case ScreenOrientation::LandscapeLeft: return {notch, 0, size.x - notch, size.y};
    case ScreenOrientation::LandscapeRight: return {0, 0, size.x - notch, size.y};
  }
  return {};
}

PixelRectangle SimulatedScreen::VisibleFrame() const {
  const glm::vec2 size = Size();
  const float bottom = std::max(KeyboardHeight(), NavigationBarHeight());
  return {0, bottom, size.x, size.y - bottom - StatusBarHeight()};
}

void SimulatedScreen::LockOrientation(ScreenOrientation orientation) {
  _locked = orientation;
  Apply();
}

void SimulatedScreen::AllowEveryOrientation() {
  _locked.reset();
  Apply();
}

void SimulatedScreen::Hold(ScreenOrientation orientation) {
  _held = orientation;
  Apply();
}

void SimulatedScreen::SetUprightSize(glm::vec2 pixels) {
  _density *= pixels.x / _upright.x;
  _upright = pixels;
  Apply();
}

void SimulatedScreen::Apply() const { SetScreenSize(static_cast<int>(Size().x), static_cast<int>(Size().y)); }

void SimulatedScreen::ShowKeyboard(KeyboardKind) {
  if (!_isKeyboardShown) _keyboardSince = CurrentClock().FrameSeconds();
  _isKeyboardShown = true;
}

void SimulatedScreen::HideKeyboard() { _isKeyboardShown = false; }

float SimulatedScreen::KeyboardHeight() const {
  if (!_isKeyboardShown) return 0;
  const double shown = (CurrentClock().FrameSeconds() - _keyboardSince) / KEYBOARD_SLIDE_SECONDS;
  const float height =
      _keyboardHeight.value_or(Size().y * (IsLying(Orientation()) ? LYING_KEYBOARD_SHARE : KEYBOARD_SHARE));
  return height * static_cast<float>(std::clamp(shown, 0.0, 1.0));
}

void SimulatedTouches::Put(int finger, TouchPhase phase, glm::vec2 position) {
  _waiting.push_back({finger, phase, position, position});
}

void SimulatedTouches::BeginFrame() {
  const std::vector<Touch> before = std::exchange(_now, {});
  std::vector<Touch> later;
  for (Touch touch : _waiting) {
    const auto isSame = [&](const Touch& other) { return other.PointerId == touch.PointerId; };
    const auto now = std::find_if(_now.begin(), _now.end(), isSame);
    const bool hasMovedOn = now != _now.end() && now->Phase == TouchPhase::Moved && touch.Phase == TouchPhase::Moved;
    if (hasMovedOn) {
      now->Position = touch.Position;
    } else if (now != _now.end() || std::any_of(later.begin(), later.end(), isSame)) {
      later.push_back(touch);
    } else {
      const auto last = std::find_if(before.begin(), before.end(), isSame);
      if (last != before.end() && touch.Phase != TouchPhase::Began) touch.Previous = last->Position;
      _now.push_back(touch);
    }
  }
  // A finger that rests stays in the list.
  for (const Touch& last : before) {
    const bool isGone = last.Phase == TouchPhase::Ended || last.Phase == TouchPhase::Cancelled;
    const bool isListed =
        std::any_of(_now.begin(), _now.end(), [&](const Touch& touch) { return touch.PointerId == last.PointerId; });
    if (!isGone && !isListed) _now.push_back({last.PointerId, TouchPhase::Still, last.Position, last.Position});
  }
  _waiting = std::move(later);
  _keysNow = std::exchange(_keys, {});
  _wheelNow = std::exchange(_wheel, 0);
}

}  // namespace plom
