// Reads terrain heights from a blob of limited-error raster compression.
#pragma once

#include <string_view>

#include "Geodata.h"

namespace plom {

// The heights in the blob's order, none where it has no data at all; gaps are filled from around. What is broken,
// truncated, too large or no single layer is an std::runtime_error.
EllipsoidData LercToEllipsoidData(std::string_view lercData);

}  // namespace plom
