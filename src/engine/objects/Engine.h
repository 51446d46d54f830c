// The scene and the loop that drives it. There is one at a time.
#pragma once

#include <functional>
#include <memory>

#include "SceneObject.h"

namespace plom {

// Where the rest of the engine and the phone take their turns in a frame.
struct FrameHandlers {
  std::function<void()> ReadPhone;      // camera pose, sensors
  std::function<void()> HandleInput;    // touches, pointer focus
  std::function<void()> LayOutAndDraw;  // nothing when there is nothing to draw on
};

class World;

class Engine {
 public:
  Engine();
  ~Engine();  // destroys every object, last to first

  static Engine& Current();

  void SetFrameHandlers(FrameHandlers handlers) { _handlers = std::move(handlers); }

  // One frame: phone, what other threads have posted, routines, input, first-frame hooks, every-frame hooks, timers,
  // first-frame hooks of what has appeared since, end-of-frame hooks, deferred destroys, layout and drawing, routines
  // that wait for the end of the frame.
  void RunFrame();

  void NotifyPause(bool isPaused);
  // Since the application began, or was seen again: until then nothing arrived that the phone measures.
  double SecondsInForeground() const;
  void NotifyFocus(bool hasFocus);
  void NotifyQuit();

 private:
  FrameHandlers _handlers;
  double _awakeSince;  // monotonic seconds
  std::unique_ptr<World> _world;
};

}  // namespace plom
