// Which records say the same, whoever asked for them and when.
#pragma once

#include "PlacemarkData.h"

namespace plom {

// For each record the number of one among the others that says the same, which serves once, or none. Some may be
// missing. On any thread.
std::vector<std::optional<std::size_t>> FindEqual(const std::vector<PlacemarkPtr>& records,
                                                  const std::vector<PlacemarkPtr>& others);

}  // namespace plom
