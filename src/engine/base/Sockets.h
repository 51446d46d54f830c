// TCP and UDP with time-outs, for worker threads.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <stdexcept>
#include <stop_token>
#include <string>
#include <string_view>

namespace plom {

// Why a connection could not be made, with the system's error number.
struct SocketFailure : std::runtime_error {
  SocketFailure(const std::string& sentence, int error) : std::runtime_error(sentence), Error(error) {}
  const int Error;
};

// Failures are std::runtime_error with a plain sentence; a server that cannot be reached is a SocketFailure. The wait
// for the connection ends early when the token is stopped. Looking up a name takes as long as the system lets it.
class TcpConnection {
 public:
  TcpConnection(const std::string& host, std::uint16_t port, double timeoutSeconds, std::stop_token stop = {});
  ~TcpConnection();
  TcpConnection(TcpConnection&&) noexcept;

  void Send(std::string_view bytes);
  // What has arrived, at most maximumBytes; empty text once the peer has closed; nothing after the time-out.
  std::optional<std::string> Receive(std::size_t maximumBytes, double timeoutSeconds);

 private:
  int _socket = -1;
};

// Sends one datagram and returns the first answer, or nothing after the time-out (real time, not the current clock's).
std::optional<std::string> RequestByUdp(const std::string& host, std::uint16_t port, std::string_view bytes,
                                        double timeoutSeconds);

}  // namespace plom
