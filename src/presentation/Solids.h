// Creates the meshes of simple solids. Positions are in metres, y is up.
#pragma once

#include <vector>

#include "Mesh.h"

namespace plom {

// A horizontal ring of vertices round the y axis. With a radius of 0 it is a single point, such as the tip of a cone.
struct SolidRing {
  float Radius;
  float Y;
  float OffsetX = 0;
};

// Connects the rings, from the lowest to the highest, and closes both ends. cornerCount is the number of vertices in a
// ring. Four vertices form a square with sides parallel to the axes, at the distance Radius from the centre. Otherwise,
// the vertices are on a circle.
MeshData SolidFromRings(const std::vector<SolidRing>& rings, int cornerCount);
// Returns the convex hull of the points.
MeshData CreateConvexHull(const std::vector<Vector3>& points);

// Scales the solid so that it fills a box of 1 × 1 × 1 m above y = 0.
MeshData FitIntoUnitBox(MeshData solid);

}  // namespace plom
