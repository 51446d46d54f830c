// Outlines of areas that cross themselves, as some records have them.
#pragma once

#include <vector>

#include "Placement.h"

namespace plom {

// What the ring encloses, seen from above, as rings that cross neither themselves nor each other. One that only touches
// itself comes back as it is; one that crosses itself everywhere encloses nothing that could be filled. The ring is not
// closed.
std::vector<std::vector<Vector3>> CutAtCrossings(const std::vector<Vector3>& ring);

}  // namespace plom
