// Fixes of a receiver on another device, through the relay that shares it. No option selects it yet: the access token
// travels as plain text until the relay speaks TLS.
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
  // The bridge is what shares the receiver; it is the one device on offer. The component must be the provider's own.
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
  void AskForToken();
  void ConnectToBridge(const Task<std::string>& token);
  void ReceiveMessage(const std::string& text);
  void Fail(const std::string& reason);
  void FailToConnect(const std::string& details);
  void HandleApplicationChange();

  const LogPtr _log;
  const Ref<Component> _host;
  const Ref<ExecuteOnMainThread> _executeOnMainThread;
  const std::string _bridgeId, _bridgeName;
  const Ref<INtpProvider> _ntpProvider;
  const std::string _address;
  const std::uint16_t _port;
  const std::shared_ptr<IMessageDispatcher> _messagesDispatcher;
  const GnssBridgeAPIClient _gnssBridgeApiClient;

  CallbackGate _gate;
  GnssConnectedCallback _successCallback;
  GnssErrorCallback _errorCallback;
  GnssDataCallback _dataReceivedCallback;
  double _averageDelta = 0;  // milliseconds from a fix to its arrival
  int _dataReceivedCounter = 0;
  std::unique_ptr<ConsumerClient> _consumerClient;
};

}  // namespace plom
