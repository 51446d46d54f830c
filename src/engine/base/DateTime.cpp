#include "DateTime.h"

#include <array>
#include <charconv>

namespace plom {
namespace {

constexpr std::array<std::string_view, 12> MONTHS{"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                  "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

struct Parts {
  int Year, Month, Day, Hour, Minute, Second, Microsecond;
};

Parts PartsOf(UtcTime time) {
  const auto day = std::chrono::floor<std::chrono::days>(time);
  const std::chrono::year_month_day date(day);
  const std::chrono::hh_mm_ss clock(time - day);
  return {int(date.year()),
          int(unsigned(date.month())),
          int(unsigned(date.day())),
          int(clock.hours().count()),
          int(clock.minutes().count()),
          int(clock.seconds().count()),
          int(clock.subseconds().count())};
}

std::string Padded(int value, std::size_t width) {
  std::string digits = std::to_string(value);
  if (digits.size() < width) digits.insert(0, width - digits.size(), '0');
  return digits;
}

// Takes exactly that many digits off the front.
bool TakeNumber(std::string_view& text, std::size_t digits, int& value) {
  if (text.size() < digits) return false;
  const auto [end, error] = std::from_chars(text.data(), text.data() + digits, value);
  if (error != std::errc() || end != text.data() + digits || text.front() == '-') return false;
  text.remove_prefix(digits);
  return true;
}

bool Take(std::string_view& text, std::string_view anyOf) {
  if (text.empty() || anyOf.find(text.front()) == std::string_view::npos) return false;
  text.remove_prefix(1);
  return true;
}

int TakeFraction(std::string_view& text) {
  int microseconds = 0;
  for (int place = 100000; !text.empty() && text.front() >= '0' && text.front() <= '9'; place /= 10) {
    microseconds += (text.front() - '0') * place;
    text.remove_prefix(1);
  }
  return microseconds;
}

}  // namespace

UtcTime AddSeconds(UtcTime time, double seconds) {
  return time + std::chrono::microseconds(std::llround(seconds * 1e6));
}

double SecondsBetween(UtcTime from, UtcTime to) { return std::chrono::duration<double>(to - from).count(); }

std::string FormatTime(UtcTime time, std::string_view pattern) {
  const Parts parts = PartsOf(time);
  std::string text;
  for (std::size_t i = 0; i < pattern.size();) {
    const char letter = pattern[i];
    if (letter == '\'') {
      const auto end = std::min(pattern.find('\'', i + 1), pattern.size());
      text += pattern.substr(i + 1, end - i - 1);
      i = end + 1;
      continue;
    }
    const std::size_t run = std::min(pattern.find_first_not_of(letter, i), pattern.size()) - i;
    switch (letter) {
      case 'y': text += run == 2 ? Padded(parts.Year % 100, 2) : Padded(parts.Year, run); break;
      case 'M': text += run == 3 ? std::string(MONTHS[parts.Month - 1]) : Padded(parts.Month, run); break;
      case 'd': text += Padded(parts.Day, run); break;
      case 'H': text += Padded(parts.Hour, run); break;
      case 'm': text += Padded(parts.Minute, run); break;
      case 's': text += Padded(parts.Second, run); break;
      case 'f': text += Padded(parts.Microsecond, 6).substr(0, run) + std::string(run > 6 ? run - 6 : 0, '0'); break;
      default: text.append(run, letter);
    }
    i += run;
  }
  return text;
}

std::optional<UtcTime> ParseIsoTime(std::string_view text) {
  int year = 0, month = 1, day = 1, hour = 0, minute = 0, second = 0, microsecond = 0, offsetMinutes = 0;
  if (!TakeNumber(text, 4, year)) return {};
  if (Take(text, "-") && !TakeNumber(text, 2, month)) return {};
  if (Take(text, "-") && !TakeNumber(text, 2, day)) return {};
  if (Take(text, "T ")) {
    if (!TakeNumber(text, 2, hour) || !Take(text, ":") || !TakeNumber(text, 2, minute)) return {};
    if (Take(text, ":") && !TakeNumber(text, 2, second)) return {};
    if (Take(text, ".,")) microsecond = TakeFraction(text);
    const bool isWest = text.starts_with('-');
    if (!Take(text, "Zz") && Take(text, "+-")) {
      int hours = 0, minutes = 0;
      if (!TakeNumber(text, 2, hours)) return {};
      Take(text, ":");
      if (!text.empty() && !TakeNumber(text, 2, minutes)) return {};
      offsetMinutes = (isWest ? -1 : 1) * (hours * 60 + minutes);
    }
  }
  const std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(month), std::chrono::day(day)};
  if (!text.empty() || !date.ok() || hour > 24 || minute > 59 || second > 60) return {};
  return std::chrono::sys_days(date) + std::chrono::hours(hour) + std::chrono::minutes(minute - offsetMinutes) +
         std::chrono::seconds(second) + std::chrono::microseconds(microsecond);
}

std::string IsoTime(UtcTime time) {
  std::string text = FormatTime(time, "yyyy-MM-ddTHH:mm:ss.ffffff");
  text.erase(text.find_last_not_of('0') + 1);
  if (text.back() == '.') text.pop_back();
  return text + "Z";
}

UtcTime FromUnixTime(std::int64_t milliseconds) { return UtcTime(std::chrono::milliseconds(milliseconds)); }

std::int64_t ToUnixTime(UtcTime time) {
  return std::chrono::round<std::chrono::milliseconds>(time.time_since_epoch()).count();
}

}  // namespace plom
