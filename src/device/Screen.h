// The screen, touches and keys. Units are pixels, and the origin is at the bottom left.
#pragma once

#include <string>
#include <vector>

#include <glm/glm.hpp>

#include "Event.h"

namespace plom {

enum class ScreenOrientation { Portrait, LandscapeLeft, LandscapeRight, UpsideDown };

struct PixelRectangle {
  float X = 0, Y = 0, Width = 0, Height = 0;
  bool operator==(const PixelRectangle&) const = default;
};

class IScreen {
 public:
  virtual ~IScreen() = default;
  virtual glm::vec2 Size() const = 0;  // changes with the orientation
  virtual PixelRectangle SafeArea() const = 0;
  virtual float DotsPerInch() const = 0;
  virtual float Density() const = 0;  // 1 at 160 dots per inch
  virtual float StatusBarHeight() const = 0;
  virtual float NavigationBarHeight() const = 0;
  // Returns the part of the screen that is not covered by the keyboard, the status bar and the navigation bar.
  virtual PixelRectangle UncoveredArea() const = 0;

  virtual ScreenOrientation Orientation() const = 0;
  // Returns how the user holds the phone. Orientation() returns the same, unless the application has locked the
  // orientation.
  virtual ScreenOrientation HeldOrientation() const = 0;
  virtual void LockOrientation(ScreenOrientation orientation) = 0;
  virtual void AllowEveryOrientation() = 0;

  // The soft keyboard. In landscape, it must not cover the whole screen. ITouches::Keys() returns the typed text.
  enum class KeyboardKind { Text, Number, Decimal, Email, Url };  // numbers can be negative. Each kind has an Enter key
  virtual void ShowKeyboard(KeyboardKind kind) = 0;
  virtual void HideKeyboard() = 0;
  // If the user or a phone call closes the keyboard, ITouches::Keys() contains a Key::Back.
  virtual bool IsKeyboardShown() const = 0;
  virtual float KeyboardHeight() const = 0;  // 0 if hidden. May be 0 for a floating or hardware keyboard
};

enum class TouchPhase { Began, Moved, Still, Ended, Cancelled };

struct Touch {
  int PointerId = 0;
  TouchPhase Phase = TouchPhase::Began;
  glm::vec2 Position{0};
  glm::vec2 PreviousPosition{0};
};

struct KeyInput {
  std::string Text;  // UTF-8. If the keyboard corrects a word, Backspaces come first, then the new text
  enum class Key { None, Backspace, Delete, Left, Right, Home, End, Enter, Escape, Back } Special = Key::None;
};

class ITouches {
 public:
  virtual ~ITouches() = default;
  // Return the touches and keys of this frame. A touch completes the word that the keyboard is still composing.
  virtual const std::vector<Touch>& Touches() const = 0;
  virtual const std::vector<KeyInput>& Keys() const = 0;
  virtual float WheelSteps() const = 0;  // steps of the mouse wheel, on a desktop
};

}  // namespace plom
