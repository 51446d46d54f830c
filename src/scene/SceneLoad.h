// Describes one load of the scene. Terrain, placemarks, tags and models are loaded for the same team and round the same
// centre.
#pragma once

#include <string>

#include "ForegroundTimeout.h"
#include "GeoCoordinate.h"

namespace plom {

constexpr int SECONDS_BEFORE_CACHE_FALLBACK = 5;  // if there is no response by then, cached data is shown
// Limit of the growing pause between retries. With a longer one, objects would stay missing long after an outage.
constexpr double MAX_RETRY_INTERVAL_SECONDS = 60;

struct SceneLoad {
  int LoadNumber = 0;  // increases with each load
  std::string CompanySlug, TeamSlug;
  GeoCoordinate Centre;
  std::shared_ptr<const plom::ForegroundTimeout> Timeout;  // if it ends without a response, cached data is shown
};

}  // namespace plom
