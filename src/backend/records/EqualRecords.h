// Finds records with equal content in two lists.
#pragma once

#include "PlacemarkData.h"

namespace plom {

// For each record, returns the index of an equal record in `others`, or nullopt. Returns each index only once. Null
// pointers are never equal. May run on any thread.
std::vector<std::optional<std::size_t>> FindEqualRecords(const std::vector<PlacemarkPtr>& records,
                                                         const std::vector<PlacemarkPtr>& others);

}  // namespace plom
