/*
 * Runs a TCP connection on a thread of its own, which connects and then sends and receives in turn
 * until it is stopped or the connection fails. Send() only adds to a shared buffer, which the
 * thread empties on each pass. Results return to the main thread through callbacks wrapped by the
 * gate.
 */
#include "TcpClient.h"

#include <cerrno>
#include <condition_variable>

#include "Sockets.h"

namespace plom {
namespace {

SocketError ToSocketError(int systemError) {
  switch (systemError) {
    case ECANCELED: return SocketError::OperationAborted;
    case ENETUNREACH: return SocketError::NetworkUnreachable;
    case ECONNABORTED: return SocketError::ConnectionAborted;
    case ECONNRESET: return SocketError::ConnectionReset;
    case ESHUTDOWN: return SocketError::Shutdown;
    case ETIMEDOUT: return SocketError::TimedOut;
    case ECONNREFUSED: return SocketError::ConnectionRefused;
    case EHOSTUNREACH: return SocketError::HostUnreachable;
    default: return SocketError::Other;
  }
}

// Lets another thread wait until the main thread has run everything that was posted before.
class MainThreadSync {
 public:
  // The posted task shares ownership, because the waiting thread may stop and let go of the object
  // before the task runs.
  static std::shared_ptr<MainThreadSync> PostSignal() {
    auto sync = std::make_shared<MainThreadSync>();
    PostToMainThread([sync] {
      const std::lock_guard lock(sync->_mutex);
      sync->_isMainThreadReached = true;
      sync->_mainThreadCondition.notify_all();
    });
    return sync;
  }
  // Also returns when a stop is requested. Otherwise, destroying the client on the main thread
  // would block forever: it joins this thread, which would be waiting for the main thread.
  void WaitForMainThread(const std::stop_token& stop) {
    std::unique_lock lock(_mutex);
    _mainThreadCondition.wait(lock, stop, [this] { return _isMainThreadReached; });
  }

 private:
  std::mutex _mutex;
  std::condition_variable_any _mainThreadCondition;
  bool _isMainThreadReached = false;
};

}  // namespace

// The thread captures the buffer and the wrapped callbacks, but not the client itself. It is the
// last member, so it starts after the others exist and is joined before they are destroyed.
TcpClient::TcpClient(std::string address, std::uint16_t port, const Callbacks& callbacks)
    : _thread([address = std::move(address), port, outgoingBuffer = _outgoingBuffer,
               onConnected = _callbackGate.WrapForMainThread(callbacks.OnConnected),
               onReceived = _callbackGate.WrapForMainThread(callbacks.OnReceived),
               onLost = _callbackGate.WrapForMainThread(callbacks.OnLost)](std::stop_token stop) {
        // The short receive timeout lets the loop send new bytes and notice a stop about every 20
        // ms, even if nothing arrives.
        constexpr double CONNECT_TIMEOUT_SECONDS = 60, RECEIVE_TIMEOUT_SECONDS = 0.02;
        constexpr std::size_t MAX_BYTES_PER_READ = 65536;
        try {
          TcpConnection connection(address, port, CONNECT_TIMEOUT_SECONDS, stop);
          onConnected();
          while (!stop.stop_requested()) {
            connection.Send(outgoingBuffer->TakePendingBytes());
            const auto bytes = connection.Receive(MAX_BYTES_PER_READ, RECEIVE_TIMEOUT_SECONDS);
            // Empty bytes are treated as the end of the connection, but no value just means
            // another pass.
            if (bytes && bytes->empty()) return onLost(SocketError::ConnectionReset);
            if (!bytes) continue;
            onReceived(*bytes);
            MainThreadSync::PostSignal()->WaitForMainThread(stop);  // otherwise, a fast sender would fill the memory
          }
        } catch (const SocketFailure& failure) {
          onLost(ToSocketError(failure.Error));
        } catch (const std::exception&) {
          onLost(SocketError::ConnectionReset);
        }
      }) {}

}  // namespace plom
