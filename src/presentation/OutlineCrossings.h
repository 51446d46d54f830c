// Repairs outlines of areas that cross themselves. Some records have such outlines.
#pragma once

#include <vector>

#include "Placement.h"

namespace plom {

// Returns the area that the ring encloses, seen from above, as rings that cross neither themselves nor each other. A
// ring that does not cross itself is returned unchanged, even if it touches itself. If it crosses itself too often, the
// result is empty. The ring is open: its end does not repeat the first vertex.
std::vector<std::vector<Vector3>> CutRingAtCrossings(const std::vector<Vector3>& ring);

}  // namespace plom
