#include "MeshPart.h"

namespace plom {
namespace {

void AddNormals(MeshData& whole, const MeshPart& part) {
  MeshData own;
  if (part.Shape->Normals.empty()) {
    own = *part.Shape;
    own.RecalculateNormals();
  }
  const glm::mat3 place(part.Place);
  const glm::mat3 cofactors(glm::cross(place[1], place[2]), glm::cross(place[2], place[0]),
                            glm::cross(place[0], place[1]));
  const float side = glm::determinant(place) < 0 ? -1.0f : 1.0f;
  for (const Vector3& normal : part.Shape->Normals.empty() ? own.Normals : part.Shape->Normals) {
    const Vector3 turned = cofactors * normal * side;
    const float length = glm::length(turned);
    whole.Normals.push_back(length > 0 ? turned / length : UP);
  }
}

// A mirrored triangle would show its back.
void AddTriangles(MeshData& whole, const MeshPart& part, std::uint32_t first) {
  const bool isMirrored = glm::determinant(glm::mat3(part.Place)) < 0;
  for (std::size_t number = 0; number < part.Shape->Submeshes.size(); ++number) {
    const Submesh& submesh = part.Shape->Submeshes[number];
    if (submesh.Topology != MeshTopology::Triangles) continue;
    const std::size_t target = number < part.Submeshes.size() ? part.Submeshes[number] : 0;
    if (target >= whole.Submeshes.size()) whole.Submeshes.resize(target + 1);
    std::vector<std::uint32_t>& indices = whole.Submeshes[target].Indices;
    for (std::size_t i = 0; i + 2 < submesh.Indices.size(); i += 3)
      for (const std::size_t corner : {i, i + (isMirrored ? 2 : 1), i + (isMirrored ? 1 : 2)})
        indices.push_back(first + submesh.Indices[corner]);
  }
}

template <class T>
void AddOr(std::vector<T>& whole, const std::vector<T>& own, std::size_t count, const T& missing) {
  own.empty() ? whole.insert(whole.end(), count, missing) : whole.insert(whole.end(), own.begin(), own.end());
}

}  // namespace

MeshData MergeMeshes(const std::vector<MeshPart>& parts) {
  const auto anyHas = [&](const auto MeshData::*values) {
    return std::any_of(parts.begin(), parts.end(),
                       [=](const MeshPart& part) { return !(part.Shape->*values).empty(); });
  };
  const bool hasNormals = anyHas(&MeshData::Normals), hasUvs = anyHas(&MeshData::Uv0),
             hasColours = anyHas(&MeshData::Colours);
  MeshData whole;
  for (const MeshPart& part : parts) {
    const MeshData& shape = *part.Shape;
    const std::size_t count = shape.Positions.size();
    AddTriangles(whole, part, static_cast<std::uint32_t>(whole.Positions.size()));
    for (const Vector3& position : shape.Positions) whole.Positions.emplace_back(part.Place * Vector4(position, 1));
    if (hasNormals) AddNormals(whole, part);
    if (hasUvs) AddOr(whole.Uv0, shape.Uv0, count, Vector4(0));
    if (hasColours) AddOr(whole.Colours, shape.Colours, count, WHITE);
  }
  return whole;
}

}  // namespace plom
