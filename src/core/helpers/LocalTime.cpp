#include "LocalTime.h"

#include <ctime>

namespace plom {

UtcTime ToLocalTime(UtcTime time) {
  const std::time_t unixSeconds = std::chrono::system_clock::to_time_t(time);
  std::tm localFields{};
  localtime_r(&unixSeconds, &localFields);
  return time + std::chrono::seconds(localFields.tm_gmtoff);
}

}  // namespace plom
