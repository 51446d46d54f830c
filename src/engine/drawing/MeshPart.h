// Makes one mesh of several.
#pragma once

#include <vector>

#include "Mesh.h"

namespace plom {

// A mesh and where it stands in the whole. It must outlive the part.
struct MeshPart {
  const MeshData* Shape;
  Matrix4 Place;
  std::vector<std::size_t> Submeshes{};  // of the whole, which its own come to; all to the first unless told
  MeshPart(const MeshData& shape, const Matrix4& place = Matrix4(1)) : Shape(&shape), Place(place) {}
};

// Triangles alone. What only some of the parts have, the others get: normals from their triangles, white,
// and texture places of 0.
MeshData MergeMeshes(const std::vector<MeshPart>& parts);

}  // namespace plom
