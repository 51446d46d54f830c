#include "RetryPause.h"

#include "Clock.h"
#include "Phone.h"
#include "System.h"

namespace plom {
namespace {

constexpr double LOOK_SECONDS = 1;  // between looks at the network

bool HasNetwork() { return CurrentPhone().System->IsNetworkReachable(); }

}  // namespace

Routine RetryPause::Wait() { return Wait(this); }

Routine RetryPause::Wait(RetryPause* pause) {
  const double end = CurrentClock().FrameSeconds() + pause->_next;
  pause->_next = std::min(2 * pause->_next, pause->_longest);
  while (HasNetwork()) {
    const double left = end - CurrentClock().FrameSeconds();
    if (left <= 0) co_return;
    co_yield Seconds{std::min(left, LOOK_SECONDS)};
  }
  while (!HasNetwork()) co_yield Seconds{LOOK_SECONDS};
  pause->Reset();
}

}  // namespace plom
