/*
 * Receives fixes from a bridge server and passes them to a listener. The steps follow each other
 * through callbacks: connect to the server, request an access token, join the bridge with it, then
 * handle messages. Fixes go to the listener, and other messages to the dispatcher. A failure in
 * these steps ends in the listener's error callback, while an unreadable message is only logged.
 */
#include "BridgeGnssProvider.h"

#include "AppSettings.h"
#include "Clock.h"
#include "ExecutionContext.h"
#include "ExpectCallbacks.h"
#include "GnssDataExtensions.h"
#include "GnssMessages.h"
#include "LogManager.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr std::string_view AVERAGE_DELAY_TIMER = "SendAverageDelay";
constexpr double SEND_AVERAGE_DELAY_INTERVAL = 15;  // seconds

}  // namespace

BridgeGnssProvider::BridgeGnssProvider(Component* host, ExecuteOnMainThread* executeOnMainThread, std::string bridgeId,
                                       std::string bridgeName, INtpProvider* ntpProvider, std::string address,
                                       std::uint16_t port, std::shared_ptr<IMessageDispatcher> messagesDispatcher)
    : _log(LogManager::GetLogger<BridgeGnssProvider>()),
      _host(host),
      _executeOnMainThread(executeOnMainThread),
      _bridgeId(std::move(bridgeId)),
      _bridgeName(std::move(bridgeName)),
      _ntpProvider(ntpProvider),
      _address(std::move(address)),
      _port(port),
      _messagesDispatcher(std::move(messagesDispatcher)),
      _gnssBridgeApiClient(AppSettings::Instance().IdentityServerUrl, SessionProperties()) {
  ThrowIfEmpty(host, "host");
  ThrowIfEmpty(executeOnMainThread, "executeOnMainThread");
  ThrowIfEmpty(ntpProvider, "ntpProvider");
  ThrowIfEmpty(_messagesDispatcher, "messagesDispatcher");
}

void BridgeGnssProvider::GetGnssDevicesAsync(const std::string&, GnssDevicesCallback successCallback,
                                             GnssErrorCallback errorCallback) {
  ExpectCallbacks(successCallback, errorCallback);
  // Answers at once from the constructor's values, without asking the server. Both the id and the
  // name are needed.
  if (!_bridgeId.empty() && !_bridgeName.empty()) return successCallback({{_bridgeId, _bridgeName}});
  _log->LogInfo("Failed get bridge id");
  errorCallback(ErrorReason("No paired devices!"));
}

void BridgeGnssProvider::StartListenDeviceAsync(const std::string&, GnssConnectedCallback successCallback,
                                                GnssErrorCallback errorCallback,
                                                GnssDataCallback dataReceivedCallback) {
  ExpectCallbacks(successCallback, errorCallback, dataReceivedCallback);
  // Must come first: it ends an earlier connection and closes the gate. Callbacks that were
  // wrapped before it would be cut off, too.
  StopListenDevice();
  _successCallback = std::move(successCallback);
  _errorCallback = std::move(errorCallback);
  _dataReceivedCallback = std::move(dataReceivedCallback);
  _executeOnMainThread->SetAppStateHandler(_callbackGate.Wrap([this] { DisconnectWithError(); }));
  try {
    _consumerClient = std::make_unique<ConsumerClient>(_address, _port, _log);
    _consumerClient->SubscribeOnErrors([this](SocketError error) {
      _log->LogErrorFormat("BridgeGnssProvider Bridge server error {0}", error);
      ReportError("Connection failed");
    });
    _consumerClient->ConnectToServer([this] {
      _log->LogInfo("Connected to bridge server.");
      RequestAccessToken();
    });
  } catch (const std::exception& error) {
    ReportConnectionFailure(error.what());
  }
}

void BridgeGnssProvider::RequestAccessToken() {
  Task<std::string> tokenRequest = AsTask(_gnssBridgeApiClient.GetAccessToken());
  // Passes through the gate, so that a token that arrives after a stop does not continue the
  // connection.
  tokenRequest.ContinueWith(
      _callbackGate.Wrap([this](const Task<std::string>& tokenTask) { ConnectToBridge(tokenTask); }));
  RunCoroutine(tokenRequest, *_host);
}

