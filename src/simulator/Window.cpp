/*
 * Creates the window that stands for the phone's screen and turns SDL's mouse and keyboard events
 * into touches, typed text and movements of the simulated phone. The constructor settles on a
 * visible or an off-screen window, then starts the graphics in its OpenGL context; the destructor
 * undoes this in reverse. HandleEvents() first empties the event queue and then moves the phone by
 * the keys still held. Sizes pass both ways between the window and the shared SimulatedScreen: a
 * rotation resizes the window, and a resized window changes the screen.
 */
#include "Window.h"

#include <SDL.h>

#include "Clock.h"
#include "EngineLog.h"
#include "Graphics.h"

namespace plom {
namespace {

constexpr float WALKING_SPEED = 1.4f;                             // metres per second
constexpr float TURNING_SPEED = 0.2f;                             // degrees per pixel
constexpr float TILTING_SPEED = 30;                               // degrees per second
constexpr float MIN_PITCH = -80, MAX_PITCH = 130, MAX_ROLL = 90;  // degrees
constexpr int ANTIALIASING_SAMPLES = 4;                           // per pixel

// Printable keys give None, because their characters arrive separately as SDL_TEXTINPUT. Passing
// them on from here too would type them twice.
KeyInput::Key ToSpecialKey(SDL_Keycode key) {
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

// Returns false if there is no display. Without this check, SDL would draw into memory and report a window.
bool OpenDisplay() {
  if (!std::getenv("DISPLAY") && !std::getenv("WAYLAND_DISPLAY")) return false;
  if (SDL_Init(SDL_INIT_VIDEO) != 0) return false;
  // SDL may also have chosen its memory driver by itself. It is shut down again here, so that the
  // constructor can start it anew as off-screen.
  if (std::string_view(SDL_GetCurrentVideoDriver()) != "offscreen") return true;
  SDL_Quit();
  return false;
}

SDL_Window* OpenWindow(glm::ivec2 size) {
  return SDL_CreateWindow("Plom", SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, size.x, size.y,
                          SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE);
}

// Four steps lead through all orientations and back to Portrait.
ScreenOrientation RotateBy90(ScreenOrientation from) {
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
  // SDL reads this hint while it starts, so it must be set before OpenDisplay() or SDL_Init().
  SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");  // Ctrl-C ends the program, with or without a window
  _isShown = !isHeadless && OpenDisplay();
  if (!_isShown) {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    if (SDL_Init(SDL_INIT_VIDEO) != 0) {
      WriteLog(LogKind::Warning, "Nothing is drawn: " + std::string(SDL_GetError()) + ".");
      return;
    }
  }
  // These attributes apply to windows and contexts created later, so they must precede
  // OpenWindow().
  SDL_SetHint(SDL_HINT_OPENGL_ES_DRIVER, "1");
  SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
  SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
  SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 24);
  SDL_GL_SetAttribute(SDL_GL_STENCIL_SIZE, 8);
  // This needs SDL's video system to be running, and must come before the loop, which takes the
  // window's size from the screen.
  if (_isShown) ShrinkPhoneToDisplay();
  // The sample count is fixed when a window is created. So a failed attempt with 4 samples
  // destroys its window, and the second attempt opens a new one with 0.
  for (const int samplesPerPixel : {ANTIALIASING_SAMPLES, 0}) {  // not every computer supports antialiasing
    SDL_GL_SetAttribute(SDL_GL_MULTISAMPLEBUFFERS, samplesPerPixel > 0);
    SDL_GL_SetAttribute(SDL_GL_MULTISAMPLESAMPLES, samplesPerPixel);
    _window = OpenWindow(_screen->Size());
    _graphicsContext = _window ? SDL_GL_CreateContext(_window) : nullptr;
    if (_graphicsContext) break;
    if (_window) SDL_DestroyWindow(_window);
    _window = nullptr;
  }
  try {
    // A missing context takes the same path as a failure of StartGraphics(): one warning, and the
    // program goes on with IsShown() false.
    if (!_graphicsContext) throw std::runtime_error(SDL_GetError());
    StartGraphics();
  } catch (const std::runtime_error& error) {
    WriteLog(LogKind::Warning, std::string("Nothing is drawn: ") + error.what());
    _isShown = false;
  }
}

Window::~Window() {
  // The graphics stop while their context still exists, then the context goes before its window.
  // This also runs if the constructor gave up early, hence the checks for null.
  StopGraphics();
  if (_graphicsContext) SDL_GL_DeleteContext(_graphicsContext);
  if (_window) SDL_DestroyWindow(_window);
  SDL_Quit();
}

// If the phone is taller than the display, makes it smaller. Otherwise its lower buttons would be invisible.
void Window::ShrinkPhoneToDisplay() {
  constexpr float TITLE_BAR_HEIGHT = 40;  // pixels
  SDL_Rect displayBounds;
  if (SDL_GetDisplayUsableBounds(0, &displayBounds) != 0) return;
  const glm::vec2 screenSize = _screen->Size();
  // With 1040 usable pixels and a phone 2000 pixels high, the ratio is (1040 - 40) / 2000 = 0.5,
  // and both sides are halved to keep the proportions. A ratio of 1 or more means that the phone
  // fits. The ratio is not positive if the display is no higher than the title bar; the size then
  // stays as it is.
  const float shrinkRatio = (static_cast<float>(displayBounds.h) - TITLE_BAR_HEIGHT) / screenSize.y;
  if (shrinkRatio > 0 && shrinkRatio < 1) _screen->SetPortraitSize(glm::floor(screenSize * shrinkRatio));
}

void Window::ResizeToPhoneScreen() {
  const glm::ivec2 screenSize = _screen->Size();
  // Without a context, the sizes count as equal and the method returns without touching a window.
  glm::ivec2 currentWindowSize = screenSize;
  if (_graphicsContext) SDL_GetWindowSize(_window, &currentWindowSize.x, &currentWindowSize.y);
  if (currentWindowSize == screenSize) return;
  if (_isShown) {
    SDL_SetWindowSize(_window, screenSize.x, screenSize.y);
    // Centres the window: after a rotation, it could be partly outside the display.
    SDL_SetWindowPosition(_window, SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED);
    return;
  }
  // Replaces the off-screen window, because its size cannot change. A window that is large enough for both orientations
  // would need twice the memory, and more time to start.
  SDL_Window* newWindow = OpenWindow(screenSize);
  // The context moves to the new window before the old one is destroyed, so the textures and
  // buffers in it survive the change.
  if (!newWindow || SDL_GL_MakeCurrent(newWindow, _graphicsContext) != 0) throw std::runtime_error(SDL_GetError());
  SDL_DestroyWindow(std::exchange(_window, newWindow));
}

void Window::AddMouseTouch(TouchPhase phase, int x, int y) {
  const glm::vec2 screenSize = _screen->Size();
  // SDL counts y from the top, touches count it from the bottom: on a screen 800 high, y = 100
  // becomes 700.
  const glm::vec2 position(x, screenSize.y - static_cast<float>(y));
  _touches->AddTouch(0, phase, position);
  // Ctrl is read only when the touch begins. Releasing it during the gesture therefore still moves
  // and ends the second touch along with the first. That touch is the first one's reflection
  // through the screen's centre, which suits pinching and turning.
  if (phase == TouchPhase::Began) _hasMirroredTouch = SDL_GetModState() & KMOD_CTRL;
  if (_hasMirroredTouch) _touches->AddTouch(1, phase, screenSize - position);
}

bool Window::HandleEvents() {
  if (!_isShown) return true;
  SDL_Event event;
  while (SDL_PollEvent(&event)) {
    switch (event.type) {
      case SDL_QUIT: return false;
      case SDL_MOUSEBUTTONDOWN:
        if (event.button.button != SDL_BUTTON_LEFT) break;
        _isMouseTouching = true;
        AddMouseTouch(TouchPhase::Began, event.button.x, event.button.y);
        break;
      case SDL_MOUSEBUTTONUP:
        // A release counts only if its press was seen here, so that no touch ends without having
        // begun. The exchange also clears the flag for the next press.
        if (event.button.button != SDL_BUTTON_LEFT || !std::exchange(_isMouseTouching, false)) break;
        AddMouseTouch(TouchPhase::Ended, event.button.x, event.button.y);
        break;
      case SDL_MOUSEMOTION:
        if (_isMouseTouching) AddMouseTouch(TouchPhase::Moved, event.motion.x, event.motion.y);
        if (event.motion.state & SDL_BUTTON_RMASK) {
          // Dragging 50 pixels to the right adds 50 * 0.2 = 10 degrees to the heading, which has
          // no limit here. Dragging down raises the pitch, up to MAX_PITCH.
          TruePose phonePose = _walk->CurrentSteadyPose();
          phonePose.HeadingDegrees += static_cast<float>(event.motion.xrel) * TURNING_SPEED;
          phonePose.PitchDegrees = std::clamp(
              phonePose.PitchDegrees + static_cast<float>(event.motion.yrel) * TURNING_SPEED, MIN_PITCH, MAX_PITCH);
          _walk->PlacePhone(phonePose);
        }
        break;
      case SDL_MOUSEWHEEL: _touches->TurnWheel(event.wheel.preciseY); break;
      case SDL_TEXTINPUT:
        if (_screen->IsKeyboardShown()) _touches->Type({.Text = event.text.text});
        break;
      case SDL_KEYDOWN:
        if (_screen->IsKeyboardShown()) {
          if (const auto key = ToSpecialKey(event.key.keysym.sym); key != KeyInput::Key::None)
            _touches->Type({.Special = key});
        } else if (event.key.keysym.scancode == SDL_SCANCODE_R && !event.key.repeat) {
          // R is recognised by its place on the keyboard, whatever the layout. Repeated events are
          // ignored, so holding the key rotates the phone once.
          _screen->SetHeldOrientation(RotateBy90(_screen->HeldOrientation()));
          ResizeToPhoneScreen();
        }
        break;
      case SDL_WINDOWEVENT:
        if (event.window.event == SDL_WINDOWEVENT_SIZE_CHANGED) {
          // Resizing after a rotation also causes this event, but then the sizes already agree and
          // nothing changes. Otherwise the size is stored as for portrait: a landscape window of
          // 1600 x 900 gives 900 x 1600.
          const glm::vec2 windowSize(event.window.data1, event.window.data2);
          const bool isLandscape = _screen->Size().x > _screen->Size().y;
          if (windowSize != _screen->Size())
            _screen->SetPortraitSize(isLandscape ? glm::vec2(windowSize.y, windowSize.x) : windowSize);
        }
        break;
      default: break;
    }
  }
  // SDL_GetKeyboardState() reflects the events processed so far, so this follows the loop.
  MovePhoneWithKeys();
  return true;
}

void Window::MovePhoneWithKeys() {
  if (_screen->IsKeyboardShown()) return;
  const Uint8* keyStates = SDL_GetKeyboardState(nullptr);
  // Each key state is 0 or 1, so opposite keys cancel each other out.
  const Vector3 walkDirection(keyStates[SDL_SCANCODE_D] - keyStates[SDL_SCANCODE_A], 0,
                              keyStates[SDL_SCANCODE_W] - keyStates[SDL_SCANCODE_S]);
  const int tiltDirection = keyStates[SDL_SCANCODE_Q] - keyStates[SDL_SCANCODE_E];
  if (walkDirection == Vector3(0) && tiltDirection == 0) return;
  TruePose phonePose = _walk->CurrentSteadyPose();
  const auto frameSeconds = static_cast<float>(CurrentClock().FrameDelta());
  // The direction can be zero here if the phone is only tilted, and normalizing it would give NaN.
  // Normalizing keeps diagonal walking at 1.4 metres per second. Only the heading turns the
  // direction, so looking up or down does not lift the phone off its height.
  if (walkDirection != Vector3(0))
    phonePose.Position +=
        FromEuler({0, phonePose.HeadingDegrees, 0}) * glm::normalize(walkDirection) * WALKING_SPEED * frameSeconds;
  phonePose.RollDegrees = std::clamp(
      phonePose.RollDegrees + static_cast<float>(tiltDirection) * TILTING_SPEED * frameSeconds, -MAX_ROLL, MAX_ROLL);
  _walk->PlacePhone(phonePose);
}

void Window::ShowFrame() {
  if (_isShown) SDL_GL_SwapWindow(_window);
}

}  // namespace plom
