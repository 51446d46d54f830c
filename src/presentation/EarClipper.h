// Triangulates polygons, and extrudes them to prisms.
#pragma once

#include <vector>

#include "Mesh.h"

namespace plom {

// Returns the vertex indices of the triangles. If x points right and y up, they are clockwise, whatever the ring's
// direction is. The ring is open: its end does not repeat the first vertex. Duplicate vertices and vertices on straight
// sides are allowed.
std::vector<std::uint32_t> Triangulate(const std::vector<Vector2>& ring);

// Extrudes the area that the ring encloses, seen from above: upwards, or downwards if the extrusion is negative. The
// mesh is empty if the ring crosses itself too often.
MeshData ExtrudedPolygon(const std::vector<Vector3>& ring, float extrusionHeight);

}  // namespace plom
