// Points in time in UTC, with a precision of microseconds.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace plom {

using UtcTime = std::chrono::sys_time<std::chrono::microseconds>;

UtcTime AddSeconds(UtcTime time, double seconds);
double SecondsBetween(UtcTime from, UtcTime to);

// Replaces yyyy, MM, MMM ("Jan"), dd, HH, mm, ss, fff and ffffff (fraction of the second) in the pattern. Other letters
// and text in 'quotes' are copied.
std::string FormatTime(UtcTime time, std::string_view pattern);

// Parses ISO 8601 with or without fraction and offset, also only year and month ("2019-07"). Without an offset the time
// is UTC. Returns std::nullopt for any other text.
std::optional<UtcTime> ParseIsoTime(std::string_view text);
// Returns a text such as "2024-05-01T10:20:30.123Z", with up to six decimals and no trailing zeros.
std::string FormatIsoTime(UtcTime time);

// Unix time: milliseconds since 1970.
UtcTime FromUnixTime(std::int64_t milliseconds);
std::int64_t ToUnixTime(UtcTime time);

}  // namespace plom
