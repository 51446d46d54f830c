// What travels in a relay's data frames, as JSON.
#pragma once

#include <memory>
#include <string>

#include "GnssBridgeMessagesDispatcher.h"

namespace plom {

// Throws what is wrong with the text.
std::unique_ptr<IGnssMessage> ReadGnssMessage(const std::string& text);
std::string WriteGnssMessage(const GnssData& fix);

}  // namespace plom
