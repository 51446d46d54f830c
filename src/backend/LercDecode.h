// Decodes terrain heights that are stored with limited-error raster compression (LERC).
#pragma once

#include <string_view>

#include "Geodata.h"

namespace plom {

// Heights are in the blob's order. Gaps are filled from the cells around them; without any valid height the list is
// empty. Throws std::runtime_error if the data is invalid, truncated, too large or has more than one layer.
EllipsoidData LercToEllipsoidData(std::string_view lercData);

}  // namespace plom
