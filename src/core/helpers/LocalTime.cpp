#include "LocalTime.h"

#include <ctime>

namespace plom {

UtcTime ToLocalTime(UtcTime time) {
  const std::time_t seconds = std::chrono::system_clock::to_time_t(time);
  std::tm local{};
  localtime_r(&seconds, &local);
  return time + std::chrono::seconds(local.tm_gmtoff);
}

}  // namespace plom
