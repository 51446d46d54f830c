/*
 * Goes through the triangles once, in index order, so a vertex marked by an earlier triangle
 * limits what its neighbours in later ones can get. The finished markers then become numbers in
 * the texture coordinates.
 */
#include "BarycentricCoordinatesBakery.h"

namespace plom {
namespace {

using enum BarycentricMarker;

// The parameters are the markers of a triangle's vertices. If x is set, y and z get the other two markers, unless they
// are set already.
void AssignRemainingMarkers(BarycentricMarker x, BarycentricMarker& y, BarycentricMarker& z) {
  if (x == None) return;
  const BarycentricMarker firstRemainingMarker = x == First ? Second : First,
                          secondRemainingMarker = x == Third ? Second : Third;
  if (y == None && z == None) {
    y = firstRemainingMarker;
    z = secondRemainingMarker;
    return;
  }
  if (y == None) y = z == secondRemainingMarker ? firstRemainingMarker : secondRemainingMarker;
  if (z == None) z = y == secondRemainingMarker ? firstRemainingMarker : secondRemainingMarker;
}

}  // namespace

std::vector<BarycentricMarker> BarycentricCoordinatesBakery::GenerateBarycentricMass(
    std::size_t vertexCount, const std::vector<std::uint32_t>& triangles) {
  std::vector<BarycentricMarker> markers(vertexCount, None);
  // An incomplete triangle at the end is ignored.
  for (std::size_t i = 0; i + 2 < triangles.size(); i += 3) {
    auto &a = markers[triangles[i]], &b = markers[triangles[i + 1]], &c = markers[triangles[i + 2]];
    if (a == None && b == None && c == None) {
      a = First;
      b = Second;
      c = Third;
      continue;
    }
    // The first call whose x is set fills the missing markers, and the later calls then change
    // nothing. With the triangles 0 1 2 and 2 1 3, vertices 2 and 1 are already Third and Second,
    // so vertex 3 becomes First.
    AssignRemainingMarkers(a, b, c);
    AssignRemainingMarkers(b, a, c);
    AssignRemainingMarkers(c, b, a);
  }
  return markers;
}

Vector4 BarycentricCoordinatesBakery::BakeBarycentricToUV(const Vector4& uv, BarycentricMarker marker) {
  constexpr float FIRST_UV_Z = 1.0f, SECOND_UV_Z = 0.1f;
  // As z and w, First gives 1 and 0, Second 0.1 and 0, Third 0 and 1, and None 0 and 0.
  return {uv.x, uv.y, marker == First ? FIRST_UV_Z : marker == Second ? SECOND_UV_Z : 0, marker == Third ? 1 : 0};
}

void BarycentricCoordinatesBakery::BakeBarycentricCoordinates(MeshData& mesh) {
  const auto markers = GenerateBarycentricMass(mesh.Positions.size(), mesh.Indices());
  for (std::size_t i = 0; i < mesh.Uv0.size(); ++i) mesh.Uv0[i] = BakeBarycentricToUV(mesh.Uv0[i], markers[i]);
}

}  // namespace plom
