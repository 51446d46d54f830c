#include "SntpClient.h"

#include <string_view>

#include "Clock.h"
#include "Sockets.h"

namespace plom {
namespace {

constexpr std::size_t PACKET_SIZE = 48;
constexpr std::size_t STRATUM = 1, ORIGINATE = 24, RECEIVE = 32, TRANSMIT = 40;  // offsets in the packet
constexpr std::uint64_t SECONDS_1900_TO_1970 = 2208988800;
constexpr std::uint64_t ERA = std::uint64_t(1) << 32;  // seconds; in 2036 the counter starts at 0 again
constexpr double FRACTIONS_PER_MICROSECOND = 4294.967296;

void WriteTime(std::string& packet, std::size_t offset, UtcTime time) {
  const auto sinceEpoch = time.time_since_epoch();
  const auto seconds = std::chrono::floor<std::chrono::seconds>(sinceEpoch);
  const auto fraction = static_cast<std::uint64_t>((sinceEpoch - seconds).count() * FRACTIONS_PER_MICROSECOND);
  std::uint64_t bits = (static_cast<std::uint64_t>(seconds.count()) + SECONDS_1900_TO_1970) << 32 | fraction;
  for (std::size_t i = 8; i-- > 0; bits >>= 8) packet[offset + i] = static_cast<char>(bits & 0xff);
}

UtcTime ReadTime(std::string_view packet, std::size_t offset) {
  std::uint64_t bits = 0;
  for (std::size_t i = 0; i < 8; ++i) bits = bits << 8 | static_cast<unsigned char>(packet[offset + i]);
  std::uint64_t seconds = bits >> 32;
  if (seconds < ERA / 2) seconds += ERA;
  const auto microseconds = std::llround(static_cast<double>(bits & 0xffffffff) / FRACTIONS_PER_MICROSECOND);
  return UtcTime(std::chrono::seconds(seconds - SECONDS_1900_TO_1970) + Duration(microseconds));
}

}  // namespace

Duration QueryClockOffset(const std::string& host, std::uint16_t port) {
  constexpr char VERSION_4_CLIENT = 0x23;
  constexpr int SERVER = 4, UNSYNCHRONISED = 3, LAST_STRATUM = 15;
  constexpr double TIMEOUT_SECONDS = 3;
  std::string request(PACKET_SIZE, '\0');
  request[0] = VERSION_4_CLIENT;
  const UtcTime sentAt = CurrentClock().UtcNow();
  WriteTime(request, TRANSMIT, sentAt);

  const auto response = RequestByUdp(host, port, request, TIMEOUT_SECONDS);
  const UtcTime receivedAt = CurrentClock().UtcNow();
  if (!response) throw std::runtime_error("The time server does not respond.");
  if (response->size() < PACKET_SIZE) throw SntpProtocolError("The time server's response is too short.");
  const int head = static_cast<unsigned char>((*response)[0]),
            stratum = static_cast<unsigned char>((*response)[STRATUM]);
  if ((head & 7) != SERVER || head >> 6 == UNSYNCHRONISED || stratum == 0 || stratum > LAST_STRATUM)
    throw SntpProtocolError("The time server is not synchronised.");
  if (response->compare(ORIGINATE, 8, request, TRANSMIT, 8) != 0)
    throw SntpProtocolError("The time server's response belongs to another request.");
  return ((ReadTime(*response, RECEIVE) - sentAt) + (ReadTime(*response, TRANSMIT) - receivedAt)) / 2;
}

}  // namespace plom
