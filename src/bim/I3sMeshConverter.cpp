/*
 * Converts the binary mesh of an I3S node into meshes for the scene. CreateConversions reads the
 * header and the element ranges at once, but only returns closures; each of them copies its
 * vertices later, in ConvertVertices. The closures of a node share one I3sFile and one
 * NodeTexture. Inside a conversion, the triangles are first divided by texture region and then by
 * transparency, and the mesh is created last, from the finished data.
 */
#include "MeshConverters.h"
#include "NodeTexture.h"

namespace plom {
namespace {

constexpr std::size_t HEADER_SIZE = 8, VERTICES_PER_TRIANGLE = 3;
using RegionCode = std::array<std::uint16_t, 4>;
using ColourCode = std::array<std::uint8_t, 4>;

// Reads the sections of an I3S file. The constructor checks that they are all inside the file.
class I3sFile {
 public:
  // Finds the start of each section by adding up the sizes of those before it, so the calls of
  // addSection must keep the order of the file. The methods that read entries do not check their
  // index: callers must stay below VertexCount or ElementCount.
  I3sFile(BytesPtr bytes, bool hasRegions) : HasRegions(hasRegions), _bytes(std::move(bytes)) {
    if (_bytes->size() < HEADER_SIZE) ThrowInvalidFile();
    const auto vertexCount = ReadValueAt<std::int32_t>(_bytes->data()),
               elementCount = ReadValueAt<std::int32_t>(_bytes->data() + 4);
    // The signs are tested first, because the remainder is computed with unsigned numbers.
    if (vertexCount < 0 || elementCount < 0 || vertexCount % VERTICES_PER_TRIANGLE != 0) ThrowInvalidFile();
    VertexCount = static_cast<std::size_t>(vertexCount);
    ElementCount = static_cast<std::size_t>(elementCount);
    std::uint64_t sectionsEnd = HEADER_SIZE;
    const auto addSection = [&](std::uint64_t entryCount, std::size_t entrySize) {
      const auto sectionStart = static_cast<std::size_t>(sectionsEnd);
      sectionsEnd += entryCount * entrySize;  // the sum cannot overflow, as it needs at most 37 bits
      return sectionStart;
    };
    // With 3 vertices, 1 element and no regions, the sections start at 8, 44, 80, 104, 116, 116
    // and 124, and the file needs 132 bytes.
    _positionsStart = addSection(VertexCount, sizeof(Vector3));
    _normalsStart = addSection(VertexCount, sizeof(Vector3));
    _textureCoordinatesStart = addSection(VertexCount, sizeof(Vector2));
    _coloursStart = addSection(VertexCount, sizeof(ColourCode));
    // Without regions this section is empty and starts where the element ids do. TextureRegionOf
    // would then read those ids, so it may only be called if HasRegions is true.
    _regionsStart = addSection(hasRegions ? VertexCount : 0, sizeof(RegionCode));
    _elementIdsStart = addSection(ElementCount, sizeof(std::int64_t));
    _triangleRangesStart = addSection(ElementCount, 2 * sizeof(std::int32_t));
    // Only a file that is too short is refused. Bytes after the last section are ignored.
    if (sectionsEnd > _bytes->size()) ThrowInvalidFile();
  }

  Vector3 Position(std::size_t vertex) const { return WithYUp(ReadSectionEntry<Vector3>(_positionsStart, vertex)); }
  Vector3 Normal(std::size_t vertex) const { return WithYUp(ReadSectionEntry<Vector3>(_normalsStart, vertex)); }
  Vector2 TextureCoordinates(std::size_t vertex) const {
    const auto coordinates = ReadSectionEntry<Vector2>(_textureCoordinatesStart, vertex);
    // Turns the vertical coordinate over, so 0.25 becomes 0.75. DecodeRegion must do the same, or
    // regions and coordinates would no longer match.
    return {coordinates.x, 1 - coordinates.y};
  }
  Colour ColourOf(std::size_t vertex) const {
    constexpr float MAX_COLOUR_VALUE = 255;
    const auto [r, g, b, a] = ReadSectionEntry<ColourCode>(_coloursStart, vertex);
    return {r / MAX_COLOUR_VALUE, g / MAX_COLOUR_VALUE, b / MAX_COLOUR_VALUE, a / MAX_COLOUR_VALUE};
  }
  RegionCode TextureRegionOf(std::size_t vertex) const { return ReadSectionEntry<RegionCode>(_regionsStart, vertex); }
  std::int64_t ElementIdAt(std::size_t index) const { return ReadSectionEntry<std::int64_t>(_elementIdsStart, index); }

