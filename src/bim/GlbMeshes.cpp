#include "GlbMeshes.h"

#include <numeric>

namespace plom {
namespace {

void Append(MeshData part, MeshData& mesh) {
  const std::size_t oldVertexCount = mesh.Positions.size();
  if (!part.Colours.empty()) mesh.Colours.resize(oldVertexCount, WHITE);
  for (std::uint32_t& index : part.Indices()) index += static_cast<std::uint32_t>(oldVertexCount);
  const auto append = [](const auto& from, auto& to) { to.insert(to.end(), from.begin(), from.end()); };
  append(part.Positions, mesh.Positions);
  append(part.Normals, mesh.Normals);
  append(part.Uv0, mesh.Uv0);
  append(part.Colours, mesh.Colours);
  mesh.Submeshes.push_back(std::move(part.Submeshes.front()));
}

// Returns the vertices that a primitive uses, in ascending order, and changes its indices to positions in this list.
// Saves memory if many primitives share a long list of vertices. The result may include a few unused vertices.
std::vector<std::uint32_t> ExtractUsedVertices(std::vector<std::uint32_t>& indices) {
  const auto [lowest, highest] = std::ranges::minmax(indices);
  std::vector<std::uint32_t> usedVertices;
  if (highest - lowest < indices.size()) {
    usedVertices.resize(highest - lowest + 1);
    std::iota(usedVertices.begin(), usedVertices.end(), lowest);
    for (std::uint32_t& index : indices) index -= lowest;
    return usedVertices;
  }
  usedVertices = indices;
  std::ranges::sort(usedVertices);
  usedVertices.erase(std::unique(usedVertices.begin(), usedVertices.end()), usedVertices.end());
  for (std::uint32_t& index : indices)
    index = static_cast<std::uint32_t>(std::ranges::lower_bound(usedVertices, index) - usedVertices.begin());
  return usedVertices;
}

std::vector<Vector4> Select(const std::vector<Vector4>& values, const std::vector<std::uint32_t>& indices) {
  std::vector<Vector4> selected;
  selected.reserve(indices.size());
  for (const std::uint32_t index : indices) selected.push_back(EntryOf(values, index));
  return selected;
}

// Returns a matrix for each vertex: the weighted mean of its bones' matrices. Each set of attributes has four bones.
template <class Read>
std::vector<glm::dmat4> Blend(const std::vector<glm::dmat4>& bones, const Read& read, std::size_t count) {
  std::vector<glm::dmat4> vertexTransforms(count, glm::dmat4(0));
  std::vector<double> weightSums(count);
  for (int set = 0;; ++set) {
    const std::vector<Vector4> joints = read("JOINTS_" + std::to_string(set), Vector4(0)),
                               weights = read("WEIGHTS_" + std::to_string(set), Vector4(0));
    if (joints.empty() || weights.empty()) break;
    for (std::size_t i = 0; i < count; ++i)
      for (int j = 0; j < Vector4::length(); ++j) {
        if (!(weights[i][j] > 0)) continue;
        if (!(joints[i][j] >= 0 && joints[i][j] < static_cast<float>(bones.size())))
          throw std::runtime_error("A part of the model refers to a bone that does not exist.");
        vertexTransforms[i] += static_cast<double>(weights[i][j]) * bones[static_cast<std::size_t>(joints[i][j])];
        weightSums[i] += weights[i][j];
      }
  }
  for (std::size_t i = 0; i < count; ++i)
    vertexTransforms[i] = weightSums[i] > 0 ? vertexTransforms[i] / weightSums[i] : bones.front();
  return vertexTransforms;
}

}  // namespace

GlbMesh GlbMeshes::Read(std::uint32_t index, GlbMeshPose pose) {
  GlbMesh result;
  MeshData data;
  data.Submeshes.clear();
  const GltfMesh& mesh = EntryOf(_file.Description.Meshes, index);
  if (pose.Weights.empty()) pose.Weights = mesh.Weights;
  for (const GltfPrimitive& primitive : mesh.Primitives) {
    const GlbSurfaces::Surface& surface = _surfaces.Of(primitive.Material);
    MeshData part = Read(primitive, surface, pose);
    if (part.Indices().empty()) continue;
    Append(std::move(part), data);
    result.SubmeshMaterials.push_back(surface.Appearance);
  }
  if (data.Submeshes.empty()) return {};
  if (!data.Colours.empty()) data.Colours.resize(data.Positions.size(), WHITE);
  SplitTransparentTriangles(data, result.SubmeshMaterials);
  result.Shape = FinishMesh(std::move(data));
  return result;
}

// Returns one submesh, or an empty mesh if the primitive cannot be drawn.
MeshData GlbMeshes::Read(const GltfPrimitive& primitive, const GlbSurfaces::Surface& surface, const GlbMeshPose& pose) {
  const std::uint32_t* positions = FindIn(primitive.Attributes, "POSITION");
  if (!positions) throw std::runtime_error("A mesh of the model has no vertices.");
  std::optional<DecompressedMesh> decompressed;
  if (!_file.HasData(*positions)) {
    if (!primitive.Extensions.Compressed) {
      _missingPartsReason = "Some parts of the model are stored in an unsupported way.";
      return {};
    }
    const GltfCompressedMesh& compressedMesh = *primitive.Extensions.Compressed;
    decompressed =
        DecompressMesh(_file.BytesOf(compressedMesh.BufferView), compressedMesh.Attributes, _vertexBudget.Remaining());
  }

  MeshData part;
  part.Submeshes.front() = SubmeshOf(primitive, *positions, decompressed);
  std::vector<std::uint32_t>& indices = part.Indices();
  if (indices.empty()) return {};
  const std::vector<std::uint32_t> usedVertices = ExtractUsedVertices(indices);
  _vertexBudget.Spend(usedVertices.size());
  // Returns an empty list if the primitive has no attribute with this name.
  const auto readUnmorphed = [&](const std::string& name, const Vector4& defaults) -> std::vector<Vector4> {
    const std::uint32_t* accessor = FindIn(primitive.Attributes, name);
    if (decompressed)
      if (const auto* storedValues = FindIn(decompressed->Attributes, name)) {
        std::vector<Vector4> values = Select(*storedValues, usedVertices);
        if (accessor) _file.Interpret(*accessor, values, defaults);
        return values;
      }
    if (!accessor || !_file.HasData(*accessor)) return {};
    return _file.ReadVectors(*accessor, usedVertices, defaults);
  };
  const auto readAttribute = [&](const std::string& name, const Vector4& defaults) {
    std::vector<Vector4> values = readUnmorphed(name, defaults);
    if (!values.empty()) MorphAttribute(primitive, pose.Weights, name, usedVertices, values);
    return values;
  };

  const std::vector<Vector4> vertexPositions = readAttribute("POSITION", Vector4(0)),
                             normals = readAttribute("NORMAL", Vector4(0));
  if (vertexPositions.empty()) throw std::runtime_error("A mesh of the model has no vertices.");
  std::vector<glm::dmat4> boneTransforms;
  if (!pose.Bones.empty()) boneTransforms = Blend(pose.Bones, readAttribute, usedVertices.size());
  part.Positions.reserve(usedVertices.size());
  part.Normals.reserve(normals.size());
  for (std::size_t i = 0; i < usedVertices.size(); ++i) {
    const glm::dvec4 position(Vector3(vertexPositions[i]), 1);
    part.Positions.push_back(
        Mirrored(glm::dvec3(boneTransforms.empty() ? position : boneTransforms[i] * position) - pose.Origin));
  }
  if (!RemoveOutliers(part)) {
    _missingPartsReason = "Some parts of the model are invalid or too far away.";
    return {};
  }
  for (std::size_t i = 0; i < normals.size(); ++i) {
    const glm::dvec3 normal(normals[i]);
    part.Normals.push_back(Mirrored(boneTransforms.empty() ? normal : glm::dmat3(boneTransforms[i]) * normal));
  }
  if (normals.empty()) part.RecalculateNormals();
  part.Uv0 = readAttribute("TEXCOORD_" + std::to_string(surface.TextureSet), Vector4(0));
  part.Uv0.resize(usedVertices.size(), Vector4(0));
  for (Vector4& coordinates : part.Uv0) coordinates.y = 1 - coordinates.y;
  for (const Vector4& colour : readAttribute("COLOR_0", Vector4(1))) {
    part.Colours.push_back(ToGamma(colour));
    if (surface.IsOpaque) part.Colours.back().A = 1;
  }
  return part;
}

// Adds the offsets of the morph targets, multiplied by their weights, to the values of an attribute.
void GlbMeshes::MorphAttribute(const GltfPrimitive& primitive, const std::vector<float>& weights,
                               const std::string& name, const std::vector<std::uint32_t>& usedVertices,
                               std::vector<Vector4>& values) {
  for (std::size_t i = 0; i < std::min(weights.size(), primitive.Targets.size()); ++i) {
    const std::uint32_t* accessor = FindIn(primitive.Targets[i], name);
    if (weights[i] == 0 || !accessor || !_file.HasData(*accessor)) continue;
    _vertexBudget.Spend(usedVertices.size());
    const std::vector<Vector4> offsets = _file.ReadVectors(*accessor, usedVertices, Vector4(0));
    for (std::size_t vertex = 0; vertex < usedVertices.size(); ++vertex) values[vertex] += weights[i] * offsets[vertex];
  }
}

// Returns clockwise triangles; those of the file are counter-clockwise. Points are left out.
Submesh GlbMeshes::SubmeshOf(const GltfPrimitive& primitive, std::uint32_t positions,
                             const std::optional<DecompressedMesh>& decompressed) {
  std::vector<std::uint32_t> indices;
  auto mode = static_cast<GltfMode>(primitive.Mode);
  if (decompressed) {
    _vertexBudget.Spend(decompressed->Indices.size());
    indices = decompressed->Indices;
    mode = GltfMode::Triangles;
  } else if (primitive.Indices) {
    _vertexBudget.Spend(_file.CountOf(*primitive.Indices));
    indices = _file.ReadIndices(*primitive.Indices);
  } else {
    _vertexBudget.Spend(_file.CountOf(positions));
    indices = SequentialIndices(_file.CountOf(positions));
  }
  Submesh submesh;
  const auto addPrimitive = [&](std::initializer_list<std::size_t> positionsInList) {
    for (const std::size_t i : positionsInList) submesh.Indices.push_back(indices[i]);
  };
  const std::size_t count = indices.size();
  switch (mode) {
    case GltfMode::Triangles:
      for (std::size_t i = 0; i + 2 < count; i += 3) addPrimitive({i, i + 2, i + 1});
      break;
    case GltfMode::TriangleStrip:
      for (std::size_t i = 0; i + 2 < count; ++i)
        i % 2 == 0 ? addPrimitive({i, i + 2, i + 1}) : addPrimitive({i + 1, i + 2, i});
      break;
    case GltfMode::TriangleFan:
      for (std::size_t i = 1; i + 1 < count; ++i) addPrimitive({0, i + 1, i});
      break;
    case GltfMode::Lines:
      for (std::size_t i = 0; i + 1 < count; i += 2) addPrimitive({i, i + 1});
      break;
    case GltfMode::LineLoop:
    case GltfMode::LineStrip:
      for (std::size_t i = 0; i + 1 < count; ++i) addPrimitive({i, i + 1});
      if (mode == GltfMode::LineLoop && count > 2) addPrimitive({count - 1, 0});
      break;
    default: break;
  }
  if (mode < GltfMode::Triangles) submesh.Topology = MeshTopology::Lines;
  return submesh;
}

}  // namespace plom
