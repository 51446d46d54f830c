#include "RetryPause.h"

#include "Clock.h"
#include "Phone.h"
#include "System.h"

namespace plom {
namespace {

constexpr double CHECK_SECONDS = 1;  // between checks of the network

bool HasNetwork() { return CurrentPhone().System->IsNetworkReachable(); }

}  // namespace

Routine RetryPause::Wait() { return Wait(this); }

Routine RetryPause::Wait(RetryPause* pause) {
  const double endSeconds = CurrentClock().FrameSeconds() + pause->_nextPauseSeconds;
  pause->_nextPauseSeconds = std::min(2 * pause->_nextPauseSeconds, pause->_maxPauseSeconds);
  while (HasNetwork()) {
    const double remainingSeconds = endSeconds - CurrentClock().FrameSeconds();
    if (remainingSeconds <= 0) co_return;
    co_yield Seconds{std::min(remainingSeconds, CHECK_SECONDS)};
  }
  while (!HasNetwork()) co_yield Seconds{CHECK_SECONDS};
  pause->Reset();
}

}  // namespace plom
