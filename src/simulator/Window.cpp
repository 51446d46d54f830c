#include "Window.h"

#include <SDL.h>

#include "Clock.h"
#include "EngineLog.h"
#include "Graphics.h"

namespace plom {
namespace {

constexpr float WALKING_SPEED = 1.4f;                                         // metres a second
constexpr float LOOKING_SPEED = 0.2f;                                         // degrees for each pixel
constexpr float LEANING_SPEED = 30;                                           // degrees a second
constexpr float HIGHEST_PITCH = -80, LOWEST_PITCH = 130, FARTHEST_ROLL = 90;  // degrees
constexpr int SMOOTH_SAMPLES = 4;  // for each pixel, at the edges of triangles

KeyInput::Key SpecialKey(SDL_Keycode key) {
  using Key = KeyInput::Key;
  switch (key) {
    case SDLK_BACKSPACE: return Key::Backspace;
    case SDLK_DELETE: return Key::Delete;
    case SDLK_LEFT: return Key::Left;
    case SDLK_RIGHT: return Key::Right;
    case SDLK_HOME: return Key::Home;
    case SDLK_END: return Key::End;
    case SDLK_RETURN: return Key::Enter;
    case SDLK_ESCAPE: return Key::Escape;
    default: return Key::None;
  }
}

// Left to itself, SDL draws into memory when it finds no display, and says it has a window.
bool OpenDisplay() {
  if (!std::getenv("DISPLAY") && !std::getenv("WAYLAND_DISPLAY")) return false;
  if (SDL_Init(SDL_INIT_VIDEO) != 0) return false;
  if (std::string_view(SDL_GetCurrentVideoDriver()) != "offscreen") return true;
  SDL_Quit();
  return false;
}

SDL_Window* OpenWindow(glm::ivec2 size) {
  return SDL_CreateWindow("Plom", SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, size.x, size.y,
                          SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE);
}

ScreenOrientation QuarterTurn(ScreenOrientation from) {
  switch (from) {
    case ScreenOrientation::Portrait: return ScreenOrientation::LandscapeLeft;
    case ScreenOrientation::LandscapeLeft: return ScreenOrientation::UpsideDown;
    case ScreenOrientation::UpsideDown: return ScreenOrientation::LandscapeRight;
    case ScreenOrientation::LandscapeRight: return ScreenOrientation::Portrait;
  }
  return from;
}

}  // namespace

Window::Window(bool isHeadless, std::shared_ptr<SimulatedScreen> screen, std::shared_ptr<SimulatedTouches> touches,
               std::shared_ptr<SimulatedWalk> walk)
    : _screen(std::move(screen)), _touches(std::move(touches)), _walk(std::move(walk)) {
  SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");  // Ctrl-C ends the program, with or without a window
  _isShown = !isHeadless && OpenDisplay();
  if (!_isShown) {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    if (SDL_Init(SDL_INIT_VIDEO) != 0) {
      WriteLog(LogKind::Warning, "Nothing is drawn: " + std::string(SDL_GetError()) + ".");
      return;
    }
  }
  SDL_SetHint(SDL_HINT_OPENGL_ES_DRIVER, "1");
  SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
  SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
  SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 24);
  SDL_GL_SetAttribute(SDL_GL_STENCIL_SIZE, 8);
  if (_isShown) FitToDesk();
  for (const int samples : {SMOOTH_SAMPLES, 0}) {  // not every machine smooths edges
    SDL_GL_SetAttribute(SDL_GL_MULTISAMPLEBUFFERS, samples > 0);
    SDL_GL_SetAttribute(SDL_GL_MULTISAMPLESAMPLES, samples);
    _window = OpenWindow(_screen->Size());
    _context = _window ? SDL_GL_CreateContext(_window) : nullptr;
    if (_context) break;
    if (_window) SDL_DestroyWindow(_window);
    _window = nullptr;
  }
  try {
    if (!_context) throw std::runtime_error(SDL_GetError());
    StartGraphics();
  } catch (const std::runtime_error& error) {
    WriteLog(LogKind::Warning, std::string("Nothing is drawn: ") + error.what());
    _isShown = false;
  }
}

Window::~Window() {
  StopGraphics();
  if (_context) SDL_GL_DeleteContext(_context);
  if (_window) SDL_DestroyWindow(_window);
  SDL_Quit();
}

// A phone taller than the desk would hide its lower buttons.
void Window::FitToDesk() {
  constexpr float TITLE_BAR = 40;  // pixels
  SDL_Rect desk;
  if (SDL_GetDisplayUsableBounds(0, &desk) != 0) return;
  const glm::vec2 size = _screen->Size();
  const float share = (static_cast<float>(desk.h) - TITLE_BAR) / size.y;
  if (share > 0 && share < 1) _screen->SetUprightSize(glm::floor(size * share));
}

