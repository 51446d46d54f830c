// Asks a network time server how far the phone's clock is off.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

#include "GnssMetaInfo.h"

namespace plom {

// The server answered, but with no time that may be used.
class SntpProtocolError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// What to add to the phone's clock. Blocks: for worker threads. Resolves the name each time. An std::runtime_error when
// nobody answers.
Duration QueryClockOffset(const std::string& host, std::uint16_t port);

}  // namespace plom
