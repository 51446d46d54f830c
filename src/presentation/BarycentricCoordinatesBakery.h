// Writes barycentric coordinates into a mesh, so that a shader can draw the edges of its triangles as a wireframe.
#pragma once

#include <vector>

#include "Mesh.h"

namespace plom {

enum class BarycentricMarker { None, First, Second, Third };

struct BarycentricCoordinatesBakery {
  // Marks the vertices of each triangle, and writes the markers into z and w of the texture coordinates. A mesh without
  // texture coordinates does not change.
  static void BakeBarycentricCoordinates(MeshData& mesh);
  // Marks each triangle's vertices as First, Second and Third. A vertex that several triangles share keeps the marker
  // that it got from the earliest of them.
  static std::vector<BarycentricMarker> GenerateBarycentricMass(std::size_t vertexCount,
                                                                const std::vector<std::uint32_t>& triangles);
  static Vector4 BakeBarycentricToUV(const Vector4& uv, BarycentricMarker marker);
};

}  // namespace plom
