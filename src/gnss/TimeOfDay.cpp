#include "TimeOfDay.h"

#include <charconv>
#include <cmath>

namespace plom {

std::optional<Duration> ParseTimeOfDay(std::string_view text) {
  constexpr std::size_t WHOLE_DIGITS = 6;
  constexpr int LEAP_SECOND = 60;
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  if (text.size() < WHOLE_DIGITS || !std::all_of(text.begin(), text.begin() + WHOLE_DIGITS, isDigit)) return {};
  const auto pair = [&](std::size_t at) { return (text[at] - '0') * 10 + text[at + 1] - '0'; };
  const int hours = pair(0), minutes = pair(2);
  double seconds = 0;
  const auto [end, error] =
      std::from_chars(text.data() + 4, text.data() + text.size(), seconds, std::chars_format::fixed);
  if (error != std::errc() || end != text.data() + text.size()) return {};
  if (hours > 23 || minutes > 59 || seconds >= LEAP_SECOND + 1) return {};
  return std::chrono::hours(hours) + std::chrono::minutes(minutes) + SecondsToDuration(seconds);
}

Duration SecondsToDuration(double seconds) {
  constexpr double LONGEST = 1e12;  // what is no time in any case must not overflow
  return Duration(std::llround(std::clamp(seconds, -LONGEST, LONGEST) * 1e6));
}

}  // namespace plom
