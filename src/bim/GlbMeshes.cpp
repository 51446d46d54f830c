/*
 * Turns a glTF mesh into one engine mesh whose submeshes and materials run in parallel. ReadMesh
 * reads the primitives one by one, skips those with nothing to draw and joins the rest into common
 * vertex lists. Within a primitive the indices come first, because they decide which vertices are
 * needed; only those are then read, morphed, moved by bones and mirrored, in that order. The costs
 * go to a vertex budget that the caller owns. A left-out part leaves its reason in
 * _missingPartsReason, which keeps the last reason across calls.
 */
#include "GlbMeshes.h"

#include <numeric>

namespace plom {
namespace {

// Shifts the indices of the new part to match the joined lists: after 100 vertices, index 2
// becomes 102. Colours are optional, so a mesh without them first gets white for its earlier
// vertices. Otherwise the new colours would land on the wrong vertices.
void AppendSubmesh(MeshData part, MeshData& mesh) {
  const std::size_t vertexCountBefore = mesh.Positions.size();
  if (!part.Colours.empty()) mesh.Colours.resize(vertexCountBefore, WHITE);
  for (std::uint32_t& index : part.Indices()) index += static_cast<std::uint32_t>(vertexCountBefore);
  const auto appendValues = [](const auto& from, auto& to) { to.insert(to.end(), from.begin(), from.end()); };
  appendValues(part.Positions, mesh.Positions);
  appendValues(part.Normals, mesh.Normals);
  appendValues(part.Uv0, mesh.Uv0);
  appendValues(part.Colours, mesh.Colours);
  mesh.Submeshes.push_back(std::move(part.Submeshes.front()));
}

// Returns the vertices that a primitive uses, in ascending order, and makes its indices refer to this new list. Saves
// memory if many primitives share a long list of vertices. The result may include some unused vertices.
std::vector<std::uint32_t> ExtractUsedVertices(std::vector<std::uint32_t>& indices) {
  // The list must not be empty, as minmax needs at least one value. ReadPrimitive returns before
  // this call if there are no indices.
  const auto [lowestIndex, highestIndex] = std::ranges::minmax(indices);
  std::vector<std::uint32_t> usedVertices;
  // Takes a narrow range whole, which saves the sorting. The indices 10, 11, 12, 12, 11, 13 span
  // 3, which is less than 6, so the list is 10 to 13 and the indices become 0, 1, 2, 2, 1, 3. Such
  // a list is never longer than the indices.
  if (highestIndex - lowestIndex < indices.size()) {
    usedVertices.resize(highestIndex - lowestIndex + 1);
    std::iota(usedVertices.begin(), usedVertices.end(), lowestIndex);
    for (std::uint32_t& index : indices) index -= lowestIndex;
    return usedVertices;
  }
  // Widely spread indices need a sorted list without duplicates: 5, 900, 5 gives the list 5, 900
  // and the indices 0, 1, 0.
  usedVertices = indices;
  std::ranges::sort(usedVertices);
  usedVertices.erase(std::unique(usedVertices.begin(), usedVertices.end()), usedVertices.end());
  for (std::uint32_t& index : indices)
    index = static_cast<std::uint32_t>(std::ranges::lower_bound(usedVertices, index) - usedVertices.begin());
  return usedVertices;
}

std::vector<Vector4> SelectVertexValues(const std::vector<Vector4>& values, const std::vector<std::uint32_t>& indices) {
  std::vector<Vector4> selectedValues;
  selectedValues.reserve(indices.size());
  for (const std::uint32_t index : indices) selectedValues.push_back(EntryAt(values, index));
  return selectedValues;
}

// Returns a matrix for each vertex: the weighted mean of its bones' matrices. A vertex has four bones in each set of
// attributes.
template <class AttributeReader>
std::vector<glm::dmat4> BlendBoneTransforms(const std::vector<glm::dmat4>& bones, const AttributeReader& readAttribute,
                                            std::size_t vertexCount) {
  std::vector<glm::dmat4> vertexTransforms(vertexCount, glm::dmat4(0));
  std::vector<double> weightSums(vertexCount);
  for (int attributeSetIndex = 0;; ++attributeSetIndex) {
    const std::vector<Vector4> jointIndices = readAttribute("JOINTS_" + std::to_string(attributeSetIndex), Vector4(0)),
                               jointWeights = readAttribute("WEIGHTS_" + std::to_string(attributeSetIndex), Vector4(0));
    // The loop has no other end: the first set without joints or weights stops it.
    if (jointIndices.empty() || jointWeights.empty()) break;
    for (std::size_t i = 0; i < vertexCount; ++i)
      for (int j = 0; j < Vector4::length(); ++j) {
        // Also skips NaN. A slot without weight is skipped before its bone index is checked, so
        // that index may be invalid.
        if (!(jointWeights[i][j] > 0)) continue;
        // Tests the float before the cast, as casting a negative or too large value is undefined.
        // The negated form also rejects NaN.
        if (!(jointIndices[i][j] >= 0 && jointIndices[i][j] < static_cast<float>(bones.size())))
          throw std::runtime_error("A part of the model refers to a bone that does not exist.");
        vertexTransforms[i] +=
            static_cast<double>(jointWeights[i][j]) * bones[static_cast<std::size_t>(jointIndices[i][j])];
        weightSums[i] += jointWeights[i][j];
      }
  }
  // Divides by the sum, so weights of 0.5 and 0.25 count as 2/3 and 1/3. A vertex without weights
  // follows the first bone, which exists because ReadPrimitive calls this only with a list that is
  // not empty.
  for (std::size_t i = 0; i < vertexCount; ++i)
    vertexTransforms[i] = weightSums[i] > 0 ? vertexTransforms[i] / weightSums[i] : bones.front();
  return vertexTransforms;
}

}  // namespace

GlbMesh GlbMeshes::ReadMesh(std::uint32_t meshIndex, GlbMeshPose pose) {
  GlbMesh glbMesh;
  MeshData meshData;
  // A new MeshData already has one submesh, the one that ReadPrimitive fills. Here it would stay
  // empty and shift the submeshes against their materials.
  meshData.Submeshes.clear();
  const GltfMesh& mesh = EntryAt(_file.Description.Meshes, meshIndex);
  if (pose.Weights.empty()) pose.Weights = mesh.Weights;
  for (const GltfPrimitive& primitive : mesh.Primitives) {
    const GlbSurfaces::Surface& surface = _surfaces.SurfaceOfMaterial(primitive.Material);
    MeshData primitiveData = ReadPrimitive(primitive, surface, pose);
    if (primitiveData.Indices().empty()) continue;
    AppendSubmesh(std::move(primitiveData), meshData);
    glbMesh.SubmeshMaterials.push_back(surface.Appearance);
  }
  if (meshData.Submeshes.empty()) return {};
  // Fills up the colours if the last parts had none: 50 coloured vertices followed by 100 without
  // leave 50 colours, which grow to 150.
  if (!meshData.Colours.empty()) meshData.Colours.resize(meshData.Positions.size(), WHITE);
  SplitTransparentTriangles(meshData, glbMesh.SubmeshMaterials);
  glbMesh.Shape = CreateCheckedMesh(std::move(meshData));
  return glbMesh;
}

// Returns a mesh with one submesh, or an empty mesh if the primitive cannot be drawn.
MeshData GlbMeshes::ReadPrimitive(const GltfPrimitive& primitive, const GlbSurfaces::Surface& surface,
                                  const GlbMeshPose& pose) {
  const std::uint32_t* positionAccessor = FindByKey(primitive.Attributes, "POSITION");
  if (!positionAccessor) throw std::runtime_error("A mesh of the model has no vertices.");
  std::optional<DecompressedMesh> decompressedMesh;
  // The compressed data is used only if the positions have no plain data in the file.
  if (!_file.HasAccessorData(*positionAccessor)) {
    if (!primitive.Extensions.Compressed) {
      _missingPartsReason = "Some parts of the model are stored in an unsupported way.";
      return {};
    }
    const GltfCompressedMesh& compressedMesh = *primitive.Extensions.Compressed;
    decompressedMesh = DecompressMesh(_file.BytesOfBufferView(compressedMesh.BufferView), compressedMesh.Attributes,
                                      _vertexBudget.RemainingVertices());
  }

  MeshData primitiveData;
  primitiveData.Submeshes.front() = ReadSubmesh(primitive, *positionAccessor, decompressedMesh);
  std::vector<std::uint32_t>& indices = primitiveData.Indices();
  if (indices.empty()) return {};
  // From here on the indices refer to usedVertices, so the attribute lists below must keep its
  // order and length.
  const std::vector<std::uint32_t> usedVertices = ExtractUsedVertices(indices);
  _vertexBudget.SpendVertices(usedVertices.size());
  // Returns an empty list if the primitive has no attribute with this name.
  const auto readStoredAttribute = [&](const std::string& name, const Vector4& defaults) -> std::vector<Vector4> {
    const std::uint32_t* accessor = FindByKey(primitive.Attributes, name);
    // Decompressed values come first. An attribute that is not among them may still have plain
    // data in the file.
    if (decompressedMesh)
      if (const auto* decompressedValues = FindByKey(decompressedMesh->Attributes, name)) {
        std::vector<Vector4> values = SelectVertexValues(*decompressedValues, usedVertices);
        if (accessor) _file.ConvertDecompressedValues(*accessor, values, defaults);
        return values;
      }
    if (!accessor || !_file.HasAccessorData(*accessor)) return {};
    return _file.ReadVectors(*accessor, usedVertices, defaults);
  };
  const auto readAttribute = [&](const std::string& name, const Vector4& defaults) {
    std::vector<Vector4> values = readStoredAttribute(name, defaults);
    // An empty list stays empty, so missing normals are not morphed but calculated later from the
    // morphed positions.
    if (!values.empty()) ApplyMorphTargets(primitive, pose.Weights, name, usedVertices, values);
    return values;
  };

  const std::vector<Vector4> vertexPositions = readAttribute("POSITION", Vector4(0)),
                             normals = readAttribute("NORMAL", Vector4(0));
  if (vertexPositions.empty()) throw std::runtime_error("A mesh of the model has no vertices.");
  std::vector<glm::dmat4> boneTransforms;
  if (!pose.BoneTransforms.empty())
    boneTransforms = BlendBoneTransforms(pose.BoneTransforms, readAttribute, usedVertices.size());
  primitiveData.Positions.reserve(usedVertices.size());
  primitiveData.Normals.reserve(normals.size());
  for (std::size_t i = 0; i < usedVertices.size(); ++i) {
    // Subtracts the origin in double, before MirrorX rounds to float. If x is 12 and the origin is
    // at 10, the stored x is -2.
    const glm::dvec4 position(Vector3(vertexPositions[i]), 1);
    primitiveData.Positions.push_back(
        MirrorX(glm::dvec3(boneTransforms.empty() ? position : boneTransforms[i] * position) - pose.Origin));
  }
  // Comes before the texture coordinates and colours, so these are not read for a primitive that
  // is left out.
  if (!RemoveInvalidPrimitives(primitiveData)) {
    _missingPartsReason = "Some parts of the model are invalid or too far away.";
    return {};
  }
  // A normal is a direction, so it takes only the 3x3 part of the bone matrix, without its
  // translation, and the origin is not subtracted.
  for (std::size_t i = 0; i < normals.size(); ++i) {
    const glm::dvec3 normal(normals[i]);
    primitiveData.Normals.push_back(MirrorX(boneTransforms.empty() ? normal : glm::dmat3(boneTransforms[i]) * normal));
  }
  if (normals.empty()) primitiveData.RecalculateNormals();
  primitiveData.Uv0 = readAttribute("TEXCOORD_" + std::to_string(surface.TextureCoordinateSet), Vector4(0));
  // Gives zeros to a primitive without texture coordinates, as the joined lists need a value for
  // each vertex. The next line turns v upwards: 0.25 becomes 0.75.
  primitiveData.Uv0.resize(usedVertices.size(), Vector4(0));
  for (Vector4& textureCoordinates : primitiveData.Uv0) textureCoordinates.y = 1 - textureCoordinates.y;
  for (const Vector4& colour : readAttribute("COLOR_0", Vector4(1))) {
    primitiveData.Colours.push_back(LinearToGamma(colour));
    if (surface.IsOpaque) primitiveData.Colours.back().A = 1;
  }
  return primitiveData;
}

// Adds the offsets of the morph targets, multiplied by their weights, to the values of an attribute.
void GlbMeshes::ApplyMorphTargets(const GltfPrimitive& primitive, const std::vector<float>& weights,
                                  const std::string& attributeName, const std::vector<std::uint32_t>& usedVertices,
                                  std::vector<Vector4>& values) {
  // Weights without a target and targets without a weight have no effect.
  for (std::size_t i = 0; i < std::min(weights.size(), primitive.Targets.size()); ++i) {
    const std::uint32_t* accessor = FindByKey(primitive.Targets[i], attributeName);
    if (weights[i] == 0 || !accessor || !_file.HasAccessorData(*accessor)) continue;
    // Each active target is charged again for each attribute: 1,000 vertices with two targets that
    // change both positions and normals cost 4,000 more.
    _vertexBudget.SpendVertices(usedVertices.size());
    const std::vector<Vector4> vertexOffsets = _file.ReadVectors(*accessor, usedVertices, Vector4(0));
    for (std::size_t vertex = 0; vertex < usedVertices.size(); ++vertex)
      values[vertex] += weights[i] * vertexOffsets[vertex];
  }
}

// Returns the triangles or lines of a primitive. Leaves out points. Reverses the triangles, as those in the file are
// counter-clockwise.
Submesh GlbMeshes::ReadSubmesh(const GltfPrimitive& primitive, std::uint32_t positionAccessor,
                               const std::optional<DecompressedMesh>& decompressedMesh) {
  std::vector<std::uint32_t> indices;
  auto primitiveMode = static_cast<GltfMode>(primitive.Mode);
  if (decompressedMesh) {
    _vertexBudget.SpendVertices(decompressedMesh->Indices.size());
    indices = decompressedMesh->Indices;
    // Decompressed indices are read as separate triangles, whatever mode the primitive states.
    primitiveMode = GltfMode::Triangles;
  } else if (primitive.Indices) {
    _vertexBudget.SpendVertices(_file.EntryCountOf(*primitive.Indices));
    indices = _file.ReadIndices(*primitive.Indices);
  } else {
    _vertexBudget.SpendVertices(_file.EntryCountOf(positionAccessor));
    indices = SequentialIndices(_file.EntryCountOf(positionAccessor));
  }
  Submesh submesh;
  const auto addTriangleOrLine = [&](std::initializer_list<std::size_t> indexPositions) {
    for (const std::size_t i : indexPositions) submesh.Indices.push_back(indices[i]);
  };
  const std::size_t indexCount = indices.size();
  switch (primitiveMode) {
    case GltfMode::Triangles:
      // Swaps the last two corners: 4, 5, 6 becomes 4, 6, 5. Leftover indices are dropped, so 7
      // indices give two triangles. Writing i + 2 on the left avoids a subtraction that would wrap
      // around for short lists.
      for (std::size_t i = 0; i + 2 < indexCount; i += 3) addTriangleOrLine({i, i + 2, i + 1});
      break;
    case GltfMode::TriangleStrip:
      // In a strip every second triangle turns the other way, so the odd ones need a different
      // order to face the same side. Four indices give the positions 0, 2, 1 and 2, 3, 1.
      for (std::size_t i = 0; i + 2 < indexCount; ++i)
        i % 2 == 0 ? addTriangleOrLine({i, i + 2, i + 1}) : addTriangleOrLine({i + 1, i + 2, i});
      break;
    case GltfMode::TriangleFan:
      // The triangles of a fan share the first index: four indices give the positions 0, 2, 1 and
      // 0, 3, 2.
      for (std::size_t i = 1; i + 1 < indexCount; ++i) addTriangleOrLine({0, i + 1, i});
      break;
    case GltfMode::Lines:
      for (std::size_t i = 0; i + 1 < indexCount; i += 2) addTriangleOrLine({i, i + 1});
      break;
    case GltfMode::LineLoop:
    case GltfMode::LineStrip:
      for (std::size_t i = 0; i + 1 < indexCount; ++i) addTriangleOrLine({i, i + 1});
      // Closes the loop: four points get a line from the last to the first. With two points this
      // would only repeat their single line.
      if (primitiveMode == GltfMode::LineLoop && indexCount > 2) addTriangleOrLine({indexCount - 1, 0});
      break;
    // Points leave the submesh empty, which ReadPrimitive and ReadMesh treat as nothing to draw.
    default: break;
  }
  // Relies on the line modes coming before Triangles in the enumeration.
  if (primitiveMode < GltfMode::Triangles) submesh.Topology = MeshTopology::Lines;
  return submesh;
}

}  // namespace plom
