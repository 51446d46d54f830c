// What providers share that ask their source for the newest place ten times a second.
#pragma once

#include "IGnssProvider.h"
#include "ILog.h"
#include "Routine.h"

namespace plom {

class PollingGnssProvider : public IGnssProvider {
 public:
  ~PollingGnssProvider() override { StopPolling(); }

  // One fix, as the last value that the routine yields.
  virtual RoutineOf<GnssData> GetGnssData() = 0;

 protected:
  PollingGnssProvider(Component* host, LogPtr log);

  // A reading that fails counts as an invalid fix.
  void StartPolling(GnssDataCallback dataReceivedCallback);
  void StopPolling() { _polling.Stop(); }

  const LogPtr _log;

 private:
  static Routine RepeatEvery(double seconds, PollingGnssProvider* provider, GnssDataCallback dataReceivedCallback);

  const Ref<Component> _host;
  RoutineHandle _polling;
};

}  // namespace plom
