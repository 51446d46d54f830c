// Calls back once, on the main thread, unless it is stopped or destroyed before.
#pragma once

#include "CallbackGate.h"
#include "Clock.h"

namespace plom {

class OneShotTimer {
 public:
  // Restarts a running one.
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
