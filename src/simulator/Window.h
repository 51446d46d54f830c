// The phone's screen on the computer: a window, or an image in memory if there is no display.
#pragma once

#include <memory>

#include "SimulatedScreen.h"
#include "SimulatedWalk.h"

struct SDL_Window;

namespace plom {

class Window {
 public:
  // Draws off-screen if isHeadless is set or there is no display. If this computer cannot draw at all, this is logged,
  // and everything else works.
  Window(bool isHeadless, std::shared_ptr<SimulatedScreen> screen, std::shared_ptr<SimulatedTouches> touches,
         std::shared_ptr<SimulatedWalk> walk);
  ~Window();

  bool IsShown() const { return _isShown; }
  // Handles mouse and keyboard. The left button touches the screen, and with Ctrl, a second touch mirrors the first
  // one. The right button turns the camera. W A S D walk, Q E tilt the phone, and R rotates it. Returns false if the
  // window was closed.
  bool HandleEvents();
  void ResizeToPhoneScreen();
  void ShowFrame();

 private:
  void ShrinkPhoneToDisplay();
  void MovePhoneWithKeys();
  void AddMouseTouch(TouchPhase phase, int x, int y);

  std::shared_ptr<SimulatedScreen> _screen;
  std::shared_ptr<SimulatedTouches> _touches;
  std::shared_ptr<SimulatedWalk> _walk;
  SDL_Window* _window = nullptr;
  void* _graphicsContext = nullptr;
  bool _isShown = false;
  bool _isMouseTouching = false, _hasMirroredTouch = false;
};

}  // namespace plom
