#include "BarycentricCoordinatesBakery.h"

namespace plom {
namespace {

using enum BarycentricMarker;

// If the vertex x has a marker, gives the other two markers to y and z. Markers that y or z already have stay.
void AssignRemaining(BarycentricMarker x, BarycentricMarker& y, BarycentricMarker& z) {
  if (x == None) return;
  const BarycentricMarker first = x == First ? Second : First, second = x == Third ? Second : Third;
  if (y == None && z == None) {
    y = first;
    z = second;
    return;
  }
  if (y == None) y = z == second ? first : second;
  if (z == None) z = y == second ? first : second;
}

}  // namespace

std::vector<BarycentricMarker> BarycentricCoordinatesBakery::GenerateBarycentricMass(
    std::size_t vertexCount, const std::vector<std::uint32_t>& triangles) {
  std::vector<BarycentricMarker> markers(vertexCount, None);
  for (std::size_t i = 0; i + 2 < triangles.size(); i += 3) {
    auto &a = markers[triangles[i]], &b = markers[triangles[i + 1]], &c = markers[triangles[i + 2]];
    if (a == None && b == None && c == None) {
      a = First;
      b = Second;
      c = Third;
      continue;
    }
    AssignRemaining(a, b, c);
    AssignRemaining(b, a, c);
    AssignRemaining(c, b, a);
  }
  return markers;
}

Vector4 BarycentricCoordinatesBakery::BakeBarycentricToUV(const Vector4& uv, BarycentricMarker marker) {
  constexpr float FIRST = 1.0f, SECOND = 0.1f;
  return {uv.x, uv.y, marker == First ? FIRST : marker == Second ? SECOND : 0, marker == Third ? 1 : 0};
}

void BarycentricCoordinatesBakery::BakeBarycentricCoordinates(MeshData& mesh) {
  const auto markers = GenerateBarycentricMass(mesh.Positions.size(), mesh.Indices());
  for (std::size_t i = 0; i < mesh.Uv0.size(); ++i) mesh.Uv0[i] = BakeBarycentricToUV(mesh.Uv0[i], markers[i]);
}

}  // namespace plom
