#include "TcpClient.h"

#include <cerrno>
#include <condition_variable>

#include "Sockets.h"

namespace plom {
namespace {

SocketError ErrorOf(int systemError) {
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

// Where one thread waits until the main thread has come so far.
class Milestone {
 public:
  static std::shared_ptr<Milestone> Post() {
    auto milestone = std::make_shared<Milestone>();
    PostToMainThread([milestone] {
      const std::lock_guard lock(milestone->_mutex);
      milestone->_isReached = true;
      milestone->_reached.notify_all();
    });
    return milestone;
  }
  void Await(const std::stop_token& stop) {
    std::unique_lock lock(_mutex);
    _reached.wait(lock, stop, [this] { return _isReached; });
  }

 private:
  std::mutex _mutex;
  std::condition_variable_any _reached;
  bool _isReached = false;
};

}  // namespace

TcpClient::TcpClient(std::string address, std::uint16_t port, const Listener& listener)
    : _thread([address = std::move(address), port, outgoing = _outgoing,
               onConnected = _gate.PassToMainThread(listener.OnConnected),
               onReceived = _gate.PassToMainThread(listener.OnReceived),
               onLost = _gate.PassToMainThread(listener.OnLost)](std::stop_token stop) {
        constexpr double LONGEST_ATTEMPT_SECONDS = 60, LISTENING_SECONDS = 0.02;  // between looks at what is to be sent
        constexpr std::size_t MOST_BYTES = 65536;
        try {
          TcpConnection connection(address, port, LONGEST_ATTEMPT_SECONDS, stop);
          onConnected();
          while (!stop.stop_requested()) {
            connection.Send(outgoing->Take());
            const auto bytes = connection.Receive(MOST_BYTES, LISTENING_SECONDS);
            if (bytes && bytes->empty()) return onLost(SocketError::ConnectionReset);
            if (!bytes) continue;
            onReceived(*bytes);
            Milestone::Post()->Await(stop);  // else a sender that never pauses would fill the memory
          }
        } catch (const SocketFailure& failure) {
          onLost(ErrorOf(failure.Error));
        } catch (const std::exception&) {
          onLost(SocketError::ConnectionReset);
        }
      }) {}

}  // namespace plom
