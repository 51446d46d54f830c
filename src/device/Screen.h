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
  // The part of the screen that the keyboard and the bars do not cover.
  virtual PixelRectangle VisibleFrame() const = 0;

  virtual ScreenOrientation Orientation() const = 0;
  // How the user holds the phone. The screen's orientation is the same, unless the application has locked it.
  virtual ScreenOrientation HeldOrientation() const = 0;
  virtual void LockOrientation(ScreenOrientation orientation) = 0;
  virtual void AllowEveryOrientation() = 0;

  // The soft keyboard. It must never cover the whole screen in landscape. Typed text arrives in ITouches::Keys().
  enum class KeyboardKind { Text, Number, Decimal, Email, Url };  // numbers can have a minus, and the last key is Enter
  virtual void ShowKeyboard(KeyboardKind kind) = 0;
  virtual void HideKeyboard() = 0;
  virtual bool IsKeyboardShown() const = 0;  // if the user or a phone call closes it, Keys() contains a Back
  virtual float KeyboardHeight() const = 0;  // 0 if it is hidden. May be 0 for a floating or hardware keyboard
};

enum class TouchPhase { Began, Moved, Still, Ended, Cancelled };

struct Touch {
  int PointerId = 0;
  TouchPhase Phase = TouchPhase::Began;
  glm::vec2 Position{0};
  glm::vec2 Previous{0};
};

struct KeyInput {
  std::string Text;  // UTF-8. If the keyboard corrects a word, Backspaces come first, then the new text
  enum class Key { None, Backspace, Delete, Left, Right, Home, End, Enter, Escape, Back } Special = Key::None;
};

class ITouches {
 public:
  virtual ~ITouches() = default;
  // The touches and keys of this frame. Each touch ends the word that the keyboard is composing.
  virtual const std::vector<Touch>& Touches() const = 0;
  virtual const std::vector<KeyInput>& Keys() const = 0;
  virtual float WheelSteps() const = 0;  // of the mouse, on a desktop
};

}  // namespace plom
