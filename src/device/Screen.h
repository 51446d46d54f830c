// The screen and the fingers on it. Pixels, origin bottom left.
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
  // What the keyboard and the bars leave of the screen.
  virtual PixelRectangle VisibleFrame() const = 0;

  virtual ScreenOrientation Orientation() const = 0;
  // How the phone is held; the orientation follows it unless the application has locked it.
  virtual ScreenOrientation HeldOrientation() const = 0;
  virtual void LockOrientation(ScreenOrientation orientation) = 0;
  virtual void AllowEveryOrientation() = 0;

  // The soft keyboard. It never takes the whole screen of a lying phone. Its text arrives as typed text below.
  enum class KeyboardKind { Text, Number, Decimal, Email, Url };  // numbers have a minus; the last key is Enter
  virtual void ShowKeyboard(KeyboardKind kind) = 0;
  virtual void HideKeyboard() = 0;
  virtual bool IsKeyboardShown() const = 0;  // who closes it has typed Back, also if a call does
  virtual float KeyboardHeight() const = 0;  // 0 while hidden; may stay 0 with a floating or hardware keyboard
};

enum class TouchPhase { Began, Moved, Still, Ended, Cancelled };

struct Touch {
  int Finger = 0;
  TouchPhase Phase = TouchPhase::Began;
  glm::vec2 Position{0};
  glm::vec2 Previous{0};
};

struct KeyInput {
  std::string Text;  // UTF-8 typed; what the keyboard corrects or composes comes as Backspaces, then the new text
  enum class Key { None, Backspace, Delete, Left, Right, Home, End, Enter, Escape, Back } Special = Key::None;
};

class ITouches {
 public:
  virtual ~ITouches() = default;
  // This frame's fingers and keys. Each touch ends what the keyboard composes.
  virtual const std::vector<Touch>& Touches() const = 0;
  virtual const std::vector<KeyInput>& Keys() const = 0;
  virtual float WheelSteps() const = 0;  // a desktop's mouse wheel
};

}  // namespace plom
