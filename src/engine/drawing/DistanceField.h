// Computes how far each pixel is from an outline. Letters that are drawn from this distance field are sharp at any
// size.
#pragma once

#include <cstdint>
#include <vector>

#include "Placement.h"

namespace plom {

struct OutlineEdge {
  Vector2 From, To;  // pixels, y up
};

// Returns one byte for each pixel, row 0 at the bottom: 128 on the outline, 255 if the pixel is `spread` pixels or more
// inside the outline, 0 if it is as far outside.
std::vector<std::uint8_t> MakeDistanceField(const std::vector<OutlineEdge>& edges, int width, int height, int spread);

}  // namespace plom