void Window::FitToScreen() {
  const glm::ivec2 size = _screen->Size();
  glm::ivec2 old = size;
  if (_context) SDL_GetWindowSize(_window, &old.x, &old.y);
  if (old == size) return;
  if (_isShown) {
    SDL_SetWindowSize(_window, size.x, size.y);
    SDL_SetWindowPosition(_window, SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED);  // turned, it might leave the desk
    return;
  }
  // Off-screen a window keeps its size. One for both orientations would take twice the memory and time to start.
  SDL_Window* turned = OpenWindow(size);
  if (!turned || SDL_GL_MakeCurrent(turned, _context) != 0) throw std::runtime_error(SDL_GetError());
  SDL_DestroyWindow(std::exchange(_window, turned));
}

void Window::Touch(TouchPhase phase, int x, int y) {
  const glm::vec2 size = _screen->Size();
  const glm::vec2 place(x, size.y - static_cast<float>(y));
  _touches->Put(0, phase, place);
  if (phase == TouchPhase::Began) _hasMirror = SDL_GetModState() & KMOD_CTRL;
  if (_hasMirror) _touches->Put(1, phase, size - place);
}

bool Window::HandleEvents() {
  if (!_isShown) return true;
  SDL_Event event;
  while (SDL_PollEvent(&event)) {
    switch (event.type) {
      case SDL_QUIT: return false;
      case SDL_MOUSEBUTTONDOWN:
        if (event.button.button != SDL_BUTTON_LEFT) break;
        _isTouching = true;
        Touch(TouchPhase::Began, event.button.x, event.button.y);
        break;
      case SDL_MOUSEBUTTONUP:
        if (event.button.button != SDL_BUTTON_LEFT || !std::exchange(_isTouching, false)) break;
        Touch(TouchPhase::Ended, event.button.x, event.button.y);
        break;
      case SDL_MOUSEMOTION:
        if (_isTouching) Touch(TouchPhase::Moved, event.motion.x, event.motion.y);
        if (event.motion.state & SDL_BUTTON_RMASK) {
          TruePose pose = _walk->Held();
          pose.HeadingDegrees += static_cast<float>(event.motion.xrel) * LOOKING_SPEED;
          pose.PitchDegrees = std::clamp(pose.PitchDegrees + static_cast<float>(event.motion.yrel) * LOOKING_SPEED,
                                         HIGHEST_PITCH, LOWEST_PITCH);
          _walk->Place(pose);
        }
        break;
      case SDL_MOUSEWHEEL: _touches->Turn(event.wheel.preciseY); break;
      case SDL_TEXTINPUT:
        if (_screen->IsKeyboardShown()) _touches->Type({.Text = event.text.text});
        break;
      case SDL_KEYDOWN:
        if (_screen->IsKeyboardShown()) {
          if (const auto key = SpecialKey(event.key.keysym.sym); key != KeyInput::Key::None)
            _touches->Type({.Special = key});
        } else if (event.key.keysym.scancode == SDL_SCANCODE_R && !event.key.repeat) {
          _screen->Hold(QuarterTurn(_screen->HeldOrientation()));
          FitToScreen();
        }
        break;
      case SDL_WINDOWEVENT:
        if (event.window.event == SDL_WINDOWEVENT_SIZE_CHANGED) {
          const glm::vec2 size(event.window.data1, event.window.data2);
          const bool isLying = _screen->Size().x > _screen->Size().y;
          if (size != _screen->Size()) _screen->SetUprightSize(isLying ? glm::vec2(size.y, size.x) : size);
        }
        break;
      default: break;
    }
  }
  Walk();
  return true;
}

void Window::Walk() {
  if (_screen->IsKeyboardShown()) return;
  const Uint8* keys = SDL_GetKeyboardState(nullptr);
  const Vector3 way(keys[SDL_SCANCODE_D] - keys[SDL_SCANCODE_A], 0, keys[SDL_SCANCODE_W] - keys[SDL_SCANCODE_S]);
  const int lean = keys[SDL_SCANCODE_Q] - keys[SDL_SCANCODE_E];
  if (way == Vector3(0) && lean == 0) return;
  TruePose pose = _walk->Held();
  const auto seconds = static_cast<float>(CurrentClock().FrameDelta());
  if (way != Vector3(0))
    pose.Position += FromEuler({0, pose.HeadingDegrees, 0}) * glm::normalize(way) * WALKING_SPEED * seconds;
  pose.RollDegrees =
      std::clamp(pose.RollDegrees + static_cast<float>(lean) * LEANING_SPEED * seconds, -FARTHEST_ROLL, FARTHEST_ROLL);
  _walk->Place(pose);
}

void Window::Show() {
  if (_isShown) SDL_GL_SwapWindow(_window);
}

}  // namespace plom
