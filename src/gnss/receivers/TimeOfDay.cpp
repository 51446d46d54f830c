/*
 * Converts between text and durations that count microseconds. ParseDuration() strips the sign and
 * the days, then leaves the clock part to ParseTimeOfDay(), so both share the same range checks.
 */
#include "TimeOfDay.h"

#include <cmath>

#include "Text.h"

namespace plom {

std::optional<Duration> ParseTimeOfDay(std::string_view text) {
  constexpr std::size_t DIGITS_BEFORE_POINT = 6;
  constexpr int LEAP_SECOND = 60;
  const bool isDecimal = text.find_first_not_of("0123456789.") == std::string_view::npos;
  // A point before index 6 means that digits are missing, as in "12345.6". Text without a point
  // passes, because npos is larger.
  if (!isDecimal || text.size() < DIGITS_BEFORE_POINT || text.find('.') < DIGITS_BEFORE_POINT) return {};
  const auto parseTwoDigits = [&](std::size_t index) { return (text[index] - '0') * 10 + text[index + 1] - '0'; };
  const int hours = parseTwoDigits(0), minutes = parseTwoDigits(2);
  const auto seconds = ParseDouble(text.substr(4));
  // Seconds below 61 allow a leap second, so "235960" gives 24 hours, a full day.
  if (!seconds || hours > 23 || minutes > 59 || *seconds >= LEAP_SECOND + 1) return {};
  return std::chrono::hours(hours) + std::chrono::minutes(minutes) + SecondsToDuration(*seconds);
}

Duration SecondsToDuration(double seconds) {
  // Limits the seconds, so that the integer does not overflow.
  constexpr double MAX_SECONDS = 1e12;
  // The limit gives at most 1e18 microseconds, which fits into 64 bits.
  return Duration(std::llround(std::clamp(seconds, -MAX_SECONDS, MAX_SECONDS) * 1e6));
}

std::optional<Duration> ParseDuration(std::string_view text) {
  constexpr std::string_view CLOCK_FORMAT = "hh:mm:ss";
  const bool isNegative = text.starts_with('-');
  if (isNegative) text.remove_prefix(1);
  std::int64_t days = 0;
  // Only a point before the first colon separates days. In "1.02:00:01.5", that is index 1, and
  // the later point starts the fraction.
  if (const auto pointIndex = text.find('.'); pointIndex < text.find(':')) {
    const auto dayCount = ParseInteger(text.substr(0, pointIndex));
    // 1e8 days are 8.64e18 microseconds, just within 64 bits.
    if (!dayCount || *dayCount < 0 || *dayCount > 1e8) return {};
    days = *dayCount;
    text.remove_prefix(pointIndex + 1);
  }
  if (text.size() < CLOCK_FORMAT.size() || text[2] != ':' || text[5] != ':') return {};
  const auto timeOfDay = ParseTimeOfDay(Replace(text, ":", ""));
  if (!timeOfDay) return {};
  const Duration duration = std::chrono::days(days) + *timeOfDay;
  return isNegative ? -duration : duration;
}

std::string DurationText(Duration duration) {
  constexpr std::int64_t TENTHS_PER_MICROSECOND = 10;
  // Splits the absolute value, so that the sign is written once and no part is negative.
  const auto days = std::chrono::floor<std::chrono::days>(std::chrono::abs(duration));
  const std::chrono::hh_mm_ss clockParts(std::chrono::abs(duration) - days);
  std::string text = duration.count() < 0 ? "-" : "";
  if (days.count() > 0) text += Format("{0}.", days.count());
  text += Format("{0:D2}:{1:D2}:{2:D2}", clockParts.hours().count(), clockParts.minutes().count(),
                 clockParts.seconds().count());
  // Half a second is 500000 microseconds, which gives the seven digits 5000000.
  const std::int64_t fraction = clockParts.subseconds().count() * TENTHS_PER_MICROSECOND;
  return fraction == 0 ? text : text + Format(".{0:D7}", fraction);
}

}  // namespace plom
