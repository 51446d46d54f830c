// Asks a network time server how far the phone's clock is off.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

#include "GnssMetaInfo.h"

namespace plom {

// Thrown if the server has responded, but its time cannot be used.
class SntpProtocolError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// Queries a time server, and returns the server's time minus the phone's time. Blocks, so call it on a worker thread.
// Resolves the host name each time. Throws std::runtime_error if there is no response.
Duration QueryClockOffset(const std::string& host, std::uint16_t port);

}  // namespace plom
