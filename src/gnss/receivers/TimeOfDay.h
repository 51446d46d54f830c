// Times of day as receivers write them, and spans of time as the log does.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "GnssMetaInfo.h"

namespace plom {

// "HHmmss" with or without a fraction; nothing for any other text.
std::optional<Duration> ParseTimeOfDay(std::string_view text);

Duration SecondsToDuration(double seconds);  // rounded to microseconds

// "-1.02:00:01.5000000", days and fraction only when there are some.
std::string DurationText(Duration duration);
std::optional<Duration> ParseDuration(std::string_view text);  // nothing for any other text

}  // namespace plom
