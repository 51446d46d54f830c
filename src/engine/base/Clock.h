// The only source of time: UTC, monotonic time, frame time, and sleeping on other threads. Tests and scripts replace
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

  // Blocks the calling thread until MonotonicSeconds() reaches this value. Returns false if a stop was requested.
  virtual bool SleepUntil(double monotonicSeconds, std::stop_token stop = {}) = 0;

  // Pauses a virtual clock while work runs in real time, such as a request. The pause ends when the returned token is
  // released, or after a time limit. Other clocks do not pause.
  virtual std::shared_ptr<void> PauseWhileBusy() = 0;

  // Called by the frame loop at the start of each frame. FrameStartedAt() and FrameDelta() change only in this call.
  void BeginFrame();
  double FrameStartedAt() const { return _frameSeconds; }  // MonotonicSeconds() at the start of the frame
  double FrameDelta() const { return _frameDelta; }        // seconds since the previous frame, at most 1/3

 private:
  double _frameSeconds = 0;
  double _frameDelta = 0;
  bool _hadFirstFrame = false;
};

// The clock that all code uses. It is the system's clock until another one is set.
Clock& CurrentClock();
void SetCurrentClock(std::shared_ptr<Clock> clock);  // null restores the system's clock

// A clock that moves only when Advance() is called, and not while PauseWhileBusy() pauses it.
class VirtualClock : public Clock {
 public:
  // maxClockPauseSeconds limits each pause, in real time. On a busy machine, pauses may last longer. 0 disables pauses,
  // for tests of timeouts.
  explicit VirtualClock(UtcTime start, double maxClockPauseSeconds = 2);

  // Advances the time and returns the seconds advanced. Returns 0 if the clock is still paused after 1 ms.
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
