// The one source of time: UTC, a monotonic count, the frame's time, and waits on other threads.
#pragma once

#include <memory>
#include <stop_token>

#include "DateTime.h"

namespace plom {

class Clock {
 public:
  virtual ~Clock() = default;

  virtual UtcTime UtcNow() const = 0;
  // Measure intervals with it: it never jumps back. It may stand still while the phone sleeps: see Moment.h.
  virtual double MonotonicSeconds() const = 0;

  // Blocks the calling thread until the clock reaches that monotonic time. False when stopped before.
  virtual bool SleepUntil(double monotonicSeconds, std::stop_token stop = {}) = 0;

  // Keeps a virtual clock from running on while work is under way in real time. Ends with the returned token.
  virtual std::shared_ptr<void> PauseWhileBusy() = 0;

  // The frame loop calls this once at each frame's start; the two below stay the same until the next frame.
  void BeginFrame();
  double FrameSeconds() const { return _frameSeconds; }  // monotonic
  double FrameDelta() const { return _frameDelta; }      // seconds since the frame before, at most 1/3 s

 private:
  double _frameSeconds = 0;
  double _frameDelta = 0;
  bool _hasBegun = false;
};

// The clock everything reads. Until one is set it is the machine's own.
Clock& CurrentClock();
void SetCurrentClock(std::shared_ptr<Clock> clock);  // none: back to the machine's own

// Stands still but for Advance, and then only while nothing holds it.
class VirtualClock : public Clock {
 public:
  // A request or job holds the clock for at most maxClockPauseSeconds of real time; tests of time-outs pass 0.
  explicit VirtualClock(UtcTime start, double maxClockPauseSeconds = 2);

  // Moves on and wakes sleepers; returns the seconds it moved, which is 0 while held (after a moment's real wait).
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
