// Provides fixes and the compass heading for the whole application. Main thread only.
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
  // Returns the newest valid fix if it was measured in the last 14 s, or has arrived in the last 2 s. Otherwise returns
  // an invalid fix at the company's default location. The first call starts the connection to a source.
  virtual GnssData ReadGnss() = 0;
  // Like ReadGnss(), but waits for a valid fix, by default for up to 7 s. The last value that the routine yields is the
  // fix.
  virtual RoutineOf<GnssData> ReadGnssWithTimeout(int timeoutSeconds) = 0;
  virtual RoutineOf<GnssData> ReadGnssWithTimeout() = 0;
  // Takes effect with the next connection. If a source is connected already, its connection is closed within 7 s.
  virtual void ChangeGnssMode(GnssMode gnssMode, ExternalGnssProviderDetails externalGnssProviderDetails) = 0;
  virtual GnssDeviceInfo GetConnectedDevice() const = 0;  // name and id are "None" if no device is connected
  virtual GnssMode GetGnssMode() const = 0;               // the mode in use; a requested mode may not be applied yet
};

class ICompassManager {
 public:
  virtual ~ICompassManager() = default;
  virtual float GetCurrentCompassTrueHeading() = 0;  // degrees; switches the compass on
  virtual std::optional<float> ReadCompass() = 0;    // true heading in degrees; empty until the compass works
};

}  // namespace plom
