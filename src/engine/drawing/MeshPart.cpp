/*
 * Joins meshes into one and brings their positions and normals into the space of the merged mesh.
 * MergeMeshes() first finds out which optional arrays are needed, then appends part after part.
 * These arrays run parallel to the positions, so a part without values still has to fill its place
 * in them.
 */
#include "MeshPart.h"

namespace plom {
namespace {

void AddNormals(MeshData& merged, const MeshPart& part) {
  MeshData dataWithNormals;
  if (part.Data->Normals.empty()) {
    dataWithNormals = *part.Data;
    dataWithNormals.RecalculateNormals();
  }
  const glm::mat3 linearTransform(part.LocalToMerged);
  // Cofactors keep normals perpendicular to their surface under uneven scale, and need no inverse,
  // which a flattening matrix lacks. Scale (2, 1, 1) gives the diagonal (1, 2, 2), which turns (1,
  // 1, 0) into the direction (1, 2, 0).
  const glm::mat3 cofactorMatrix(glm::cross(linearTransform[1], linearTransform[2]),
                                 glm::cross(linearTransform[2], linearTransform[0]),
                                 glm::cross(linearTransform[0], linearTransform[1]));
  // The cofactors of a mirroring matrix turn normals to the opposite side. This sign turns them
  // back.
  const float sign = glm::determinant(linearTransform) < 0 ? -1.0f : 1.0f;
  for (const Vector3& normal : part.Data->Normals.empty() ? dataWithNormals.Normals : part.Data->Normals) {
    const Vector3 transformedNormal = cofactorMatrix * normal * sign;
    const float length = glm::length(transformedNormal);
    merged.Normals.push_back(length > 0 ? transformedNormal / length : UP);
  }
}

// Adds the part's triangles. If the part is mirrored, reverses the order of their corners, so that their front stays
// visible.
void AddTriangles(MeshData& merged, const MeshPart& part, std::uint32_t firstVertex) {
  const bool isMirrored = glm::determinant(glm::mat3(part.LocalToMerged)) < 0;
  for (std::size_t submeshIndex = 0; submeshIndex < part.Data->Submeshes.size(); ++submeshIndex) {
    const Submesh& submesh = part.Data->Submeshes[submeshIndex];
    if (submesh.Topology != MeshTopology::Triangles) continue;
    const std::size_t targetSubmeshIndex =
        submeshIndex < part.TargetSubmeshIndices.size() ? part.TargetSubmeshIndices[submeshIndex] : 0;
    if (targetSubmeshIndex >= merged.Submeshes.size()) merged.Submeshes.resize(targetSubmeshIndex + 1);
    std::vector<std::uint32_t>& indices = merged.Submeshes[targetSubmeshIndex].Indices;
    // An incomplete triangle at the end is dropped. With firstVertex 10, the corners 0, 1, 2
    // become 10, 11, 12, or 10, 12, 11 if the part is mirrored.
    for (std::size_t i = 0; i + 2 < submesh.Indices.size(); i += 3)
      for (const std::size_t corner : {i, i + (isMirrored ? 2 : 1), i + (isMirrored ? 1 : 2)})
        indices.push_back(firstVertex + submesh.Indices[corner]);
  }
}

template <class T>
void AppendOrFill(std::vector<T>& merged, const std::vector<T>& values, std::size_t count, const T& fallback) {
  values.empty() ? merged.insert(merged.end(), count, fallback)
                 : merged.insert(merged.end(), values.begin(), values.end());
}

}  // namespace

MeshData MergeMeshes(const std::vector<MeshPart>& parts) {
  const auto anyPartHas = [&](const auto MeshData::*values) {
    return std::any_of(parts.begin(), parts.end(), [=](const MeshPart& part) { return !(part.Data->*values).empty(); });
  };
  const bool hasNormals = anyPartHas(&MeshData::Normals), hasUvs = anyPartHas(&MeshData::Uv0),
             hasColours = anyPartHas(&MeshData::Colours);
  MeshData mergedMesh;
  for (const MeshPart& part : parts) {
    const MeshData& data = *part.Data;
    const std::size_t vertexCount = data.Positions.size();
    // Must come before the part's positions are appended: the count so far is the offset of its
    // indices. After a first part with 4 vertices, index 0 of the second becomes 4.
    AddTriangles(mergedMesh, part, static_cast<std::uint32_t>(mergedMesh.Positions.size()));
    for (const Vector3& position : data.Positions)
      mergedMesh.Positions.emplace_back(part.LocalToMerged * Vector4(position, 1));
    if (hasNormals) AddNormals(mergedMesh, part);
    if (hasUvs) AppendOrFill(mergedMesh.Uv0, data.Uv0, vertexCount, Vector4(0));
    if (hasColours) AppendOrFill(mergedMesh.Colours, data.Colours, vertexCount, WHITE);
  }
  return mergedMesh;
}

}  // namespace plom
