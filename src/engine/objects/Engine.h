// The scene and its frame loop. There is only one Engine at a time.
#pragma once

#include <functional>
#include <memory>

#include "SceneObject.h"

namespace plom {

// Functions that the engine calls in each frame, see RunFrame().
struct FrameHandlers {
  std::function<void()> ReadPhone;      // camera pose, sensors
  std::function<void()> HandleInput;    // touches, pointer focus
  std::function<void()> LayOutAndDraw;  // empty if there is no display
};

class World;

class Engine {
 public:
  Engine();
  ~Engine();  // destroys every object, last to first

  static Engine& Current();

  void SetFrameHandlers(FrameHandlers handlers) { _handlers = std::move(handlers); }

  // Runs one frame in this order: ReadPhone, posted actions, routines, HandleInput, OnFirstFrame, OnEveryFrame, timers,
  // OnFirstFrame of new components, OnEndOfFrame, deferred destruction, LayOutAndDraw, routines that wait for the end
  // of the frame.
  void RunFrame();

  void NotifyPause(bool isPaused);
  // Seconds since the application started or last returned to the foreground. Sensor data stops in the background.
  double SecondsInForeground() const;
  void NotifyFocus(bool hasFocus);
  void NotifyQuit();

 private:
  FrameHandlers _handlers;
  double _foregroundSince;  // monotonic seconds
  std::unique_ptr<World> _world;
};

}  // namespace plom
