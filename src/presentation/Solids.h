// Meshes of plain solids. Metres, y up.
#pragma once

#include <vector>

#include "Mesh.h"

namespace plom {

// A ring of corners around the y axis, or its tip when the radius is 0.
struct SolidRing {
  float Radius;
  float Y;
  float OffsetX = 0;
};

// Rings joined from the bottom up, closed at both ends. Four corners make a square whose sides run
// along the axes, the radius away from them; others lie on the circle.
MeshData SolidFromRings(const std::vector<SolidRing>& rings, int corners);
// The smallest convex solid around the points.
MeshData ConvexSolid(const std::vector<Vector3>& points);

// Stretches the solid to fill a box of 1 × 1 × 1 that stands on y = 0.
MeshData FilledUnitBox(MeshData solid);

}  // namespace plom
