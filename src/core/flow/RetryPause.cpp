#include "RetryPause.h"

#include "Clock.h"
#include "Phone.h"
#include "System.h"

namespace plom {
namespace {

constexpr double NETWORK_CHECK_INTERVAL_SECONDS = 1;

bool HasNetwork() { return CurrentPhone().System->IsNetworkReachable(); }

}  // namespace

Routine RetryPause::Wait() { return Wait(this); }

Routine RetryPause::Wait(RetryPause* pause) {
  const double pauseEndsAt = CurrentClock().FrameStartedAt() + pause->_nextPauseSeconds;
  pause->_nextPauseSeconds = std::min(2 * pause->_nextPauseSeconds, pause->_maxPauseSeconds);
  while (HasNetwork()) {
    const double remainingSeconds = pauseEndsAt - CurrentClock().FrameStartedAt();
    if (remainingSeconds <= 0) co_return;
    co_yield Seconds{std::min(remainingSeconds, NETWORK_CHECK_INTERVAL_SECONDS)};
  }
  while (!HasNetwork()) co_yield Seconds{NETWORK_CHECK_INTERVAL_SECONDS};
  pause->Reset();
}

}  // namespace plom
