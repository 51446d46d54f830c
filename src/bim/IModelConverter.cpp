/*
 * Converts a file that is a plain row of elements, each with its own header. CreateConversions
 * walks from header to header and lets ChunkAt check each element before it stores a closure for
 * it. ConvertChunk runs later and reads without checking sizes again, so it depends on those
 * checks. Each closure has its own copy of the IModelChunk, including the pointer to the bytes.
 */
#include "MeshConverters.h"

namespace plom {
namespace {

// The fields start at the bytes 0, 4, 12, 16 and 20. There is no padding, so the 8-byte element id
// is not aligned and is read with ReadValueAt.
constexpr std::size_t HEADER_SIZE = 24;
using StoredPosition = std::array<double, 3>;

// One element in the bytes of a file. Its size has been checked, so that no data beyond the file is read.
struct IModelChunk {
  BytesPtr Bytes;
  std::size_t Start, IndexCount, VertexCount;

  const char* DataAt(std::size_t offset) const { return Bytes->data() + Start + offset; }
};

// Computes in 64 bits, so that no pair of int32 counts can overflow it. One triangle with 3
// vertices needs 24 + 3 × 4 + 3 × 44 = 168 bytes.
std::uint64_t ChunkSizeOf(std::uint64_t indexCount, std::uint64_t vertexCount) {
  return HEADER_SIZE + indexCount * sizeof(std::int32_t) +
         vertexCount * (sizeof(StoredPosition) + sizeof(Vector3) + sizeof(Vector2));
}

IModelChunk ChunkAt(const BytesPtr& bytes, std::size_t chunkStart) {
  // chunkStart must not be beyond the end, or this unsigned difference would wrap to a huge
  // number.
  const std::size_t remainingByteCount = bytes->size() - chunkStart;
  if (remainingByteCount >= HEADER_SIZE) {
    const char* chunkHeader = bytes->data() + chunkStart;
    const auto chunkSize = ReadValueAt<std::int32_t>(chunkHeader),
               indexCount = ReadValueAt<std::int32_t>(chunkHeader + 16),
               vertexCount = ReadValueAt<std::int32_t>(chunkHeader + 20);
    const IModelChunk chunk{bytes, chunkStart, static_cast<std::size_t>(indexCount),
                            static_cast<std::size_t>(vertexCount)};
    // A negative count has become a huge number in chunk, but the tests of the signs stop the
    // evaluation before ChunkSizeOf uses it. The stored size must match the counts exactly, since
    // the next element is found from the counts.
    const bool isChunkValid = chunkSize > 0 && static_cast<std::size_t>(chunkSize) <= remainingByteCount &&
                              indexCount >= 0 && vertexCount >= 0 && indexCount % 3 == 0 &&
                              ChunkSizeOf(chunk.IndexCount, chunk.VertexCount) == static_cast<std::size_t>(chunkSize);
    if (isChunkValid) return chunk;
  }
  throw std::runtime_error("An element of the model has an invalid structure.");
}

ConvertedChunk ConvertChunk(const IModelChunk& chunk) {
  constexpr float MAX_COLOUR_VALUE = 255;
  // The fourth byte grows with transparency: 0 gives an alpha of 1, and 51 gives 0.8. All vertices
  // get the same colour.
  const auto [red, green, blue, transparency] = ReadValueAt<std::array<std::uint8_t, 4>>(chunk.DataAt(12));
  const std::size_t vertexCount = chunk.VertexCount;
  MeshData meshData;
  meshData.Colours.assign(vertexCount, {red / MAX_COLOUR_VALUE, green / MAX_COLOUR_VALUE, blue / MAX_COLOUR_VALUE,
                                        1 - transparency / MAX_COLOUR_VALUE});

  // Runs through the sections in the order of the file. Each loop leaves it at the start of the
  // next section, so the loops cannot change places.
  const char* nextByte = chunk.DataAt(HEADER_SIZE);
  meshData.Indices().resize(chunk.IndexCount);
  for (std::size_t i = 0; i < chunk.IndexCount; i += 3, nextByte += 3 * sizeof(std::int32_t)) {
    const auto [a, b, c] = ReadValueAt<std::array<std::uint32_t, 3>>(nextByte);
    meshData.Indices()[i] = a;
    meshData.Indices()[i + 1] = c;  // swapped with b, as the file's triangles are counter-clockwise
    meshData.Indices()[i + 2] = b;
  }
  meshData.Positions.resize(vertexCount);
  for (std::size_t i = 0; i < vertexCount; ++i, nextByte += sizeof(StoredPosition)) {
    const auto [x, y, z] = ReadValueAt<StoredPosition>(nextByte);
    // Swaps north and up, and narrows the stored doubles to floats.
    meshData.Positions[i] = {x, z, y};
  }
  meshData.Normals.resize(vertexCount);
  for (std::size_t i = 0; i < vertexCount; ++i, nextByte += sizeof(Vector3)) {
    const auto storedNormal = ReadValueAt<Vector3>(nextByte);
    meshData.Normals[i] = {storedNormal.x, storedNormal.z, storedNormal.y};
  }
  meshData.Uv0.resize(vertexCount);
  for (std::size_t i = 0; i < vertexCount; ++i, nextByte += sizeof(Vector2))
    meshData.Uv0[i] = Vector4(ReadValueAt<Vector2>(nextByte), 0, 0);

  ConvertedMesh mesh{.ElementId = std::to_string(ReadValueAt<std::int64_t>(chunk.DataAt(4)))};
  SplitTransparentTriangles(meshData, mesh.SubmeshMaterials);
  mesh.Shape = CreateCheckedMesh(std::move(meshData));
  return {std::move(mesh)};
}

}  // namespace

std::vector<BaseBinConverter::Conversion> IModelConverter::CreateConversions(const BimNodeViewModel&,
                                                                             const NodeResources& resources) const {
  std::vector<Conversion> conversions;
  for (std::size_t chunkStart = 0; chunkStart < resources.Mesh->size();) {
    const IModelChunk chunk = ChunkAt(resources.Mesh, chunkStart);
    // ChunkAt has made sure that this many bytes remain, so the start never passes the end. The
    // size is at least that of a header, so the loop always advances. An empty file gives no
    // conversions, and one invalid element makes the whole call throw.
    chunkStart += ChunkSizeOf(chunk.IndexCount, chunk.VertexCount);
    conversions.push_back([chunk] { return ConvertChunk(chunk); });
  }
  return conversions;
}

}  // namespace plom
