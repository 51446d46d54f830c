// What becomes of a band on the ground where a pit is open.
#pragma once

#include "Mesh.h"

namespace plom {

// In the band's own frame, metres.
struct PitOpening {
  Vector3 Centre{0};  // the middle of its rim
  float Radius = 0;
  float Depth = 0;
};

// Nothing stays over the pit, and walls run down to its floor where the band meets the rim. The result needs normals.
MeshData CutAtPit(const MeshData& band, const PitOpening& pit);

}  // namespace plom
