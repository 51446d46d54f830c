#include "PollingGnssProvider.h"

#include "Clock.h"
#include "Constants.h"
#include "RoutineResult.h"
#include "ThrowIfEmpty.h"

namespace plom {

PollingGnssProvider::PollingGnssProvider(Component* host, LogPtr log) : _log(std::move(log)), _host(host) {
  ThrowIfEmpty(host, "host");
}

void PollingGnssProvider::StartPolling(GnssDataCallback dataReceivedCallback) {
  StopPolling();
  _pollingRoutine =
      _host->StartRoutine(RepeatEvery(Constants::DATA_SEND_INTERVAL_SECONDS, this, std::move(dataReceivedCallback)));
}

// Reads a fix at each interval, and passes it to the callback. The callback may stop and destroy the provider. So the
// provider must not be used between the callback and the next co_yield.
Routine PollingGnssProvider::RepeatEvery(double seconds, PollingGnssProvider* provider,
                                         GnssDataCallback dataReceivedCallback) {
  double nextReadingAt = CurrentClock().FrameStartedAt();
  while (true) {
    const double now = CurrentClock().FrameStartedAt();
    nextReadingAt = std::max(nextReadingAt + seconds, now);  // at regular intervals, or at once after a slow reading
    co_yield Seconds{nextReadingAt - now};
    GnssData fix;
    try {
      RoutineOf<GnssData> fixRoutine = provider->GetGnssData();
      while (ResumeRoutine(fixRoutine)) co_yield fixRoutine.LastValue();
      fix = ResultOf(fixRoutine);
    } catch (const std::exception& error) {
      provider->_log->LogTraceFormat("The position could not be read from this provider: {0}.", error.what());
    }
    dataReceivedCallback(fix);
  }
}

}  // namespace plom
