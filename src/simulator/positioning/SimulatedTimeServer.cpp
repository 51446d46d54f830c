#include "SimulatedTimeServer.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <stdexcept>

#include "PhoneClock.h"

namespace plom {
namespace {

constexpr std::size_t PACKET_SIZE = 48, ORIGINATE = 24, RECEIVE = 32, TRANSMIT = 40;

void WriteTime(std::array<unsigned char, PACKET_SIZE>& packet, std::size_t offset, UtcTime time) {
  constexpr std::int64_t SECONDS_1900_TO_1970 = 2208988800, MICROSECONDS = 1000000;
  const std::int64_t microseconds = time.time_since_epoch().count();
  const auto fraction = static_cast<std::uint64_t>(microseconds % MICROSECONDS);
  std::uint64_t bits = static_cast<std::uint64_t>(microseconds / MICROSECONDS + SECONDS_1900_TO_1970) << 32 |
                       (fraction << 32) / MICROSECONDS;
  for (std::size_t i = 8; i-- > 0; bits >>= 8) packet[offset + i] = static_cast<unsigned char>(bits);
}

sockaddr_in LocalAddress(std::uint16_t port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(port);
  return address;
}

}  // namespace

SimulatedTimeServer::SimulatedTimeServer(std::uint16_t port) : _socket(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address = LocalAddress(port);
  socklen_t size = sizeof address;
  if (_socket < 0 || bind(_socket, reinterpret_cast<sockaddr*>(&address), size) != 0 ||
      getsockname(_socket, reinterpret_cast<sockaddr*>(&address), &size) != 0) {
    if (_socket >= 0) close(_socket);
    throw std::runtime_error("The time server's port is in use.");
  }
  _port = ntohs(address.sin_port);
  _thread = std::jthread([this](std::stop_token stop) { Serve(stop); });
}

SimulatedTimeServer::~SimulatedTimeServer() {
  _thread.request_stop();
  const sockaddr_in self = LocalAddress(_port);  // an empty request wakes the thread
  sendto(_socket, nullptr, 0, 0, reinterpret_cast<const sockaddr*>(&self), sizeof self);
  _thread.join();
  close(_socket);
}

void SimulatedTimeServer::Serve(std::stop_token stop) const {
  while (!stop.stop_requested()) {
    std::array<unsigned char, PACKET_SIZE> request{}, response{};
    sockaddr_storage client{};
    socklen_t size = sizeof client;
    const ssize_t count =
        recvfrom(_socket, request.data(), request.size(), 0, reinterpret_cast<sockaddr*>(&client), &size);
    if (count != static_cast<ssize_t>(PACKET_SIZE)) continue;
    constexpr unsigned char VERSION_4_SERVER = 0x24, UNSYNCHRONISED = 0xc0;
    response[0] = _isSynchronised ? VERSION_4_SERVER : VERSION_4_SERVER | UNSYNCHRONISED;
    response[1] = 2;  // stratum: the server gets its time from another one
    std::copy_n(request.begin() + TRANSMIT, 8, response.begin() + ORIGINATE);
    const UtcTime now = AddSeconds(TrueClock().UtcNow(), _aheadSeconds);
    WriteTime(response, RECEIVE, now);
    WriteTime(response, TRANSMIT, now);
    sendto(_socket, response.data(), response.size(), 0, reinterpret_cast<sockaddr*>(&client), size);
  }
}

}  // namespace plom
