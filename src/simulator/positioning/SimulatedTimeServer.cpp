/*
 * Answers NTP requests over UDP on the loopback address. The constructor binds the socket and then
 * starts a thread, which blocks until a packet arrives and answers it from the true clock plus a
 * configured offset. The offset and the synchronised state are atomic, so they can be changed
 * while the thread runs, and take effect with the next response.
 */
#include "SimulatedTimeServer.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <stdexcept>

#include "PhoneClock.h"

namespace plom {
namespace {

// The size of an NTP packet without extensions, and the positions of three of its timestamps, 8
// bytes each.
constexpr std::size_t PACKET_SIZE = 48, ORIGINATE_OFFSET = 24, RECEIVE_OFFSET = 32, TRANSMIT_OFFSET = 40;

// An NTP timestamp has the seconds since 1900 in its upper 32 bits and the fraction of a second in
// units of 2^-32 in the lower ones. Half a second, 500000 microseconds, gives the fraction 2^31.
// The time must not be before 1970, or the remainder would be negative.
void WriteTime(std::array<unsigned char, PACKET_SIZE>& packet, std::size_t offset, UtcTime time) {
  constexpr std::int64_t SECONDS_1900_TO_1970 = 2208988800, MICROSECONDS_PER_SECOND = 1000000;
  const std::int64_t microseconds = time.time_since_epoch().count();
  const auto remainingMicroseconds = static_cast<std::uint64_t>(microseconds % MICROSECONDS_PER_SECOND);
  std::uint64_t ntpTime = static_cast<std::uint64_t>(microseconds / MICROSECONDS_PER_SECOND + SECONDS_1900_TO_1970)
                              << 32 |
                          (remainingMicroseconds << 32) / MICROSECONDS_PER_SECOND;
  // Network byte order: the lowest byte goes to the last position.
  for (std::size_t i = 8; i-- > 0; ntpTime >>= 8) packet[offset + i] = static_cast<unsigned char>(ntpTime);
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
  sockaddr_in serverAddress = LocalAddress(port);
  socklen_t addressSize = sizeof serverAddress;
  // For port 0, getsockname() returns the port that the system has chosen.
  if (_socket < 0 || bind(_socket, reinterpret_cast<sockaddr*>(&serverAddress), addressSize) != 0 ||
      getsockname(_socket, reinterpret_cast<sockaddr*>(&serverAddress), &addressSize) != 0) {
    // The destructor does not run if the constructor throws, so the socket is closed here.
    if (_socket >= 0) close(_socket);
    throw std::runtime_error("The time server's port is in use.");
  }
  _port = ntohs(serverAddress.sin_port);
  _thread = std::jthread([this](std::stop_token stop) { AnswerRequests(stop); });
}

SimulatedTimeServer::~SimulatedTimeServer() {
  // The stop must be requested before the packet is sent. Otherwise the thread could wake, see no
  // request and block again, and join() would wait forever.
  _thread.request_stop();
  const sockaddr_in serverAddress = LocalAddress(_port);  // an empty request wakes the server's thread, which then ends
  sendto(_socket, nullptr, 0, 0, reinterpret_cast<const sockaddr*>(&serverAddress), sizeof serverAddress);
  _thread.join();
  // Closed only after the thread has ended, because the thread uses the socket until then.
  close(_socket);
}

void SimulatedTimeServer::AnswerRequests(std::stop_token stop) const {
  while (!stop.stop_requested()) {
    std::array<unsigned char, PACKET_SIZE> request{}, response{};
    sockaddr_storage clientAddress{};
    socklen_t addressSize = sizeof clientAddress;
    const ssize_t receivedByteCount =
        recvfrom(_socket, request.data(), request.size(), 0, reinterpret_cast<sockaddr*>(&clientAddress), &addressSize);
    // Skips errors, which return -1, short packets and the empty packet of the destructor. The
    // loop then checks for a stop.
    if (receivedByteCount != static_cast<ssize_t>(PACKET_SIZE)) continue;
    // 0x24 consists of version 4 and mode 4, a server. 0xc0 sets both leap indicator bits, which
    // marks the clock as unsynchronised.
    constexpr unsigned char VERSION_4_SERVER = 0x24, UNSYNCHRONISED = 0xc0;
    response[0] = _isSynchronised ? VERSION_4_SERVER : VERSION_4_SERVER | UNSYNCHRONISED;
    response[1] = 2;  // stratum 2: this server gets its time from a primary server
    // Returns the client's own transmit time, by which it can match the response to its request.
    std::copy_n(request.begin() + TRANSMIT_OFFSET, 8, response.begin() + ORIGINATE_OFFSET);
    const UtcTime reportedTime = AddSeconds(TrueClock().UtcNow(), _secondsAhead);
    WriteTime(response, RECEIVE_OFFSET, reportedTime);
    WriteTime(response, TRANSMIT_OFFSET, reportedTime);
    sendto(_socket, response.data(), response.size(), 0, reinterpret_cast<sockaddr*>(&clientAddress), addressSize);
  }
}

}  // namespace plom
