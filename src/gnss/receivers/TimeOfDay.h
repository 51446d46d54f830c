// Parses times of day from receivers, and converts durations to text and back.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "GnssMetaInfo.h"

namespace plom {

// Parses "HHmmss", with or without a fraction. Empty for any other text.
std::optional<Duration> ParseTimeOfDay(std::string_view text);

Duration SecondsToDuration(double seconds);  // rounded to microseconds

// Returns a text with days, hours, minutes and seconds, such as "-1.02:00:01.5000000". Leaves out the days or the
// fraction if they are 0.
std::string DurationText(Duration duration);
std::optional<Duration> ParseDuration(std::string_view text);  // reads the format of DurationText(), or returns empty

}  // namespace plom
