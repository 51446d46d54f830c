#include "MeshConverters.h"

namespace plom {
namespace {

constexpr std::size_t HEADER = 24;
using StoredPosition = std::array<double, 3>;

// One element in the bytes of a file. Its size has been checked, so that no data beyond the file is read.
struct IModelChunk {
  BytesPtr Bytes;
  std::size_t Start, IndexCount, VertexCount;

  const char* DataAt(std::size_t offset) const { return Bytes->data() + Start + offset; }
};

std::size_t SizeOf(std::size_t indices, std::size_t vertices) {
  return HEADER + indices * sizeof(std::int32_t) +
         vertices * (sizeof(StoredPosition) + sizeof(Vector3) + sizeof(Vector2));
}

IModelChunk ChunkAt(const BytesPtr& bytes, std::size_t start) {
  const std::size_t remaining = bytes->size() - start;
  if (remaining >= HEADER) {
    const char* header = bytes->data() + start;
    const auto size = ReadAt<std::int32_t>(header), indices = ReadAt<std::int32_t>(header + 16),
               vertices = ReadAt<std::int32_t>(header + 20);
    const IModelChunk chunk{bytes, start, static_cast<std::size_t>(indices), static_cast<std::size_t>(vertices)};
    const bool isValid = size > 0 && static_cast<std::size_t>(size) <= remaining && indices >= 0 && vertices >= 0 &&
                         indices % 3 == 0 &&
                         SizeOf(chunk.IndexCount, chunk.VertexCount) == static_cast<std::size_t>(size);
    if (isValid) return chunk;
  }
  throw std::runtime_error("An element of the model has an invalid structure.");
}

ConvertedChunk Convert(const IModelChunk& chunk) {
  constexpr float MAX_VALUE = 255;
  const auto [red, green, blue, transparency] = ReadAt<std::array<std::uint8_t, 4>>(chunk.DataAt(12));
  const std::size_t count = chunk.VertexCount;
  MeshData data;
  data.Colours.assign(count, {red / MAX_VALUE, green / MAX_VALUE, blue / MAX_VALUE, 1 - transparency / MAX_VALUE});

  const char* bytes = chunk.DataAt(HEADER);
  data.Indices().resize(chunk.IndexCount);
  for (std::size_t i = 0; i < chunk.IndexCount; i += 3, bytes += 3 * sizeof(std::int32_t)) {
    const auto [a, b, c] = ReadAt<std::array<std::uint32_t, 3>>(bytes);
    data.Indices()[i] = a;
    data.Indices()[i + 1] = c;  // swapped with b, as the file's triangles are counter-clockwise
    data.Indices()[i + 2] = b;
  }
  data.Positions.resize(count);
  for (std::size_t i = 0; i < count; ++i, bytes += sizeof(StoredPosition)) {
    const auto [x, y, z] = ReadAt<StoredPosition>(bytes);
    data.Positions[i] = {x, z, y};
  }
  data.Normals.resize(count);
  for (std::size_t i = 0; i < count; ++i, bytes += sizeof(Vector3)) {
    const auto stored = ReadAt<Vector3>(bytes);
    data.Normals[i] = {stored.x, stored.z, stored.y};
  }
  data.Uv0.resize(count);
  for (std::size_t i = 0; i < count; ++i, bytes += sizeof(Vector2)) data.Uv0[i] = Vector4(ReadAt<Vector2>(bytes), 0, 0);

  ConvertedMesh mesh{.ElementId = std::to_string(ReadAt<std::int64_t>(chunk.DataAt(4)))};
  SplitTransparentTriangles(data, mesh.SubmeshMaterials);
  mesh.Shape = FinishMesh(std::move(data));
  return {std::move(mesh)};
}

}  // namespace

std::vector<BaseBinConverter::Conversion> IModelConverter::CreateConversions(const BimNodeViewModel&,
                                                                             const NodeResources& resources) const {
  std::vector<Conversion> conversions;
  for (std::size_t start = 0; start < resources.Mesh->size();) {
    const IModelChunk chunk = ChunkAt(resources.Mesh, start);
    start += SizeOf(chunk.IndexCount, chunk.VertexCount);
    conversions.push_back([chunk] { return Convert(chunk); });
  }
  return conversions;
}

}  // namespace plom
