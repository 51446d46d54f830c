// Decodes terrain heights that are stored with limited-error raster compression (LERC).
#pragma once

#include <string_view>

#include "Geodata.h"

namespace plom {

// Returns the heights in the blob's order. Cells without one get it from their neighbours; if all lack it, the list is
// empty. Throws std::runtime_error if the data is invalid, truncated, too large or has several layers.
EllipsoidData LercToEllipsoidData(std::string_view lercData);

}  // namespace plom