void BridgeGnssProvider::ConnectToBridge(const Task<std::string>& tokenTask) {
  // Must be tested before Result() is used below, because a failed or canceled task has no token.
  if (tokenTask.IsFaulted() || tokenTask.IsCanceled()) {
    _log->LogWarning("Failed get access token");
    return ReportError("No paired devices!");
  }
  try {
    // Receiving starts before the bridge is joined, so that a message that follows at once already
    // has a handler.
    _consumerClient->StartReceving([this](const std::string& text) { HandleMessage(text); });
    _consumerClient->ConnectToBridge(_bridgeId, ExecutionContext::GetDeviceName(), tokenTask.Result());
  } catch (const std::exception& error) {
    return ReportConnectionFailure(error.what());
  }
  _log->LogInfoFormat("Connected to device. Id {0}, name {1}", _bridgeId, _bridgeName);
  _log->LogTrace("CONNECTION SUCCESS!");
  _executeOnMainThread->StartTimer(
      std::string(AVERAGE_DELAY_TIMER), 0, SEND_AVERAGE_DELAY_INTERVAL,
      _callbackGate.Wrap([this] { _log->LogInfoFormat("Average delay {0}", _averageDelta); }));
  // Calls a copy, because the listener may stop or restart the provider in the callback, which
  // could replace the member while it runs.
  const auto successCallback = _successCallback;
  successCallback(_bridgeName, _bridgeId);
}

void BridgeGnssProvider::HandleMessage(const std::string& text) {
  std::unique_ptr<IGnssMessage> message;
  try {
    message = ReadGnssMessage(text);
  } catch (const std::exception& error) {
    _log->LogErrorFormat(
        "Exception is thrown during get gnss bridge message via bridge gnss provider, exception details {0}.",
        error.what());
    // Drops only this message. The connection stays open for the next one.
    return;
  }
  const auto* fixMessage = dynamic_cast<const GnssDataMessage*>(message.get());
  // The dispatcher gets a plain pointer. The message is still owned here, and is destroyed when
  // this function returns.
  if (!fixMessage) return _messagesDispatcher->DispatchMessage(message.get());
  const UtcTime fixTime = EstimateFixTime(fixMessage->GnssData, *_ntpProvider);
  const double delayMilliseconds = 1000 * SecondsBetween(fixTime, _ntpProvider->GetNetworkTime());
  // Updates the mean without storing the delays. From a count of 0, delays of 100 and 200 give 0 +
  // 100 / 1 = 100, then 100 + (200 - 100) / 2 = 150. The counter is increased before the division,
  // so the first fix does not divide by 0.
  _averageDelta += (delayMilliseconds - _averageDelta) / ++_dataReceivedCounter;
  const auto dataReceivedCallback = _dataReceivedCallback;
  dataReceivedCallback(fixMessage->GnssData);
}

void BridgeGnssProvider::ReportError(const std::string& reason) {
  // Does nothing if no listener has been set. The copy keeps the function alive if the listener
  // starts again during the call.
  if (const auto errorCallback = _errorCallback) errorCallback(ErrorReason(reason));
}

void BridgeGnssProvider::ReportConnectionFailure(const std::string& details) {
  _log->LogErrorFormat("Failed connect to GnssBridge id: {0}. Exception details {1}", _bridgeId, details);
  ReportError("Connection failed");
}

// Disconnects and reports an error when the application is interrupted, because the connection is lost while the phone
// sleeps. Without the error, the listener would wait for the next fix for ever.
void BridgeGnssProvider::DisconnectWithError() {
  // Without a client, there is no connection to lose, so nothing is reported.
  if (!_consumerClient) return;
  const auto errorCallback = _errorCallback;
  // Stops before the error is reported. The listener may start again in its callback, and a later
  // stop would end that new connection.
  StopListenDevice();
  errorCallback(ErrorReason("Connection failed"));
}

// May be called repeatedly. The gate closes first, so that a waiting token or timer callback no
// longer runs. The missing client then marks the provider as stopped, for DisconnectWithError() as
// well.
void BridgeGnssProvider::StopListenDevice() {
  _callbackGate.Close();
  // The reference is tested here although the constructor requires it, so a stop also works when
  // it is empty by then.
  if (_executeOnMainThread) _executeOnMainThread->CancelTimer(AVERAGE_DELAY_TIMER);
  if (!_consumerClient) return;
  _log->LogInfo("Disconnect");
  _consumerClient->Disconnect();
  _consumerClient = nullptr;
}

}  // namespace plom
