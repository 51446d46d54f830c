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
    const double dueAt = CurrentClock().MonotonicSeconds() + delaySeconds;
    PostToMainThreadWhen([dueAt] { return CurrentClock().MonotonicSeconds() >= dueAt; },
                         _callbackGate.Wrap(std::move(callback)));
  }
  void Stop() { _callbackGate.Close(); }

 private:
  CallbackGate _callbackGate;
};

}  // namespace plom
