/*
 * Converts between UTC times and text, independent of the user's language. Formatting splits a
 * time into calendar parts once and then replaces the runs of equal letters in a pattern; the ISO
 * format builds on this and trims the result. Parsing works on a view of the text: small helpers
 * remove what they recognise from its front, and a text is valid only if nothing is left at the
 * end.
 */
#include "DateTime.h"

#include <array>
#include <charconv>

namespace plom {
namespace {

constexpr std::array<std::string_view, 12> MONTH_NAMES{"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                       "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

struct DateTimeParts {
  int Year, Month, Day, Hour, Minute, Second, Microsecond;
};

DateTimeParts SplitTime(UtcTime time) {
  // Rounds down, not towards zero, so times before 1970 work too: one microsecond before 1970 is
  // 23:59:59.999999 on 31 December 1969.
  const auto day = std::chrono::floor<std::chrono::days>(time);
  const std::chrono::year_month_day date(day);
  const std::chrono::hh_mm_ss timeOfDay(time - day);
  return {int(date.year()),
          int(unsigned(date.month())),
          int(unsigned(date.day())),
          int(timeOfDay.hours().count()),
          int(timeOfDay.minutes().count()),
          int(timeOfDay.seconds().count()),
          int(timeOfDay.subseconds().count())};
}

// Never shortens: 2024 with width 1 stays "2024".
std::string PadWithZeros(int value, std::size_t width) {
  std::string digits = std::to_string(value);
  if (digits.size() < width) digits.insert(0, width - digits.size(), '0');
  return digits;
}

// Reads a number with exactly this many digits and removes it from the start of the text. Returns false if the text
// does not start with such a number.
bool ConsumeNumber(std::string_view& text, std::size_t digitCount, int& value) {
  if (text.size() < digitCount) return false;
  const auto [end, error] = std::from_chars(text.data(), text.data() + digitCount, value);
  // std::from_chars stops at the first non-digit, so "7:" fails by its end position. It would
  // accept "-7" as two characters, hence the check for the sign.
  if (error != std::errc() || end != text.data() + digitCount || text.front() == '-') return false;
  text.remove_prefix(digitCount);
  return true;
}

// Leaves the text unchanged if the first character does not match, so callers can use it to test
// for optional parts.
bool ConsumeOneOf(std::string_view& text, std::string_view characters) {
  if (text.empty() || characters.find(text.front()) == std::string_view::npos) return false;
  text.remove_prefix(1);
  return true;
}

int ConsumeFraction(std::string_view& text) {
  int microseconds = 0;
  // "123" gives 100000 + 20000 + 3000 = 123000 microseconds. After six digits the place value is
  // 0, so further digits are consumed but add nothing.
  for (int placeValue = 100000; !text.empty() && text.front() >= '0' && text.front() <= '9'; placeValue /= 10) {
    microseconds += (text.front() - '0') * placeValue;
    text.remove_prefix(1);
  }
  return microseconds;
}

}  // namespace

UtcTime AddSeconds(UtcTime time, double seconds) {
  // Rounds to the nearest microsecond instead of cutting off, as a double often lies slightly
  // below the decimal value meant. Negative seconds go back in time.
  return time + std::chrono::microseconds(std::llround(seconds * 1e6));
}

double SecondsBetween(UtcTime from, UtcTime to) { return std::chrono::duration<double>(to - from).count(); }

std::string FormatTime(UtcTime time, std::string_view pattern) {
  const DateTimeParts timeParts = SplitTime(time);
  std::string text;
  for (std::size_t i = 0; i < pattern.size();) {
    const char patternLetter = pattern[i];
    if (patternLetter == '\'') {
      // Without a closing quote, the rest of the pattern is copied.
      const auto end = std::min(pattern.find('\'', i + 1), pattern.size());
      text += pattern.substr(i + 1, end - i - 1);
      i = end + 1;
      continue;
    }
    // Length of the run of equal letters. It selects the format and the minimum width: for May,
    // "M" gives "5", "MM" gives "05" and "MMM" gives "May".
    const std::size_t equalLetterCount = std::min(pattern.find_first_not_of(patternLetter, i), pattern.size()) - i;
    switch (patternLetter) {
      case 'y':
        text += equalLetterCount == 2 ? PadWithZeros(timeParts.Year % 100, 2)
                                      : PadWithZeros(timeParts.Year, equalLetterCount);
        break;
      case 'M':
        text += equalLetterCount == 3 ? std::string(MONTH_NAMES[timeParts.Month - 1])
                                      : PadWithZeros(timeParts.Month, equalLetterCount);
        break;
      case 'd': text += PadWithZeros(timeParts.Day, equalLetterCount); break;
      case 'H': text += PadWithZeros(timeParts.Hour, equalLetterCount); break;
      case 'm': text += PadWithZeros(timeParts.Minute, equalLetterCount); break;
      case 's': text += PadWithZeros(timeParts.Second, equalLetterCount); break;
      case 'f':
        // Cuts off and does not round: 123999 microseconds with "fff" gives "123", so the fraction
        // cannot carry into the seconds. Beyond six letters, zeros are appended.
        text += PadWithZeros(timeParts.Microsecond, 6).substr(0, equalLetterCount) +
                std::string(equalLetterCount > 6 ? equalLetterCount - 6 : 0, '0');
        break;
      default: text.append(equalLetterCount, patternLetter);
    }
    i += equalLetterCount;
  }
  return text;
}

std::optional<UtcTime> ParseIsoTime(std::string_view text) {
  // Defaults for parts that the text leaves out: "2019-07" is midnight on 1 July 2019.
  int year = 0, month = 1, day = 1, hour = 0, minute = 0, second = 0, microsecond = 0, totalOffsetMinutes = 0;
  if (!ConsumeNumber(text, 4, year)) return {};
  if (ConsumeOneOf(text, "-") && !ConsumeNumber(text, 2, month)) return {};
  if (ConsumeOneOf(text, "-") && !ConsumeNumber(text, 2, day)) return {};
  if (ConsumeOneOf(text, "T ")) {
    if (!ConsumeNumber(text, 2, hour) || !ConsumeOneOf(text, ":") || !ConsumeNumber(text, 2, minute)) return {};
    if (ConsumeOneOf(text, ":") && !ConsumeNumber(text, 2, second)) return {};
    if (ConsumeOneOf(text, ".,")) microsecond = ConsumeFraction(text);
    // Must be read before ConsumeOneOf() removes the sign. The sign applies to hours and minutes
    // alike: "-05:30" is -330 minutes.
    const bool isOffsetNegative = text.starts_with('-');
    if (!ConsumeOneOf(text, "Zz") && ConsumeOneOf(text, "+-")) {
      int offsetHours = 0, offsetMinutes = 0;
      if (!ConsumeNumber(text, 2, offsetHours)) return {};
      ConsumeOneOf(text, ":");
      if (!text.empty() && !ConsumeNumber(text, 2, offsetMinutes)) return {};
      totalOffsetMinutes = (isOffsetNegative ? -1 : 1) * (offsetHours * 60 + offsetMinutes);
    }
  }
  const std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(month), std::chrono::day(day)};
  // Rejects leftover text and dates such as 30 February. Hour 24 and second 60 are accepted and
  // roll over: 24:00 becomes 00:00 of the next day.
  if (!text.empty() || !date.ok() || hour > 24 || minute > 59 || second > 60) return {};
  // Local time minus offset is UTC: 10:00+02:00 gives 0 - 120 minutes, so 08:00.
  return std::chrono::sys_days(date) + std::chrono::hours(hour) + std::chrono::minutes(minute - totalOffsetMinutes) +
         std::chrono::seconds(second) + std::chrono::microseconds(microsecond);
}

std::string FormatIsoTime(UtcTime time) {
  std::string text = FormatTime(time, "yyyy-MM-ddTHH:mm:ss.ffffff");
  // Trimming stops at the decimal point at the latest, so the zero in "10:20:30.000000" survives.
  // The point itself is removed next.
  text.erase(text.find_last_not_of('0') + 1);
  if (text.back() == '.') text.pop_back();
  return text + "Z";
}

UtcTime FromUnixTime(std::int64_t milliseconds) { return UtcTime(std::chrono::milliseconds(milliseconds)); }

std::int64_t ToUnixTime(UtcTime time) {
  // Rounds to the nearest millisecond: 1999 microseconds become 2.
  return std::chrono::round<std::chrono::milliseconds>(time.time_since_epoch()).count();
}

}  // namespace plom
