/*
 * Connects to a relay, asks it for one receiver's data and passes the content of each data frame
 * to the data handler. ConnectToServer() has to succeed before ConnectToBridge() may send its
 * request. Received bytes go through HandleBytes() and the frame reader to CallDataHandler(),
 * while a broken frame or a lost connection can end in ReportError().
 */
#include "ConsumerClient.h"

namespace plom {
namespace {

// True for a refused or interrupted connection attempt, which is reported only when the connection timeout ends.
bool IsReportedByTimeout(SocketError error) {
  switch (error) {
    case SocketError::ConnectionAborted:
    case SocketError::ConnectionReset:
    case SocketError::Shutdown:
    case SocketError::ConnectionRefused:
    case SocketError::OperationAborted: return true;
    default: return false;
  }
}

}  // namespace

void ConsumerClient::ConnectToServer(std::function<void()> successHandler) {
  constexpr double TIMEOUT_SECONDS = 7;
  if (_connection) throw std::logic_error(Format("ConnectSocketFailed: {0}:{1}", _address, _port));
  // These 7 s end before the 60 s that TcpClient allows for connecting. The TcpClient is destroyed
  // first, so that it cannot report the same attempt again.
  _connectionTimeout.Start(TIMEOUT_SECONDS, [this] {
    _connection = nullptr;
    // The copy keeps the handler alive if the handler destroys this object.
    if (const auto onError = _onError) onError(SocketError::TimedOut);
  });
  _connection = std::make_unique<TcpClient>(
      _address, _port,
      TcpClient::Callbacks{.OnConnected =
                               [this, successHandler = std::move(successHandler)] {
                                 _log->LogInfo("Consumer connected to server");
                                 _connectionTimeout.Stop();
                                 // Must be set before the handler runs, because ConnectToBridge()
                                 // throws without it.
                                 _isConnected = true;
                                 if (successHandler) successHandler();
                               },
                           .OnReceived = [this](const std::string& bytes) { HandleBytes(bytes); },
                           .OnLost = [this](SocketError error) { OnConnectionLost(error); }});
}

void ConsumerClient::ConnectToBridge(const std::string& bridgeId, const std::string& deviceName,
                                     const std::string& accessToken) {
  if (!_isConnected) throw std::logic_error(Format("ConnectConsumerFailed: {0}, {1}", bridgeId, deviceName));
  _connection->Send(SerializeMessage(ConnectConsumer{bridgeId, deviceName, accessToken}));
}

void ConsumerClient::Disconnect() {
  _connectionTimeout.Stop();
  _isConnected = false;
  if (std::exchange(_connection, nullptr)) _log->LogInfo("Consumer disconnected");
}

void ConsumerClient::HandleBytes(const std::string& bytes) {
  const std::weak_ptr<char> lifetime = _lifetimeToken;
  _frameReader.Add(bytes);
  try {
    // A handler may disconnect or destroy this object, so the token is checked before any member
    // is touched.
    while (!lifetime.expired() && _connection) {
      const auto message = _frameReader.ReadNextMessage();
      if (!message) return;
      if (const auto* dataContent = std::get_if<DataContent>(&*message)) CallDataHandler(dataContent->Bytes);
    }
  } catch (const ProtocolError& error) {
    _log->LogErrorFormat("The relay's frames are broken: {0}", error.what());
    Disconnect();
    ReportError(SocketError::ConnectionAborted);
  }
}

void ConsumerClient::CallDataHandler(const std::string& text) const {
  // The copy is still valid if the handler destroys this object and then throws.
  const LogPtr log = _log;
  try {
    if (const auto dataHandler = _dataHandler) dataHandler(text);
  } catch (...) {
    log->LogException(std::current_exception());
  }
}

// After connecting, any loss is reported as ConnectionReset. Before that, HostUnreachable is
// reported at once, but after ConnectionRefused the timer keeps running and reports TimedOut.
void ConsumerClient::OnConnectionLost(SocketError error) {
  const bool wasConnected = std::exchange(_isConnected, false);
  _connection = nullptr;
  _log->LogInfo("Consumer disconnected");
  if (wasConnected)
    ReportError(SocketError::ConnectionReset);
  else if (!IsReportedByTimeout(error))
    ReportError(error);
}

void ConsumerClient::ReportError(SocketError error) {
  _log->LogErrorFormat("Consumer socket error '{0}'", error);
  // Otherwise, the timer could report the same failed attempt a second time.
  _connectionTimeout.Stop();
  if (const auto onError = _onError) onError(error);
}

}  // namespace plom
