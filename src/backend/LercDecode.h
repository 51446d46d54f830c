// Decodes terrain heights that are stored with limited-error raster compression (LERC).
#pragma once

#include <string_view>

#include "Geodata.h"

namespace plom {

// Returns the heights row by row, in the stored order. Cells without a height get one from their neighbours. If no cell
// has a height, Heights is empty. Throws std::runtime_error if the data is invalid, truncated, too large or has several
// layers.
EllipsoidData LercToEllipsoidData(std::string_view lercData);

}  // namespace plom
