#include "MeshPart.h"

namespace plom {
namespace {

void AddNormals(MeshData& merged, const MeshPart& part) {
  MeshData computed;
  if (part.Data->Normals.empty()) {
    computed = *part.Data;
    computed.RecalculateNormals();
  }
  const glm::mat3 linear(part.LocalToMerged);
  const glm::mat3 cofactorMatrix(glm::cross(linear[1], linear[2]), glm::cross(linear[2], linear[0]),
                                 glm::cross(linear[0], linear[1]));
  const float sign = glm::determinant(linear) < 0 ? -1.0f : 1.0f;
  for (const Vector3& normal : part.Data->Normals.empty() ? computed.Normals : part.Data->Normals) {
    const Vector3 transformed = cofactorMatrix * normal * sign;
    const float length = glm::length(transformed);
    merged.Normals.push_back(length > 0 ? transformed / length : UP);
  }
}

// Reverses the triangles of mirrored parts. Otherwise their back would be visible.
void AddTriangles(MeshData& merged, const MeshPart& part, std::uint32_t first) {
  const bool isMirrored = glm::determinant(glm::mat3(part.LocalToMerged)) < 0;
  for (std::size_t index = 0; index < part.Data->Submeshes.size(); ++index) {
    const Submesh& submesh = part.Data->Submeshes[index];
    if (submesh.Topology != MeshTopology::Triangles) continue;
    const std::size_t target = index < part.TargetSubmeshes.size() ? part.TargetSubmeshes[index] : 0;
    if (target >= merged.Submeshes.size()) merged.Submeshes.resize(target + 1);
    std::vector<std::uint32_t>& indices = merged.Submeshes[target].Indices;
    for (std::size_t i = 0; i + 2 < submesh.Indices.size(); i += 3)
      for (const std::size_t corner : {i, i + (isMirrored ? 2 : 1), i + (isMirrored ? 1 : 2)})
        indices.push_back(first + submesh.Indices[corner]);
  }
}

template <class T>
void AppendOr(std::vector<T>& merged, const std::vector<T>& values, std::size_t count, const T& fallback) {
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
    const std::size_t count = data.Positions.size();
    AddTriangles(mergedMesh, part, static_cast<std::uint32_t>(mergedMesh.Positions.size()));
    for (const Vector3& position : data.Positions)
      mergedMesh.Positions.emplace_back(part.LocalToMerged * Vector4(position, 1));
    if (hasNormals) AddNormals(mergedMesh, part);
    if (hasUvs) AppendOr(mergedMesh.Uv0, data.Uv0, count, Vector4(0));
    if (hasColours) AppendOr(mergedMesh.Colours, data.Colours, count, WHITE);
  }
  return mergedMesh;
}

}  // namespace plom
