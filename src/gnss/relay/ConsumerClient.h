// Receives the data of one shared receiver from its relay.
#pragma once

#include <memory>

#include "ILog.h"
#include "OneShotTimer.h"
#include "RelayProtocol.h"
#include "TcpClient.h"

namespace plom {

// Use it only on the main thread, on which it also calls the handlers. A client has only one connection: after an
// error, create a new client.
class IConsumerClient {
 public:
  virtual ~IConsumerClient() = default;
  virtual void SubscribeOnErrors(std::function<void(SocketError error)> errorHandler) = 0;
  virtual void ConnectToServer(std::function<void()> successHandler) = 0;
  virtual void ConnectToBridge(const std::string& bridgeId, const std::string& deviceName,
                               const std::string& accessToken) = 0;
  virtual void Disconnect() = 0;
  virtual void StartReceving(std::function<void(const std::string& text)> receivedCallback) = 0;
};

// Reports one error: the connection could not be made, or it was lost later. A refused connection is reported as a
// timeout, after 7 s.
class ConsumerClient : public IConsumerClient {
 public:
  ConsumerClient(std::string address, std::uint16_t port, LogPtr log)
      : _address(std::move(address)), _port(port), _log(std::move(log)) {}

  void SubscribeOnErrors(std::function<void(SocketError error)> errorHandler) override {
    _onError = std::move(errorHandler);
  }
  void ConnectToServer(std::function<void()> successHandler) override;  // std::logic_error if a connection exists
  void ConnectToBridge(const std::string& bridgeId, const std::string& deviceName,
                       const std::string& accessToken) override;  // std::logic_error if the client is not connected
  void Disconnect() override;
  void StartReceving(std::function<void(const std::string& text)> receivedCallback) override {
    _dataHandler = std::move(receivedCallback);
  }

 private:
  void HandleBytes(const std::string& bytes);
  void CallDataHandler(const std::string& text) const;
  void OnConnectionLost(SocketError error);
  void ReportError(SocketError error);

  const std::string _address;
  const std::uint16_t _port;
  const LogPtr _log;
  std::function<void(SocketError error)> _onError;
  std::function<void(const std::string& text)> _dataHandler;
  const std::shared_ptr<char> _lifetimeToken = std::make_shared<char>();  // expires if a handler destroys the client
  OneShotTimer _connectionTimeout;
  FrameReader _frameReader;
  bool _isConnected = false;
  std::unique_ptr<TcpClient> _connection;
};

}  // namespace plom
