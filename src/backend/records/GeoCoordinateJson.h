// A coordinate in JSON: {"Latitude", "Longitude", "Altitude", "HasAltitude"}.
#pragma once

#include "GeoCoordinate.h"
#include "Json.h"

namespace plom {

PLOM_DESCRIBE(GeoCoordinate, Latitude, Longitude, Altitude, HasAltitude)

}  // namespace plom
