// Times of day as receivers write them.
#pragma once

#include <optional>
#include <string_view>

#include "GnssMetaInfo.h"

namespace plom {

// "HHmmss" with or without a fraction; nothing for any other text.
std::optional<Duration> ParseTimeOfDay(std::string_view text);

Duration SecondsToDuration(double seconds);  // rounded to microseconds

}  // namespace plom
