/*
 * Converts between timestamps and calendar days with the C library's time zone rules, so the
 * results depend on the zone set on the device.
 */
#include "LocalDate.h"

#include <ctime>

#include "Text.h"

namespace plom {

std::chrono::year_month_day LocalDateOf(std::int64_t unixMilliseconds) {
  using namespace std::chrono;
  // Rounds down also before 1970: -1 ms becomes second -1, which is still 1969 in UTC, where
  // truncation would give 0.
  const std::time_t seconds = floor<std::chrono::seconds>(milliseconds(unixMilliseconds)).count();
  std::tm localTime{};
  localtime_r(&seconds, &localTime);
  return year(localTime.tm_year + 1900) / (localTime.tm_mon + 1) / localTime.tm_mday;
}

std::int64_t StartOfLocalDay(std::chrono::year_month_day date) {
  std::tm localTime{};
  localTime.tm_year = static_cast<int>(date.year()) - 1900;
  localTime.tm_mon = static_cast<int>(static_cast<unsigned>(date.month())) - 1;
  localTime.tm_mday = static_cast<int>(static_cast<unsigned>(date.day()));
  // With -1, mktime() finds out whether summer time applies on that date; 0 would shift the start
  // of a summer day by an hour.
  localTime.tm_isdst = -1;
  return static_cast<std::int64_t>(std::mktime(&localTime)) * 1000;
}

std::string LocalDateText(std::int64_t unixMilliseconds) {
  const std::chrono::year_month_day date = LocalDateOf(unixMilliseconds);
  return Format("{0:D4}-{1:D2}-{2:D2}", static_cast<int>(date.year()), static_cast<unsigned>(date.month()),
                static_cast<unsigned>(date.day()));
}

}  // namespace plom
