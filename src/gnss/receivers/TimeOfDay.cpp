#include "TimeOfDay.h"

#include <cmath>

#include "Text.h"

namespace plom {

std::optional<Duration> ParseTimeOfDay(std::string_view text) {
  constexpr std::size_t WHOLE_DIGITS = 6;
  constexpr int LEAP_SECOND = 60;
  const bool isDecimal = text.find_first_not_of("0123456789.") == std::string_view::npos;
  if (!isDecimal || text.size() < WHOLE_DIGITS || text.find('.') < WHOLE_DIGITS) return {};
  const auto twoDigits = [&](std::size_t at) { return (text[at] - '0') * 10 + text[at + 1] - '0'; };
  const int hours = twoDigits(0), minutes = twoDigits(2);
  const auto seconds = ParseDouble(text.substr(4));
  if (!seconds || hours > 23 || minutes > 59 || *seconds >= LEAP_SECOND + 1) return {};
  return std::chrono::hours(hours) + std::chrono::minutes(minutes) + SecondsToDuration(*seconds);
}

Duration SecondsToDuration(double seconds) {
  // Limits invalid values, so that the integer does not overflow.
  constexpr double MAX_SECONDS = 1e12;
  return Duration(std::llround(std::clamp(seconds, -MAX_SECONDS, MAX_SECONDS) * 1e6));
}

std::optional<Duration> ParseDuration(std::string_view text) {
  constexpr std::string_view CLOCK = "hh:mm:ss";
  const bool isNegative = text.starts_with('-');
  if (isNegative) text.remove_prefix(1);
  std::int64_t days = 0;
  if (const auto point = text.find('.'); point < text.find(':')) {
    const auto number = ParseInteger(text.substr(0, point));
    if (!number || *number < 0 || *number > 1e8) return {};
    days = *number;
    text.remove_prefix(point + 1);
  }
  if (text.size() < CLOCK.size() || text[2] != ':' || text[5] != ':') return {};
  const auto time = ParseTimeOfDay(Replace(text, ":", ""));
  if (!time) return {};
  const Duration duration = std::chrono::days(days) + *time;
  return isNegative ? -duration : duration;
}

std::string DurationText(Duration duration) {
  constexpr std::int64_t TENTH_MICROSECONDS = 10;
  const auto days = std::chrono::floor<std::chrono::days>(std::chrono::abs(duration));
  const std::chrono::hh_mm_ss parts(std::chrono::abs(duration) - days);
  std::string text = duration.count() < 0 ? "-" : "";
  if (days.count() > 0) text += Format("{0}.", days.count());
  text += Format("{0:D2}:{1:D2}:{2:D2}", parts.hours().count(), parts.minutes().count(), parts.seconds().count());
  const std::int64_t fraction = parts.subseconds().count() * TENTH_MICROSECONDS;
  return fraction == 0 ? text : text + Format(".{0:D7}", fraction);
}

}  // namespace plom
