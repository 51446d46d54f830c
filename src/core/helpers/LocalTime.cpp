/*
 * Shifts a time by the offset that the local time zone has at that moment: at UTC+2, 10:00 becomes
 * 12:00.
 */
#include "LocalTime.h"

#include <ctime>

namespace plom {

UtcTime ToLocalTime(UtcTime time) {
  const std::time_t unixSeconds = std::chrono::system_clock::to_time_t(time);
  std::tm localTimeFields{};
  localtime_r(&unixSeconds, &localTimeFields);
  return time + std::chrono::seconds(localTimeFields.tm_gmtoff);
}

}  // namespace plom
