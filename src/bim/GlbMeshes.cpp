#include "GlbMeshes.h"

#include <numeric>

namespace plom {
namespace {

void Append(MeshData part, MeshData& mesh) {
  const std::size_t before = mesh.Positions.size();
  if (!part.Colours.empty()) mesh.Colours.resize(before, WHITE);
  for (std::uint32_t& index : part.Indices()) index += static_cast<std::uint32_t>(before);
  const auto append = [](const auto& from, auto& to) { to.insert(to.end(), from.begin(), from.end()); };
  append(part.Positions, mesh.Positions);
  append(part.Normals, mesh.Normals);
  append(part.Uv0, mesh.Uv0);
  append(part.Colours, mesh.Colours);
  mesh.Submeshes.push_back(std::move(part.Submeshes.front()));
}

// The vertices that a primitive uses, rising; its indices then count among these. Many primitives may share one long
// list of vertices.
std::vector<std::uint32_t> TakeVertices(std::vector<std::uint32_t>& indices) {
  const auto [lowest, highest] = std::ranges::minmax(indices);
  std::vector<std::uint32_t> used;
  if (highest - lowest < indices.size()) {
    used.resize(highest - lowest + 1);
    std::iota(used.begin(), used.end(), lowest);
    for (std::uint32_t& index : indices) index -= lowest;
    return used;
  }
  used = indices;
  std::ranges::sort(used);
  used.erase(std::unique(used.begin(), used.end()), used.end());
  for (std::uint32_t& index : indices)
    index = static_cast<std::uint32_t>(std::ranges::lower_bound(used, index) - used.begin());
  return used;
}

std::vector<Vector4> Chosen(const std::vector<Vector4>& values, const std::vector<std::uint32_t>& chosen) {
  std::vector<Vector4> found;
  found.reserve(chosen.size());
  for (const std::uint32_t index : chosen) found.push_back(EntryOf(values, index));
  return found;
}

// How each vertex is moved by the bones that hold it, four in each set.
template <class Read>
std::vector<glm::dmat4> Blend(const std::vector<glm::dmat4>& bones, const Read& read, std::size_t count) {
  std::vector<glm::dmat4> blended(count, glm::dmat4(0));
  std::vector<double> sums(count);
  for (int set = 0;; ++set) {
    const std::vector<Vector4> joints = read("JOINTS_" + std::to_string(set), Vector4(0)),
                               weights = read("WEIGHTS_" + std::to_string(set), Vector4(0));
    if (joints.empty() || weights.empty()) break;
    for (std::size_t i = 0; i < count; ++i)
      for (int j = 0; j < Vector4::length(); ++j) {
        if (!(weights[i][j] > 0)) continue;
        if (!(joints[i][j] >= 0 && joints[i][j] < static_cast<float>(bones.size())))
          throw std::runtime_error("A part of the model hangs on a bone that it does not have.");
        blended[i] += static_cast<double>(weights[i][j]) * bones[static_cast<std::size_t>(joints[i][j])];
        sums[i] += weights[i][j];
      }
  }
  for (std::size_t i = 0; i < count; ++i) blended[i] = sums[i] > 0 ? blended[i] / sums[i] : bones.front();
  return blended;
}

}  // namespace

GlbMesh GlbMeshes::Read(std::uint32_t index, GlbMeshPose setting) {
  GlbMesh read;
  MeshData data;
  data.Submeshes.clear();
  const GltfMesh& mesh = EntryOf(_file.Description.Meshes, index);
  if (setting.Weights.empty()) setting.Weights = mesh.Weights;
  for (const GltfPrimitive& primitive : mesh.Primitives) {
    const GlbSurfaces::Surface& surface = _surfaces.Of(primitive.Material);
    MeshData part = Read(primitive, surface, setting);
    if (part.Indices().empty()) continue;
    Append(std::move(part), data);
    read.SubmeshMaterials.push_back(surface.Look);
  }
  if (data.Submeshes.empty()) return {};
  if (!data.Colours.empty()) data.Colours.resize(data.Positions.size(), WHITE);
  SplitTransparentTriangles(data, read.SubmeshMaterials);
  read.Shape = FinishMesh(std::move(data));
  return read;
}

// One submesh, or nothing where nothing of it can be drawn.
MeshData GlbMeshes::Read(const GltfPrimitive& primitive, const GlbSurfaces::Surface& surface,
                         const GlbMeshPose& setting) {
  const std::uint32_t* positions = FindIn(primitive.Attributes, "POSITION");
  if (!positions) throw std::runtime_error("A mesh of the model has no vertices.");
  std::optional<UnpackedMesh> unpacked;
  if (!_file.HasData(*positions)) {
    if (!primitive.Extensions.Packed) {
      _missing = "Some parts of the model are stored in an unknown way.";
      return {};
    }
    const GltfPackedMesh& packed = *primitive.Extensions.Packed;
    unpacked = UnpackMesh(_file.BytesOf(packed.BufferView), packed.Attributes, _budget.Left());
  }

  MeshData part;
  part.Submeshes.front() = SubmeshOf(primitive, *positions, unpacked);
  std::vector<std::uint32_t>& indices = part.Indices();
  if (indices.empty()) return {};
  const std::vector<std::uint32_t> used = TakeVertices(indices);
  _budget.Spend(used.size());
  // Nothing where the vertices have none of that name.
  const auto readOwn = [&](const std::string& name, const Vector4& otherwise) -> std::vector<Vector4> {
    const std::uint32_t* accessor = FindIn(primitive.Attributes, name);
    if (unpacked)
      if (const auto* stored = FindIn(unpacked->Attributes, name)) {
        std::vector<Vector4> values = Chosen(*stored, used);
        if (accessor) _file.Interpret(*accessor, values, otherwise);
        return values;
      }
    if (!accessor || !_file.HasData(*accessor)) return {};
    return _file.ReadVectors(*accessor, used, otherwise);
  };
  const auto read = [&](const std::string& name, const Vector4& otherwise) {
    std::vector<Vector4> values = readOwn(name, otherwise);
    if (!values.empty()) Morph(primitive, setting.Weights, name, used, values);
    return values;
  };

  const std::vector<Vector4> places = read("POSITION", Vector4(0)), normals = read("NORMAL", Vector4(0));
  if (places.empty()) throw std::runtime_error("A mesh of the model has no vertices.");
  std::vector<glm::dmat4> byBones;
  if (!setting.Bones.empty()) byBones = Blend(setting.Bones, read, used.size());
  part.Positions.reserve(used.size());
  part.Normals.reserve(normals.size());
  for (std::size_t i = 0; i < used.size(); ++i) {
    const glm::dvec4 place(Vector3(places[i]), 1);
    part.Positions.push_back(Mirrored(glm::dvec3(byBones.empty() ? place : byBones[i] * place) - setting.Origin));
  }
  if (!RemoveOutliers(part)) {
    _missing = "Some parts of the model lie nowhere near it.";
    return {};
  }
  for (std::size_t i = 0; i < normals.size(); ++i) {
    const glm::dvec3 normal(normals[i]);
    part.Normals.push_back(Mirrored(byBones.empty() ? normal : glm::dmat3(byBones[i]) * normal));
  }
  if (normals.empty()) part.RecalculateNormals();
  part.Uv0 = read("TEXCOORD_" + std::to_string(surface.TextureSet), Vector4(0));
  part.Uv0.resize(used.size(), Vector4(0));
  for (Vector4& place : part.Uv0) place.y = 1 - place.y;
  for (const Vector4& colour : read("COLOR_0", Vector4(1))) {
    part.Colours.push_back(ToGamma(colour));
    if (surface.IsOpaque) part.Colours.back().A = 1;
  }
  return part;
}

// Adds what the targets change of the vertices' values.
void GlbMeshes::Morph(const GltfPrimitive& primitive, const std::vector<float>& weights, const std::string& name,
                      const std::vector<std::uint32_t>& used, std::vector<Vector4>& values) {
  for (std::size_t i = 0; i < std::min(weights.size(), primitive.Targets.size()); ++i) {
    const std::uint32_t* accessor = FindIn(primitive.Targets[i], name);
    if (weights[i] == 0 || !accessor || !_file.HasData(*accessor)) continue;
    _budget.Spend(used.size());
    const std::vector<Vector4> changes = _file.ReadVectors(*accessor, used, Vector4(0));
    for (std::size_t vertex = 0; vertex < used.size(); ++vertex) values[vertex] += weights[i] * changes[vertex];
  }
}

// Clockwise, while the file has triangles against the clock. Points are left out.
Submesh GlbMeshes::SubmeshOf(const GltfPrimitive& primitive, std::uint32_t positions,
                             const std::optional<UnpackedMesh>& unpacked) {
  std::vector<std::uint32_t> corners;
  auto mode = static_cast<GltfMode>(primitive.Mode);
  if (unpacked) {
    _budget.Spend(unpacked->Corners.size());
    corners = unpacked->Corners;
    mode = GltfMode::Triangles;
  } else if (primitive.Indices) {
    _budget.Spend(_file.CountOf(*primitive.Indices));
    corners = _file.ReadIndices(*primitive.Indices);
  } else {
    _budget.Spend(_file.CountOf(positions));
    corners = SequentialIndices(_file.CountOf(positions));
  }
  Submesh submesh;
  const auto add = [&](std::initializer_list<std::size_t> places) {
    for (const std::size_t place : places) submesh.Indices.push_back(corners[place]);
  };
  const std::size_t count = corners.size();
  switch (mode) {
    case GltfMode::Triangles:
      for (std::size_t i = 0; i + 2 < count; i += 3) add({i, i + 2, i + 1});
      break;
    case GltfMode::TriangleStrip:
      for (std::size_t i = 0; i + 2 < count; ++i) i % 2 == 0 ? add({i, i + 2, i + 1}) : add({i + 1, i + 2, i});
      break;
    case GltfMode::TriangleFan:
      for (std::size_t i = 1; i + 1 < count; ++i) add({0, i + 1, i});
      break;
    case GltfMode::Lines:
      for (std::size_t i = 0; i + 1 < count; i += 2) add({i, i + 1});
      break;
    case GltfMode::LineLoop:
    case GltfMode::LineStrip:
      for (std::size_t i = 0; i + 1 < count; ++i) add({i, i + 1});
      if (mode == GltfMode::LineLoop && count > 2) add({count - 1, 0});
      break;
    default: break;
  }
  if (mode < GltfMode::Triangles) submesh.Topology = MeshTopology::Lines;
  return submesh;
}

}  // namespace plom
