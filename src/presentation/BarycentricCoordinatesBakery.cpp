#include "BarycentricCoordinatesBakery.h"

namespace plom {
namespace {

using enum BarycentricMarker;

// The parameters are the markers of a triangle's vertices. If x is set, y and z get the other two markers, unless they
// are set already.
void AssignOtherMarkers(BarycentricMarker x, BarycentricMarker& y, BarycentricMarker& z) {
  if (x == None) return;
  const BarycentricMarker firstOtherMarker = x == First ? Second : First,
                          secondOtherMarker = x == Third ? Second : Third;
  if (y == None && z == None) {
    y = firstOtherMarker;
    z = secondOtherMarker;
    return;
  }
  if (y == None) y = z == secondOtherMarker ? firstOtherMarker : secondOtherMarker;
  if (z == None) z = y == secondOtherMarker ? firstOtherMarker : secondOtherMarker;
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
    AssignOtherMarkers(a, b, c);
    AssignOtherMarkers(b, a, c);
    AssignOtherMarkers(c, b, a);
  }
  return markers;
}

Vector4 BarycentricCoordinatesBakery::BakeBarycentricToUV(const Vector4& uv, BarycentricMarker marker) {
  constexpr float FIRST_VALUE = 1.0f, SECOND_VALUE = 0.1f;
  return {uv.x, uv.y, marker == First ? FIRST_VALUE : marker == Second ? SECOND_VALUE : 0, marker == Third ? 1 : 0};
}

void BarycentricCoordinatesBakery::BakeBarycentricCoordinates(MeshData& mesh) {
  const auto markers = GenerateBarycentricMass(mesh.Positions.size(), mesh.Indices());
  for (std::size_t i = 0; i < mesh.Uv0.size(); ++i) mesh.Uv0[i] = BakeBarycentricToUV(mesh.Uv0[i], markers[i]);
}

}  // namespace plom
