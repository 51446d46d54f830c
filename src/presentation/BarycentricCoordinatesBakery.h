// Writes into a mesh which edges its triangles have, for drawing them as wires.
#pragma once

#include <vector>

#include "Mesh.h"

namespace plom {

enum class BarycentricMarker { None, First, Second, Third };

struct BarycentricCoordinatesBakery {
  // Texture coordinates keep their x and y; z and w tell the marker. A mesh without any stays as it is.
  static void BakeBarycentricCoordinates(MeshData& mesh);
  // A corner shared by triangles keeps the marker it got first.
  static std::vector<BarycentricMarker> GenerateBarycentricMass(std::size_t vertexCount,
                                                                const std::vector<std::uint32_t>& triangles);
  static Vector4 BakeBarycentricToUV(const Vector4& uv, BarycentricMarker marker);
};

}  // namespace plom
