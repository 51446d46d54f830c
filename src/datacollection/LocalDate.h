// Dates in the phone's time zone. Records store them as milliseconds since 1970, UTC.
#pragma once

#include <chrono>
#include <string>

namespace plom {

std::chrono::year_month_day LocalDateOf(std::int64_t unixMilliseconds);
std::int64_t StartOfLocalDay(std::chrono::year_month_day date);
std::string LocalDateText(std::int64_t unixMilliseconds);  // "2021-04-01"

}  // namespace plom
