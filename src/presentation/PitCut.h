// Cuts the marks on the ground where the user has opened a pit.
#pragma once

#include "Mesh.h"

namespace plom {

// The pit in the local space of a mark, in metres.
struct PitOpening {
  Vector3 Centre{0};  // of the pit's upper rim
  float Radius = 0;
  float Depth = 0;
};

// Returns the mark without its part above the pit. Where the mark meets the pit's rim, a strip continues down the wall
// to the floor. The result has no normals yet.
MeshData CutMarkAtPit(const MeshData& mark, const PitOpening& pit);

}  // namespace plom
