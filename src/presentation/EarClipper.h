// Polygons cut into triangles, and prisms of them.
#pragma once

#include <vector>

#include "Mesh.h"

namespace plom {

// Indices of triangles, clockwise for a viewer to whom x points right and y up, whichever way the ring runs. The ring
// is not closed; corners that repeat or lie on a straight side are allowed.
std::vector<std::uint32_t> Triangulate(const std::vector<Vector2>& ring);

// What a ring of positions encloses, seen from above, raised (or, when negative, lowered) by the extrusion. Nothing
// where it crosses itself everywhere.
MeshData ExtrudedPolygon(const std::vector<Vector3>& ring, float extrusion);

}  // namespace plom
