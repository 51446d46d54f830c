// Base class of providers that request the newest position from their source ten times a second.
#pragma once

#include "IGnssProvider.h"
#include "ILog.h"
#include "Routine.h"

namespace plom {

class PollingGnssProvider : public IGnssProvider {
 public:
  ~PollingGnssProvider() override { StopPolling(); }

  // Yields the fix last.
  virtual RoutineOf<GnssData> GetGnssData() = 0;

 protected:
  PollingGnssProvider(Component* host, LogPtr log);

  // If a reading fails, the callback gets an invalid fix.
  void StartPolling(GnssDataCallback dataReceivedCallback);
  void StopPolling() { _pollingRoutine.Stop(); }

  const LogPtr _log;

 private:
  static Routine RepeatEvery(double seconds, PollingGnssProvider* provider, GnssDataCallback dataReceivedCallback);

  const Ref<Component> _host;
  RoutineHandle _pollingRoutine;
};

}  // namespace plom
