// A graphics context without a display, for tests and benchmarks. Programs that include this header must link SDL2.
#pragma once

#include <SDL.h>

#include <stdexcept>
#include <string>

#include "Graphics.h"

namespace plom {

class OffscreenContext {
 public:
  // Creates the context and starts graphics. Throws std::runtime_error if the machine does not support this.
  explicit OffscreenContext(int width = 320, int height = 240) {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    ThrowIfFailed(SDL_Init(SDL_INIT_VIDEO) == 0);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 24);
    SDL_GL_SetAttribute(SDL_GL_STENCIL_SIZE, 8);
    _window = SDL_CreateWindow("", 0, 0, width, height, SDL_WINDOW_OPENGL);
    ThrowIfFailed(_window);
    _context = SDL_GL_CreateContext(_window);
    ThrowIfFailed(_context);
    SetScreenSize(width, height);
    StartGraphics();
  }
  ~OffscreenContext() {
    StopGraphics();
    SDL_GL_DeleteContext(_context);
    SDL_DestroyWindow(_window);
    SDL_Quit();
  }
  // Replaces the context by a new one. This simulates phones, which may destroy the context of an application in the
  // background.
  void Renew() {
    SDL_GL_DeleteContext(_context);
    _context = SDL_GL_CreateContext(_window);
    ThrowIfFailed(_context);
    StartGraphics();
  }
  OffscreenContext(const OffscreenContext&) = delete;
  OffscreenContext& operator=(const OffscreenContext&) = delete;

 private:
  static void ThrowIfFailed(bool hasSucceeded) {
    if (!hasSucceeded)
      throw std::runtime_error(std::string("There is no off-screen graphics context: ") + SDL_GetError());
  }

  SDL_Window* _window = nullptr;
  SDL_GLContext _context = nullptr;
};

}  // namespace plom