  // Returns the first vertex of an element, and the number of its vertices.
  std::pair<std::size_t, std::size_t> VertexRangeOfElement(std::size_t index) const {
    const auto [firstTriangle, lastTriangle] =
        ReadSectionEntry<std::array<std::int32_t, 2>>(_triangleRangesStart, index);
    // An element without triangles, for example with the range 0 to -1. This is tested before the
    // bounds, so such a range is no error, and CreateConversions makes no chunk for it.
    if (lastTriangle < firstTriangle) return {0, 0};
    // The last triangle is not before the first here, so testing the last against the end covers
    // both.
    if (firstTriangle < 0 || static_cast<std::size_t>(lastTriangle) >= VertexCount / VERTICES_PER_TRIANGLE)
      ThrowInvalidFile();
    // The last triangle belongs to the range: triangles 2 to 4 give the first vertex 6 and 9
    // vertices.
    return {VERTICES_PER_TRIANGLE * static_cast<std::size_t>(firstTriangle),
            VERTICES_PER_TRIANGLE * (static_cast<std::size_t>(lastTriangle - firstTriangle) + 1)};
  }

  const bool HasRegions;
  std::size_t VertexCount, ElementCount;

 private:
  [[noreturn]] static void ThrowInvalidFile() { throw std::runtime_error("The mesh's file has an invalid structure."); }
  // Positions and normals must both pass through here, or the light would not fit the shape. A
  // stored (1, 2, 3) becomes (1, 3, 2).
  static Vector3 WithYUp(const Vector3& storedVector) { return {storedVector.x, storedVector.z, storedVector.y}; }
  template <class T>
  T ReadSectionEntry(std::size_t sectionStart, std::size_t index) const {
    return ReadValueAt<T>(_bytes->data() + sectionStart + index * sizeof(T));
  }

