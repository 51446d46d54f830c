// The JSON messages in a relay's data frames.
#pragma once

#include <memory>
#include <string>

#include "GnssBridgeMessagesDispatcher.h"

namespace plom {

// Reads a fix or an antenna's offset. Throws an exception if the text is invalid.
std::unique_ptr<IGnssMessage> ReadGnssMessage(const std::string& text);
std::string WriteGnssMessage(const GnssData& fix);

}  // namespace plom
