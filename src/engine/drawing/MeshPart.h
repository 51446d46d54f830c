// Merges several meshes into one.
#pragma once

#include <vector>

#include "Mesh.h"

namespace plom {

// A mesh and its position in the merged mesh. The MeshData must outlive the MeshPart.
struct MeshPart {
  const MeshData* Data;
  Matrix4 LocalToMerged;
  // For each submesh of Data: the index of the merged mesh's submesh that receives its triangles. By default 0.
  std::vector<std::size_t> TargetSubmeshes{};
  MeshPart(const MeshData& shape, const Matrix4& localToMerged = Matrix4(1))
      : Data(&shape), LocalToMerged(localToMerged) {}
};

// Merges triangles only, no lines or points. If only some parts have normals, texture coordinates or colours, the
// others get normals computed from their triangles, coordinates of 0, and white.
MeshData MergeMeshes(const std::vector<MeshPart>& parts);

}  // namespace plom
