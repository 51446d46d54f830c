// One load of what lies round a place: terrain, placemarks, tags and models, all for one team and round one centre.
#pragma once

#include <string>

#include "ForegroundTimeout.h"
#include "GeoCoordinate.h"

namespace plom {

constexpr int SECONDS_BEFORE_CACHE_FALLBACK = 5;  // where a newer answer does not come
// One pause that grows on would leave things out long after the service is back.
constexpr double MAX_RETRY_INTERVAL_SECONDS = 60;

struct SceneLoad {
  int Number = 0;  // newer ones have greater numbers
  std::string CompanySlug, TeamSlug;
  GeoCoordinate Centre;
  std::shared_ptr<const plom::ForegroundTimeout> Timeout;  // the user's: once it is over, what is known serves
};

}  // namespace plom
