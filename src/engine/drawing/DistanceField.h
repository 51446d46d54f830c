// How far each pixel lies from an outline: letters drawn from it stay sharp at any size.
#pragma once

#include <cstdint>
#include <vector>

#include "Placement.h"

namespace plom {

struct OutlineEdge {
  Vector2 From, To;  // pixels, y up
};

// One byte a pixel, row 0 at the bottom: 128 on the outline, 255 that many pixels inside, 0 that many outside.
std::vector<std::uint8_t> MakeDistanceField(const std::vector<OutlineEdge>& edges, int width, int height, int spread);

}  // namespace plom
