#include "MeshConverters.h"
#include "NodeTexture.h"

namespace plom {
namespace {

constexpr std::size_t HEADER = 8, VERTICES_PER_TRIANGLE = 3;
using RegionCode = std::array<std::uint16_t, 4>;
using ColourCode = std::array<std::uint8_t, 4>;

// Reads the sections of an I3S file. The constructor checks that they are all inside the file.
class I3sFile {
 public:
  I3sFile(BytesPtr bytes, bool hasRegions) : HasRegions(hasRegions), _bytes(std::move(bytes)) {
    if (_bytes->size() < HEADER) ThrowInvalid();
    const auto vertices = ReadAt<std::int32_t>(_bytes->data()), elements = ReadAt<std::int32_t>(_bytes->data() + 4);
    if (vertices < 0 || elements < 0 || vertices % VERTICES_PER_TRIANGLE != 0) ThrowInvalid();
    VertexCount = static_cast<std::size_t>(vertices);
    ElementCount = static_cast<std::size_t>(elements);
    std::size_t sectionsEnd = HEADER;
    const auto addSection = [&](std::size_t count, std::size_t size) {
      const std::size_t start = sectionsEnd;
      sectionsEnd += count * size;  // the sum cannot overflow, as it needs at most 36 bits
      return start;
    };
    _positions = addSection(VertexCount, sizeof(Vector3));
    _normals = addSection(VertexCount, sizeof(Vector3));
    _textureCoordinates = addSection(VertexCount, sizeof(Vector2));
    _colours = addSection(VertexCount, sizeof(ColourCode));
    _regions = addSection(hasRegions ? VertexCount : 0, sizeof(RegionCode));
    _elements = addSection(ElementCount, sizeof(std::int64_t));
    _ranges = addSection(ElementCount, 2 * sizeof(std::int32_t));
    if (sectionsEnd > _bytes->size()) ThrowInvalid();
  }

  Vector3 Position(std::size_t vertex) const { return WithYUp(At<Vector3>(_positions, vertex)); }
  Vector3 Normal(std::size_t vertex) const { return WithYUp(At<Vector3>(_normals, vertex)); }
  Vector2 TextureCoordinates(std::size_t vertex) const {
    const auto coordinates = At<Vector2>(_textureCoordinates, vertex);
    return {coordinates.x, 1 - coordinates.y};
  }
  Colour ColourOf(std::size_t vertex) const {
    constexpr float MAX_VALUE = 255;
    const auto [r, g, b, a] = At<ColourCode>(_colours, vertex);
    return {r / MAX_VALUE, g / MAX_VALUE, b / MAX_VALUE, a / MAX_VALUE};
  }
  RegionCode RegionOf(std::size_t vertex) const { return At<RegionCode>(_regions, vertex); }
  std::int64_t Element(std::size_t index) const { return At<std::int64_t>(_elements, index); }

  // Returns the first vertex of an element, and the number of its vertices.
  std::pair<std::size_t, std::size_t> RangeOf(std::size_t index) const {
    const auto [first, last] = At<std::array<std::int32_t, 2>>(_ranges, index);
    if (last < first) return {0, 0};
    if (first < 0 || static_cast<std::size_t>(last) >= VertexCount / VERTICES_PER_TRIANGLE) ThrowInvalid();
    return {VERTICES_PER_TRIANGLE * static_cast<std::size_t>(first),
            VERTICES_PER_TRIANGLE * (static_cast<std::size_t>(last - first) + 1)};
  }

  const bool HasRegions;
  std::size_t VertexCount, ElementCount;

 private:
  [[noreturn]] static void ThrowInvalid() { throw std::runtime_error("The mesh's file has an invalid structure."); }
  static Vector3 WithYUp(const Vector3& stored) { return {stored.x, stored.z, stored.y}; }
  template <class T>
  T At(std::size_t section, std::size_t index) const {
    return ReadAt<T>(_bytes->data() + section + index * sizeof(T));
  }

