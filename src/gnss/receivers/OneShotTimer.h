// Calls a function once on the main thread, unless the timer is stopped or destroyed before.
#pragma once

#include "CallbackGate.h"
#include "Clock.h"

namespace plom {

class OneShotTimer {
 public:
  // Starts the timer, or restarts it if it is running.
  void Start(double delaySeconds, std::function<void()> callback) {
    Stop();
    const double due = CurrentClock().MonotonicSeconds() + delaySeconds;
    PostToMainThreadWhen([due] { return CurrentClock().MonotonicSeconds() >= due; }, _gate.Pass(std::move(callback)));
  }
  void Stop() { _gate.Close(); }

 private:
  CallbackGate _gate;
};

}  // namespace plom
