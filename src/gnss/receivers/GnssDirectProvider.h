// Fixes from receivers that the direct plug-in talks to.
#pragma once

#include "DeviceSearch.h"
#include "IGeoidUndulationDetector.h"
#include "INtpProvider.h"
#include "NativeProxy.h"
#include "TypedEvents.h"

namespace plom {

class GnssDirectProvider : public IGnssProvider {
 public:
  // The event brings the plug-in's deep links while a device is listened to.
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
  // Hands the fix on, or an invalid one when the solution cannot be read.
  static Routine Deliver(PositionSolution solution, std::string raw, std::shared_ptr<IGeoidUndulationDetector> detector,
                         std::optional<Duration> fixTime, LogPtr log, GnssDataCallback callback);

  const LogPtr _log;
  const std::shared_ptr<IGeoidUndulationDetector> _detector;
  const Ref<Component> _host;
  StringEvent* const _deepLinkTriggeredEvent;
  const std::shared_ptr<INativeProxy> _nativeProxy;
  const Ref<INtpProvider> _networkTime;
  Subscription _listeningToLinks;
  DeviceSearch _search;
  CallbackGate _gate;
  OneShotTimer _connectionTimeout;
};

}  // namespace plom
