// Finds records with equal content in two lists.
#pragma once

#include "PlacemarkData.h"

namespace plom {

// Returns for each record the index of an equal one among the others, or nullopt. Each of the others is used only once.
// Null pointers are never equal. May run on any thread.
std::vector<std::optional<std::size_t>> FindEqual(const std::vector<PlacemarkPtr>& records,
                                                  const std::vector<PlacemarkPtr>& others);

}  // namespace plom
