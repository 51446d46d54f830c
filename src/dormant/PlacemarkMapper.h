// Converts a full placemark record to the base record that the scene uses.
#pragma once

#include "PlacemarkData.h"

namespace plom {

// Both records share the geometry and the type data. If the argument is null, logs an error and returns an empty
// record.
PlacemarkPtr MapPlacemarkFullDataToBaseDataViewModel(const PlacemarkFullDataViewModel* placemarkFullData);

}  // namespace plom
