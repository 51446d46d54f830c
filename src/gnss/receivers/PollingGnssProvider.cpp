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
  _polling =
      _host->StartRoutine(RepeatEvery(Constants::DATA_SEND_INTERVAL_SECONDS, this, std::move(dataReceivedCallback)));
}

// The callback may stop the provider: from there to the next wait the provider is left alone.
Routine PollingGnssProvider::RepeatEvery(double seconds, PollingGnssProvider* provider,
                                         GnssDataCallback dataReceivedCallback) {
  double due = CurrentClock().FrameSeconds();
  while (true) {
    const double now = CurrentClock().FrameSeconds();
    due = std::max(due + seconds, now);  // on the beat, whatever a reading or a slow frame takes
    co_yield Seconds{due - now};
    GnssData fix;
    try {
      RoutineOf<GnssData> reading = provider->GetGnssData();
      while (IsWaiting(reading)) co_yield reading.Current();
      fix = ResultOf(reading);
    } catch (const std::exception& error) {
      provider->_log->LogTraceFormat("The position could not be read from this provider: {0}.", error.what());
    }
    dataReceivedCallback(fix);
  }
}

}  // namespace plom
