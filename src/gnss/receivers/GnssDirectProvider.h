// Fixes from receivers that are connected by the direct plug-in.
#pragma once

#include "DeviceSearch.h"
#include "IGeoidUndulationDetector.h"
#include "INtpProvider.h"
#include "NativeProxy.h"
#include "TypedEvents.h"

namespace plom {

class GnssDirectProvider : public IGnssProvider {
 public:
  // The event delivers deep links. They are passed on to the plug-in while a device is in use.
  GnssDirectProvider(std::shared_ptr<IGeoidUndulationDetector> detector, Component* host,
                     StringEvent* deepLinkTriggeredEvent, std::shared_ptr<INativeProxy> nativeProxy,
                     INtpProvider* networkTime);
  ~GnssDirectProvider() override;

  void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                           GnssErrorCallback errorCallback) override;
  void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                              GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) override;
  void StopListenDevice() override;

 private:
  static RoutineOf<GnssData> ReadSolution(PositionSolution solution, std::string raw,
                                          std::shared_ptr<IGeoidUndulationDetector> detector,
                                          std::optional<Duration> fixTime);
  // Passes the fix to the callback. If the solution cannot be read, this is an invalid fix.
  static Routine Deliver(PositionSolution solution, std::string raw, std::shared_ptr<IGeoidUndulationDetector> detector,
                         std::optional<Duration> fixTime, LogPtr log, GnssDataCallback callback);

  const LogPtr _log;
  const std::shared_ptr<IGeoidUndulationDetector> _detector;
  const Ref<Component> _host;
  StringEvent* const _deepLinkTriggeredEvent;
  const std::shared_ptr<INativeProxy> _nativeProxy;
  const Ref<INtpProvider> _networkTime;
  Subscription _linkSubscription;
  DeviceSearch _deviceSearch;
  CallbackGate _gate;
  OneShotTimer _connectionTimeout;
};

}  // namespace plom
