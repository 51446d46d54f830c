// Merges several meshes into one.
#pragma once

#include <vector>

#include "Mesh.h"

namespace plom {

// One of the meshes to merge, and its position in the merged mesh. The MeshData must outlive the MeshPart.
struct MeshPart {
  const MeshData* Data;
  Matrix4 LocalToMerged;
  // For each submesh of Data: the index of the merged submesh that receives its triangles. Missing indices count as 0.
  std::vector<std::size_t> TargetSubmeshIndices{};
  MeshPart(const MeshData& data, const Matrix4& localToMerged = Matrix4(1))
      : Data(&data), LocalToMerged(localToMerged) {}
};

// Merges triangles, but no lines or points. If only some parts have normals, texture coordinates or colours, the other
// parts get default values: normals computed from their triangles, the coordinates 0, and white.
MeshData MergeMeshes(const std::vector<MeshPart>& parts);

}  // namespace plom
