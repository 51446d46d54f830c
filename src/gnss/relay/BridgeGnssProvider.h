// Fixes from another device, which shares its receiver over a relay. No option selects this provider yet, because the
// access token is sent as plain text until the relay supports TLS.
#pragma once

#include "CallbackGate.h"
#include "ConsumerClient.h"
#include "ExecuteOnMainThread.h"
#include "GnssBridgeAPIClient.h"
#include "GnssBridgeMessagesDispatcher.h"
#include "IGnssProvider.h"
#include "INtpProvider.h"

namespace plom {

class BridgeGnssProvider : public IGnssProvider {
 public:
  // The bridge is the device that shares the receiver. GetGnssDevicesAsync() returns only the bridge. No other code may
  // use the ExecuteOnMainThread component.
  BridgeGnssProvider(Component* host, ExecuteOnMainThread* executeOnMainThread, std::string bridgeId,
                     std::string bridgeName, INtpProvider* ntpProvider, std::string address, std::uint16_t port,
                     std::shared_ptr<IMessageDispatcher> messagesDispatcher);
  ~BridgeGnssProvider() override { StopListenDevice(); }

  void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                           GnssErrorCallback errorCallback) override;
  void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                              GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) override;
  void StopListenDevice() override;

 private:
  void RequestAccessToken();
  void ConnectToBridge(const Task<std::string>& tokenTask);
  void HandleMessage(const std::string& text);
  void ReportError(const std::string& reason);
  void ReportConnectionFailure(const std::string& details);
  void DisconnectWithError();

  const LogPtr _log;
  const Ref<Component> _host;
  const Ref<ExecuteOnMainThread> _executeOnMainThread;
  const std::string _bridgeId, _bridgeName;
  const Ref<INtpProvider> _ntpProvider;
  const std::string _address;
  const std::uint16_t _port;
  const std::shared_ptr<IMessageDispatcher> _messagesDispatcher;
  const GnssBridgeAPIClient _gnssBridgeApiClient;

  CallbackGate _callbackGate;
  GnssConnectedCallback _successCallback;
  GnssErrorCallback _errorCallback;
  GnssDataCallback _dataReceivedCallback;
  double _averageDelta = 0;  // average delay of the fixes, in milliseconds
  int _dataReceivedCounter = 0;
  std::unique_ptr<ConsumerClient> _consumerClient;
};

}  // namespace plom
