// Blocking TCP and UDP with timeouts, for worker threads. Timeouts are in real time, also with a virtual clock.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <stdexcept>
#include <stop_token>
#include <string>
#include <string_view>

namespace plom {

// Thrown if the server cannot be reached. Error is the system's error number (errno).
struct SocketFailure : std::runtime_error {
  SocketFailure(const std::string& message, int error) : std::runtime_error(message), Error(error) {}
  const int Error;
};

// A TCP connection. The constructor throws a SocketFailure if it cannot connect within the timeout, or if a stop is
// requested before. The timeout does not include the DNS lookup. All other failures throw std::runtime_error.
class TcpConnection {
 public:
  TcpConnection(const std::string& host, std::uint16_t port, double timeoutSeconds, std::stop_token stop = {});
  ~TcpConnection();
  TcpConnection(TcpConnection&&) noexcept;

  void Send(std::string_view bytes);
  // Returns the received bytes, at most maximumBytes. Returns an empty text if the server has closed the connection,
  // and std::nullopt after the timeout.
  std::optional<std::string> Receive(std::size_t maximumBytes, double timeoutSeconds);

 private:
  int _socket = -1;
};

// Sends one datagram. Returns the first response, or std::nullopt after the timeout.
std::optional<std::string> RequestByUdp(const std::string& host, std::uint16_t port, std::string_view bytes,
                                        double timeoutSeconds);

}  // namespace plom
