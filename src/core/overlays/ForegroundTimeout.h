// For how long a user waits. While the application rests, he does not.
#pragma once

#include "Component.h"

namespace plom {

// Calls back after each second of waiting, with their number, until the token or the host goes.
[[nodiscard]] std::shared_ptr<void> CountForegroundSeconds(Component& host, std::function<void(int seconds)> callback);

// What a user has of it for one thing, however many answers that takes.
class ForegroundTimeout {
 public:
  ForegroundTimeout(Component& host, int seconds);
  bool IsOver() const { return *_secondsLeft <= 0; }

 private:
  std::shared_ptr<int> _secondsLeft;
  std::shared_ptr<void> _counting;
};

}  // namespace plom
