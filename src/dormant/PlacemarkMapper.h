// The working record of a placemark from the full one.
#pragma once

#include "PlacemarkData.h"

namespace plom {

// Geometry, lists and type data are shared. Without a record the problem is logged and an empty one returned.
PlacemarkPtr MapPlacemarkFullDataToBaseDataViewModel(const PlacemarkFullDataViewModel* placemarkFullData);

}  // namespace plom
