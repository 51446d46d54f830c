// The scene and its frame loop. There is only one Engine at a time.
#pragma once

#include <functional>
#include <memory>

#include "SceneObject.h"

namespace plom {

// Functions that the engine calls in each frame, see RunFrame().
struct FrameHandlers {
  std::function<void()> ReadPhone;      // camera pose, sensors
  std::function<void()> HandleInput;    // touches and gestures
  std::function<void()> LayOutAndDraw;  // empty if there is no display
};

class World;

class Engine {
 public:
  Engine();
  ~Engine();  // destroys all objects, starting with the last root object

  static Engine& Current();

  void SetFrameHandlers(FrameHandlers handlers) { _handlers = std::move(handlers); }

  // Runs one frame in this order: ReadPhone, posted actions, routines, HandleInput, OnFirstFrame, OnEveryFrame, timers,
  // OnFirstFrame of new components, OnEndOfFrame, deferred destruction, LayOutAndDraw, routines that wait for the end
  // of the frame.
  void RunFrame();

  void NotifyPause(bool isPaused);
  // Seconds since the application started or last returned to the foreground. Sensors send no data in the background,
  // so callers do not expect new data directly after the return.
  double SecondsInForeground() const;
  void NotifyFocus(bool hasFocus);
  void NotifyQuit();

 private:
  FrameHandlers _handlers;
  double _foregroundSince;  // monotonic seconds
  std::unique_ptr<World> _world;
};

}  // namespace plom
