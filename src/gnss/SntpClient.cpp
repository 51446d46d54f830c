#include "SntpClient.h"

#include <string_view>

#include "Clock.h"
#include "Sockets.h"

namespace plom {
namespace {

constexpr std::size_t PACKET_SIZE = 48;
constexpr std::size_t STRATUM_OFFSET = 1, ORIGINATE_TIME_OFFSET = 24, RECEIVE_TIME_OFFSET = 32,
                      TRANSMIT_TIME_OFFSET = 40;  // from the start of the packet
constexpr std::uint64_t SECONDS_1900_TO_1970 = 2208988800;
// The counter of seconds starts at 0 again after each era, for the first time in 2036.
constexpr std::uint64_t ERA_SECONDS = std::uint64_t(1) << 32;
constexpr double FRACTIONS_PER_MICROSECOND = 4294.967296;

void WriteTime(std::string& packet, std::size_t offset, UtcTime time) {
  const auto timeSinceEpoch = time.time_since_epoch();
  const auto seconds = std::chrono::floor<std::chrono::seconds>(timeSinceEpoch);
  const auto fraction = static_cast<std::uint64_t>((timeSinceEpoch - seconds).count() * FRACTIONS_PER_MICROSECOND);
  std::uint64_t timestamp = (static_cast<std::uint64_t>(seconds.count()) + SECONDS_1900_TO_1970) << 32 | fraction;
  for (std::size_t i = 8; i-- > 0; timestamp >>= 8) packet[offset + i] = static_cast<char>(timestamp & 0xff);
}

UtcTime ReadTime(std::string_view packet, std::size_t offset) {
  std::uint64_t timestamp = 0;
  for (std::size_t i = 0; i < 8; ++i) timestamp = timestamp << 8 | static_cast<unsigned char>(packet[offset + i]);
  std::uint64_t seconds = timestamp >> 32;
  if (seconds < ERA_SECONDS / 2) seconds += ERA_SECONDS;
  const auto microseconds = std::llround(static_cast<double>(timestamp & 0xffffffff) / FRACTIONS_PER_MICROSECOND);
  return UtcTime(std::chrono::seconds(seconds - SECONDS_1900_TO_1970) + Duration(microseconds));
}

}  // namespace

Duration QueryClockOffset(const std::string& host, std::uint16_t port) {
  constexpr char VERSION_4_CLIENT = 0x23;
  constexpr int SERVER_MODE = 4, UNSYNCHRONISED_LEAP = 3, MAX_STRATUM = 15;
  constexpr double TIMEOUT_SECONDS = 3;
  std::string request(PACKET_SIZE, '\0');
  request[0] = VERSION_4_CLIENT;
  const UtcTime sentAt = CurrentClock().UtcNow();
  WriteTime(request, TRANSMIT_TIME_OFFSET, sentAt);

  const auto response = RequestByUdp(host, port, request, TIMEOUT_SECONDS);
  const UtcTime receivedAt = CurrentClock().UtcNow();
  if (!response) throw std::runtime_error("The time server does not respond.");
  if (response->size() < PACKET_SIZE) throw SntpProtocolError("The time server's response is too short.");
  const int firstByte = static_cast<unsigned char>((*response)[0]),
            stratum = static_cast<unsigned char>((*response)[STRATUM_OFFSET]);
  if ((firstByte & 7) != SERVER_MODE || firstByte >> 6 == UNSYNCHRONISED_LEAP || stratum == 0 || stratum > MAX_STRATUM)
    throw SntpProtocolError("The time server is not synchronised.");
  if (response->compare(ORIGINATE_TIME_OFFSET, 8, request, TRANSMIT_TIME_OFFSET, 8) != 0)
    throw SntpProtocolError("The time server's response belongs to another request.");
  return ((ReadTime(*response, RECEIVE_TIME_OFFSET) - sentAt) +
          (ReadTime(*response, TRANSMIT_TIME_OFFSET) - receivedAt)) /
         2;
}

}  // namespace plom
