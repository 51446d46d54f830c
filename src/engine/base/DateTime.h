// Points in time, in UTC, with microseconds.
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

// Patterns use yyyy, MM, dd, HH, mm, ss, fff (and ffffff), MMM; any other letter stands for itself, as does text in
// 'quotes'.
std::string FormatTime(UtcTime time, std::string_view pattern);

// ISO 8601 as services write it: with or without fraction and offset, also a year and month alone ("2019-07"). Without
// an offset the time counts as UTC.
std::optional<UtcTime> ParseIsoTime(std::string_view text);
// "2024-05-01T10:20:30.123Z", with as many decimals as the time has.
std::string IsoTime(UtcTime time);

// Milliseconds since 1970.
UtcTime FromUnixTime(std::int64_t milliseconds);
std::int64_t ToUnixTime(UtcTime time);

}  // namespace plom
