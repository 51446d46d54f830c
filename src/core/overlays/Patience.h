// For how long a user waits. While the application rests, he does not.
#pragma once

#include "Component.h"

namespace plom {

// Calls back after each second of waiting, with their number, until the token or the host goes.
[[nodiscard]] std::shared_ptr<void> CountWaiting(Component& host, std::function<void(int seconds)> callback);

}  // namespace plom
