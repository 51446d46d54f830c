// The one place where the rest of the application gets its fixes. Main thread only.
#pragma once

#include "Event.h"
#include "IGnssProvider.h"
#include "Routine.h"

namespace plom {

enum class GnssStatus { Disconnected, ConnectedInternal, ConnectedExternal };
PLOM_DESCRIBE_ENUM(GnssStatus, Disconnected, ConnectedInternal, ConnectedExternal)

using GnssStatusChangedEvent = Event<GnssStatus>;
using NewGnssDataEvent = Event<const GnssData&>;

class IGnssManager {
 public:
  virtual ~IGnssManager() = default;

  GnssStatusChangedEvent OnStatusChanged;
  NewGnssDataEvent OnNewGnss;  // valid fixes, at most ten a second

  virtual GnssStatus GetStatus() const = 0;
  // The newest valid fix, unless it was measured more than 14 s ago; without one an invalid fix at the company's
  // default place. The first call starts connecting.
  virtual GnssData ReadGnss() = 0;
  // The same as a routine that yields a GnssData last; it waits for a valid one, by default 7 s.
  virtual RoutineOf<GnssData> ReadGnssWithTimeout(int timeoutSeconds) = 0;
  virtual RoutineOf<GnssData> ReadGnssWithTimeout() = 0;
  // Takes effect with the next connection, which a running one makes way for within 7 s.
  virtual void ChangeGnssMode(GnssMode gnssMode, ExternalGnssProviderDetails externalGnssProviderDetails) = 0;
  virtual GnssDeviceInfo GetConnectedDevice() const = 0;  // "None" and "None" while there is none
  virtual GnssMode GetGnssMode() const = 0;               // in force, not merely asked for
};

class ICompassManager {
 public:
  virtual ~ICompassManager() = default;
  virtual float GetCurrentCompassTrueHeading() = 0;  // degrees; switches the compass on
  virtual std::optional<float> ReadCompass() = 0;    // the same, none until it runs
};

}  // namespace plom
