// Fixes from the direct plug-in, which connects to high-precision receivers.
#pragma once

#include "DeviceSearch.h"
#include "IGeoidUndulationDetector.h"
#include "INtpProvider.h"
#include "NativeProxy.h"
#include "TypedEvents.h"

namespace plom {

class GnssDirectProvider : public IGnssProvider {
 public:
  // While the provider listens to a device, deep links from deepLinkTriggeredEvent are passed on to nativeProxy.
  GnssDirectProvider(std::shared_ptr<IGeoidUndulationDetector> undulationDetector, Component* host,
                     StringEvent* deepLinkTriggeredEvent, std::shared_ptr<INativeProxy> nativeProxy,
                     INtpProvider* networkTime);
  ~GnssDirectProvider() override;

  void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                           GnssErrorCallback errorCallback) override;
  void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                              GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) override;
  void StopListenDevice() override;

 private:
  static RoutineOf<GnssData> ConvertToFix(PositionSolution solution, std::string rawSolution,
                                          std::shared_ptr<IGeoidUndulationDetector> undulationDetector,
                                          std::optional<Duration> fixTime);
  // Converts the solution and passes the fix to the callback. If the conversion fails, the fix is invalid.
  static Routine DeliverFix(PositionSolution solution, std::string rawSolution,
                            std::shared_ptr<IGeoidUndulationDetector> undulationDetector,
                            std::optional<Duration> fixTime, LogPtr log, GnssDataCallback callback);

  const LogPtr _log;
  const std::shared_ptr<IGeoidUndulationDetector> _detector;
  const Ref<Component> _host;  // runs the routines
  StringEvent* const _deepLinkTriggeredEvent;
  const std::shared_ptr<INativeProxy> _nativeProxy;
  const Ref<INtpProvider> _ntpProvider;
  Subscription _deepLinkSubscription;
  DeviceSearch _deviceSearch;
  CallbackGate _callbackGate;
  OneShotTimer _connectionTimeout;
};

}  // namespace plom
