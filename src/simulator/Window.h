// The phone's glass on the desk: a window, or a picture in memory when there is no display.
#pragma once

#include <memory>

#include "SimulatedScreen.h"
#include "SimulatedWalk.h"

struct SDL_Window;

namespace plom {

class Window {
 public:
  // Without a display, or when told so, it draws off-screen. Without any graphics the rest goes on; that is logged.
  Window(bool isHeadless, std::shared_ptr<SimulatedScreen> screen, std::shared_ptr<SimulatedTouches> touches,
         std::shared_ptr<SimulatedWalk> walk);
  ~Window();

  bool IsShown() const { return _isShown; }
  // Mouse and keyboard: the left button touches (with Ctrl a second finger mirrors it), the right one looks around, W A
  // S D walk, Q E lean the phone, R turns it. False when the window was closed.
  bool HandleEvents();
  void FitToScreen();
  void Show();

 private:
  void FitToDesk();
  void Walk();
  void Touch(TouchPhase phase, int x, int y);

  std::shared_ptr<SimulatedScreen> _screen;
  std::shared_ptr<SimulatedTouches> _touches;
  std::shared_ptr<SimulatedWalk> _walk;
  SDL_Window* _window = nullptr;
  void* _context = nullptr;
  bool _isShown = false;
  bool _isTouching = false, _hasMirror = false;
};

}  // namespace plom