  const BytesPtr _bytes;
  std::size_t _positions, _normals, _textureCoordinates, _colours, _regions, _elements, _ranges;
};

Region DecodeRegion(const RegionCode& code) {
  constexpr float MAX_VALUE = 65535;
  return {code[0] / MAX_VALUE, 1 - code[1] / MAX_VALUE, code[2] / MAX_VALUE, 1 - code[3] / MAX_VALUE};
}

// Creates a submesh for each texture region that the triangles use.
void SplitByRegion(const I3sFile& file, std::size_t first, NodeTexture& texture, MeshData& data,
                   std::vector<MaterialDescription>& descriptions) {
  const std::vector<std::uint32_t> triangles = std::move(data.Indices());
  data.Submeshes.clear();
  std::map<RegionCode, std::size_t> submeshes;
  for (std::size_t i = 0; i < triangles.size(); i += VERTICES_PER_TRIANGLE) {
    const RegionCode region = file.RegionOf(first + triangles[i]);
    const auto [submesh, isNew] = submeshes.try_emplace(region, descriptions.size());
    if (isNew) {
      data.Submeshes.emplace_back();
      descriptions.push_back(MaterialDescription::WithTexture(texture.PartAt(DecodeRegion(region))));
    }
    auto& indices = data.Submeshes[submesh->second].Indices;
    indices.insert(indices.end(), &triangles[i], &triangles[i] + VERTICES_PER_TRIANGLE);
  }
}

ConvertedChunk Convert(const I3sFile& file, std::size_t first, std::size_t count, std::int64_t element,
                       NodeTexture* texture) {
  MeshData data;
  data.Positions.reserve(count);
  data.Normals.reserve(count);
  data.Uv0.reserve(count);
  data.Colours.reserve(count);
  data.Indices().reserve(count);
  for (std::size_t vertex = first; vertex < first + count; ++vertex) {
    data.Positions.push_back(file.Position(vertex));
    data.Normals.push_back(file.Normal(vertex));
    data.Uv0.emplace_back(file.TextureCoordinates(vertex), 0, 0);
    data.Colours.push_back(file.ColourOf(vertex));
  }
  for (std::uint32_t i = 0; i < count; i += VERTICES_PER_TRIANGLE)
    for (const std::uint32_t vertexIndex : {i, i + 2, i + 1})
      data.Indices().push_back(vertexIndex);  // reversed, as the file's triangles are counter-clockwise

  ConvertedMesh mesh{.ElementId = std::to_string(element)};
  if (texture && file.HasRegions)
    SplitByRegion(file, first, *texture, data, mesh.SubmeshMaterials);
  else if (texture)
    mesh.SubmeshMaterials.push_back(MaterialDescription::WithTexture(texture->FullTexture()));
  SplitTransparentTriangles(data, mesh.SubmeshMaterials);
  mesh.Shape = FinishMesh(std::move(data));
  return {std::move(mesh)};
}

}  // namespace

std::vector<BaseBinConverter::Conversion> I3sMeshConverter::CreateConversions(const BimNodeViewModel& node,
                                                                              const NodeResources& resources) const {
  const auto file = std::make_shared<const I3sFile>(resources.Mesh, node.Metadata && node.Metadata->HasRegions());
  const auto texture = resources.Texture ? std::make_shared<NodeTexture>(resources.Texture) : nullptr;
  std::vector<Conversion> conversions;
  const auto addConversion = [&](std::size_t first, std::size_t count, std::int64_t element) {
    if (count > 0) conversions.push_back([=] { return Convert(*file, first, count, element, texture.get()); });
  };
  if (!node.IsInteractive) {
    addConversion(0, file->VertexCount, file->ElementCount > 0 ? file->Element(0) : 0);
    return conversions;
  }
  VertexBudget budget(resources.Mesh->size());
  for (std::size_t i = 0; i < file->ElementCount; ++i) {
    const auto [first, count] = file->RangeOf(i);
    budget.Spend(count);
    addConversion(first, count, file->Element(i));
  }
  return conversions;
}

}  // namespace plom
