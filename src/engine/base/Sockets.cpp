/*
 * Opens sockets, and waits with poll() before it reads or after a send finds no room, so that a
 * call ends at a deadline instead of blocking. A TCP connection tries the resolved addresses one
 * after the other until one accepts, and then owns that socket until it is destroyed or moved
 * from. The UDP request opens a socket for one exchange and closes it on every way out. Both get
 * their addresses from the same resolver wrapper, and both use the same wait function.
 */
#include "Sockets.h"

#include <fcntl.h>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <stdexcept>
#include <utility>

namespace plom {
namespace {

using Clock = std::chrono::steady_clock;

// Owns the list that getaddrinfo() allocates. Copying is deleted, because two owners would free
// the same list.
struct Addresses {
  addrinfo* FirstAddress = nullptr;
  Addresses(const std::string& host, std::uint16_t port, int type) {
    addrinfo hints{};
    hints.ai_socktype = type;
    if (getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &FirstAddress) != 0 || !FirstAddress)
      throw std::runtime_error("The server's name cannot be resolved.");
  }
  ~Addresses() { freeaddrinfo(FirstAddress); }
  Addresses(const Addresses&) = delete;
};

// Waits until the socket is ready for these events. Returns false after the timeout, a stop or an error. Polls in short
// intervals to notice a stop.
bool WaitUntilReady(int socket, short events, Clock::time_point deadline, const std::stop_token& stop) {
  constexpr int POLL_INTERVAL_MS = 50;
  while (!stop.stop_requested()) {
    // Rounds up, so that a remainder of 0.4 ms still polls for 1 ms. With 120 ms left, the polls
    // last up to 50, 50 and 20 ms.
    const auto remainingMs = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
    if (remainingMs <= 0) return false;
    pollfd pollRequest{socket, events, 0};
    const int readyCount = poll(&pollRequest, 1, static_cast<int>(std::min<long long>(remainingMs, POLL_INTERVAL_MS)));
    // Also true if the socket has failed, since poll() reports errors as events. The caller's next
    // socket call then gets the error.
    if (readyCount > 0) return true;
    // A signal only interrupts the poll. The deadline is a fixed point in time, so a retry does
    // not extend it.
    if (readyCount < 0 && errno != EINTR) return false;
  }
  return false;
}

Clock::time_point DeadlineIn(double seconds) {
  return Clock::now() + std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(seconds));
}

}  // namespace

TcpConnection::TcpConnection(const std::string& host, std::uint16_t port, double timeoutSeconds, std::stop_token stop) {
  const Addresses addresses(host, port, SOCK_STREAM);
  // One deadline for all addresses: a slow first address leaves less time for the next ones.
  const auto connectDeadline = DeadlineIn(timeoutSeconds);
  int lastSocketError = ETIMEDOUT;
  for (const addrinfo* address = addresses.FirstAddress; address; address = address->ai_next) {
    // Non-blocking, so that connect() returns at once and the waiting can observe the deadline and
    // the stop.
    _socket = socket(address->ai_family, address->ai_socktype | SOCK_NONBLOCK | SOCK_CLOEXEC, address->ai_protocol);
    if (_socket < 0) continue;
    const bool isConnecting = connect(_socket, address->ai_addr, address->ai_addrlen) == 0 || errno == EINPROGRESS;
    // ETIMEDOUT remains if the wait ends without a result. Otherwise getsockopt() overwrites it
    // with the result of the connection attempt, as a socket also becomes writable when connecting
    // fails.
    int socketError = isConnecting ? ETIMEDOUT : errno;
    socklen_t errorSize = sizeof socketError;
    if (isConnecting && WaitUntilReady(_socket, POLLOUT, connectDeadline, stop) &&
        getsockopt(_socket, SOL_SOCKET, SO_ERROR, &socketError, &errorSize) == 0 && socketError == 0)
      return;
    lastSocketError = socketError;
    // The destructor does not run if the constructor throws, so each failed socket is closed here.
    close(std::exchange(_socket, -1));
  }
  throw SocketFailure("The server cannot be reached.", lastSocketError);
}

TcpConnection::~TcpConnection() {
  if (_socket >= 0) close(_socket);
}

TcpConnection::TcpConnection(TcpConnection&& other) noexcept : _socket(std::exchange(other._socket, -1)) {}

void TcpConnection::Send(std::string_view bytes) {
  // Limits each wait for space in the send buffer, not the whole transfer. If 60 of 100 bytes are
  // accepted, the loop goes on with the other 40.
  constexpr double SEND_TIMEOUT_SECONDS = 10;
  while (!bytes.empty()) {
    const ssize_t sentByteCount = send(_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sentByteCount >= 0)
      bytes.remove_prefix(static_cast<std::size_t>(sentByteCount));
    else if (errno != EAGAIN || !WaitUntilReady(_socket, POLLOUT, DeadlineIn(SEND_TIMEOUT_SECONDS), {}))
      throw std::runtime_error("The connection was lost while sending.");
  }
}

std::optional<std::string> TcpConnection::Receive(std::size_t maximumBytes, double timeoutSeconds) {
  if (!WaitUntilReady(_socket, POLLIN, DeadlineIn(timeoutSeconds), {})) return {};
  std::string bytes(maximumBytes, '\0');
  const ssize_t receivedByteCount = recv(_socket, bytes.data(), bytes.size(), 0);
  if (receivedByteCount < 0) throw std::runtime_error("The connection was lost while receiving.");
  bytes.resize(static_cast<std::size_t>(receivedByteCount));
  return bytes;
}

std::optional<std::string> RequestByUdp(const std::string& host, std::uint16_t port, std::string_view bytes,
                                        double timeoutSeconds) {
  const Addresses addresses(host, port, SOCK_DGRAM);
  const int udpSocket = socket(addresses.FirstAddress->ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (udpSocket < 0) throw std::runtime_error("No socket could be opened.");
  // A shared_ptr calls its deleter even for a null pointer, so this closes the socket on return
  // and on exceptions.
  const std::shared_ptr<void> socketCloser(nullptr, [udpSocket](void*) { close(udpSocket); });
  // For UDP, connect() sends nothing. It sets the peer, so that recv() takes datagrams from this
  // address only.
  if (connect(udpSocket, addresses.FirstAddress->ai_addr, addresses.FirstAddress->ai_addrlen) != 0 ||
      send(udpSocket, bytes.data(), bytes.size(), MSG_NOSIGNAL) < 0)
    throw std::runtime_error("The request could not be sent.");
  if (!WaitUntilReady(udpSocket, POLLIN, DeadlineIn(timeoutSeconds), {})) return {};
  constexpr std::size_t MAX_DATAGRAM_BYTES = 65536;
  std::string response(MAX_DATAGRAM_BYTES, '\0');
  const ssize_t receivedByteCount = recv(udpSocket, response.data(), response.size(), 0);
  if (receivedByteCount < 0) return {};
  response.resize(static_cast<std::size_t>(receivedByteCount));
  return response;
}

}  // namespace plom
