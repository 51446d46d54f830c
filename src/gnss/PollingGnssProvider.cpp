#include "PollingGnssProvider.h"

#include "Arguments.h"
#include "Constants.h"
#include "Task.h"

namespace plom {

PollingGnssProvider::PollingGnssProvider(Component* host, LogPtr log) : _log(std::move(log)), _host(host) {
  ExpectGiven(host, "host");
}

void PollingGnssProvider::StartPolling(GnssDataCallback dataReceivedCallback) {
  StopPolling();
  _polling = _host->StartRoutine(
      RepeatEvery(Constants::DATA_SEND_INTERVAL_SECONDS, this, std::move(dataReceivedCallback)));
}

// The callback may stop the provider: from there to the next wait the provider is left alone.
Routine PollingGnssProvider::RepeatEvery(double seconds, PollingGnssProvider* provider,
                                         GnssDataCallback dataReceivedCallback) {
  while (true) {
    co_yield Seconds{seconds};
    const auto reading = AsTask<GnssData>(provider->GetGnssData());
    co_yield reading.Run();
    if (reading.IsFaulted())
      provider->_log->LogTraceFormat("The position could not be read from this provider: {0}.",
                                     MessageOf(reading.Exception()));
    dataReceivedCallback(reading.IsFaulted() ? GnssData::InvalidData(0, 0) : reading.Result());
  }
}

}  // namespace plom
