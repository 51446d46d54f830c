// Base class of providers that request the newest position from their source ten times a second.
#pragma once

#include "IGnssProvider.h"
#include "ILog.h"
#include "Routine.h"

namespace plom {

class PollingGnssProvider : public IGnssProvider {
 public:
  ~PollingGnssProvider() override { StopPolling(); }

  // Reads the newest position. The routine's result is the fix.
  virtual RoutineOf<GnssData> GetGnssData() = 0;

 protected:
  PollingGnssProvider(Component* host, LogPtr log);

  // Calls the callback with the fix of each reading. If a reading fails, the fix is invalid.
  void StartPolling(GnssDataCallback dataReceivedCallback);
  void StopPolling() { _pollingRoutine.Stop(); }

  const LogPtr _log;

 private:
  static Routine RepeatEvery(double seconds, PollingGnssProvider* provider, GnssDataCallback dataReceivedCallback);

  const Ref<Component> _host;
  RoutineHandle _pollingRoutine;
};

}  // namespace plom
