// Timeouts that pause while the application is in the background.
#pragma once

#include "Component.h"

namespace plom {

// Calls the function after each second in the foreground, with the number of seconds since the start. Stops when the
// returned token or the host is destroyed.
[[nodiscard]] std::shared_ptr<void> CountForegroundSeconds(Component& host, std::function<void(int seconds)> callback);

// A timeout that starts when this object is created. One object can limit the total time of several requests.
class ForegroundTimeout {
 public:
  ForegroundTimeout(Component& host, int seconds);
  bool IsOver() const { return *_secondsLeft <= 0; }

 private:
  std::shared_ptr<int> _secondsLeft;
  std::shared_ptr<void> _everySecondTimer;
};

}  // namespace plom
