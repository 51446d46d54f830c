// The application's clock: UTC, monotonic time, frame time, and sleeping on other threads. Tests and scripts replace
// the system's clock by a virtual one.
#pragma once

#include <memory>
#include <stop_token>

#include "DateTime.h"

namespace plom {

class Clock {
 public:
  virtual ~Clock() = default;

  virtual UtcTime UtcNow() const = 0;
  // Seconds of a clock that never goes back, for measuring intervals. It may stop while the phone sleeps: see Moment.h.
  virtual double MonotonicSeconds() const = 0;

  // Blocks the calling thread until MonotonicSeconds() reaches this value or a stop is requested. Returns false if a
  // stop was requested.
  virtual bool SleepUntil(double monotonicSeconds, std::stop_token stop = {}) = 0;

  // Pauses a virtual clock while work runs in real time, such as a request. The pause ends when the returned token is
  // released, or after a time limit. Other clocks do not pause.
  virtual std::shared_ptr<void> PauseWhileBusy() = 0;

  // Called by the frame loop at the start of each frame. FrameStartedAt() and FrameDelta() change only in this call.
  void BeginFrame();
  double FrameStartedAt() const { return _frameStartedAt; }  // MonotonicSeconds() at the start of the frame
  double FrameDelta() const { return _frameDelta; }          // seconds since the previous frame, at most 1/3

 private:
  double _frameStartedAt = 0;
  double _frameDelta = 0;
  bool _hadFirstFrame = false;
};

// Returns the clock that SetCurrentClock() has set, else the system's clock.
Clock& CurrentClock();
void SetCurrentClock(std::shared_ptr<Clock> clock);  // null restores the system's clock

// A clock that only moves when Advance() is called.
class VirtualClock : public Clock {
 public:
  // maxClockPauseSeconds is the time limit of each pause, in real time. The limit is extended on a busy machine, where
  // jobs take longer. 0 disables pauses, for tests of timeouts.
  explicit VirtualClock(UtcTime start, double maxClockPauseSeconds = 2);

  // Advances the clock by these seconds and returns them. If the clock is paused, waits up to 1 ms for the end of the
  // pause. If the pause has not ended by then, returns 0 and does not advance the clock.
  double Advance(double seconds);

  UtcTime UtcNow() const override;
  double MonotonicSeconds() const override;
  bool SleepUntil(double monotonicSeconds, std::stop_token stop = {}) override;
  std::shared_ptr<void> PauseWhileBusy() override;

 private:
  struct State;
  std::shared_ptr<State> _state;
};

}  // namespace plom