  const BytesPtr _bytes;
  std::size_t _positionsStart, _normalsStart, _textureCoordinatesStart, _coloursStart, _regionsStart, _elementIdsStart,
      _triangleRangesStart;
};

// Scales the codes to the range from 0 to 1 and turns the second and fourth over, as
// TextureCoordinates does: {0, 0, 65535, 65535} becomes {0, 1, 1, 0}.
Region DecodeRegion(const RegionCode& code) {
  constexpr float MAX_REGION_VALUE = 65535;
  return {code[0] / MAX_REGION_VALUE, 1 - code[1] / MAX_REGION_VALUE, code[2] / MAX_REGION_VALUE,
          1 - code[3] / MAX_REGION_VALUE};
}

// Creates a submesh for each texture region that the triangles use.
void SplitByRegion(const I3sFile& file, std::size_t firstVertex, NodeTexture& texture, MeshData& meshData,
                   std::vector<MaterialDescription>& descriptions) {
  // Moved out first, because clearing the submeshes would destroy the list that the loop reads.
  const std::vector<std::uint32_t> triangleIndices = std::move(meshData.Indices());
  meshData.Submeshes.clear();
  // Holds the number of the submesh for each region. Submeshes and descriptions grow together, so
  // the size of descriptions is the number of the next submesh; this needs descriptions to be
  // empty at the start. Triangles with the regions A, B, A give submesh 0 with two triangles and
  // submesh 1 with one.
  std::map<RegionCode, std::size_t> submeshByRegion;
  for (std::size_t i = 0; i < triangleIndices.size(); i += VERTICES_PER_TRIANGLE) {
    // The first corner decides for the whole triangle. The indices count from the element's first
    // vertex, while the file counts from its own, so firstVertex is added.
    const RegionCode regionCode = file.TextureRegionOf(firstVertex + triangleIndices[i]);
    const auto [submesh, isNewRegion] = submeshByRegion.try_emplace(regionCode, descriptions.size());
    if (isNewRegion) {
      meshData.Submeshes.emplace_back();
      descriptions.push_back(MaterialDescription::CreateWithTexture(texture.TextureOfRegion(DecodeRegion(regionCode))));
    }
    auto& submeshIndices = meshData.Submeshes[submesh->second].Indices;
    submeshIndices.insert(submeshIndices.end(), &triangleIndices[i], &triangleIndices[i] + VERTICES_PER_TRIANGLE);
  }
}

// Copies a range of vertices into a mesh whose indices start again at 0. The range must lie inside
// the file, and texture may be null.
ConvertedChunk ConvertVertices(const I3sFile& file, std::size_t firstVertex, std::size_t vertexCount,
                               std::int64_t elementId, NodeTexture* texture) {
  MeshData meshData;
  meshData.Positions.reserve(vertexCount);
  meshData.Normals.reserve(vertexCount);
  meshData.Uv0.reserve(vertexCount);
  meshData.Colours.reserve(vertexCount);
  meshData.Indices().reserve(vertexCount);
  for (std::size_t vertex = firstVertex; vertex < firstVertex + vertexCount; ++vertex) {
    meshData.Positions.push_back(file.Position(vertex));
    meshData.Normals.push_back(file.Normal(vertex));
    meshData.Uv0.emplace_back(file.TextureCoordinates(vertex), 0, 0);
    meshData.Colours.push_back(file.ColourOf(vertex));
  }
  // The file stores no indices, as no vertex is shared, so they are simply counted: 6 vertices
  // give 0, 2, 1, 3, 5, 4.
  for (std::uint32_t i = 0; i < vertexCount; i += VERTICES_PER_TRIANGLE)
    for (const std::uint32_t vertexIndex : {i, i + 2, i + 1})
      meshData.Indices().push_back(vertexIndex);  // reversed, as the file's triangles are counter-clockwise

  ConvertedMesh mesh{.ElementId = std::to_string(elementId)};
  if (texture && file.HasRegions)
    SplitByRegion(file, firstVertex, *texture, meshData, mesh.SubmeshMaterials);
  else if (texture)
    mesh.SubmeshMaterials.push_back(MaterialDescription::CreateWithTexture(texture->FullTexture()));
  // Has to follow the division by region, which expects all triangles in a single list. Without a
  // texture, the list of materials is still empty here.
  SplitTransparentTriangles(meshData, mesh.SubmeshMaterials);
  mesh.Shape = CreateCheckedMesh(std::move(meshData));
  return {std::move(mesh)};
}

}  // namespace

std::vector<BaseBinConverter::Conversion> I3sMeshConverter::CreateConversions(const BimNodeViewModel& node,
                                                                              const NodeResources& resources) const {
  // A node without metadata counts as one without regions.
  const auto file = std::make_shared<const I3sFile>(resources.Mesh, node.Metadata && node.Metadata->HasRegions());
  const auto texture = resources.Texture ? std::make_shared<NodeTexture>(resources.Texture) : nullptr;
  std::vector<Conversion> conversions;
  const auto addConversion = [&](std::size_t firstVertex, std::size_t vertexCount, std::int64_t elementId) {
    // The closure copies both shared pointers, so the file and the texture outlive this method.
    if (vertexCount > 0)
      conversions.push_back([=] { return ConvertVertices(*file, firstVertex, vertexCount, elementId, texture.get()); });
  };
  // The whole file becomes one mesh, named after the first element, or 0 if there is none. The
  // ranges of the elements are not read.
  if (!node.IsInteractive) {
    addConversion(0, file->VertexCount, file->ElementCount > 0 ? file->ElementIdAt(0) : 0);
    return conversions;
  }
  VertexBudget vertexBudget(resources.Mesh->size());
  for (std::size_t i = 0; i < file->ElementCount; ++i) {
    const auto [firstVertex, vertexCount] = file->VertexRangeOfElement(i);
    // Ranges may overlap, so a small file could name the same vertices for many elements. The
    // vertices of each range are therefore counted against a budget made from the file's size.
    vertexBudget.SpendVertices(vertexCount);
    addConversion(firstVertex, vertexCount, file->ElementIdAt(i));
  }
  return conversions;
}

}  // namespace plom
