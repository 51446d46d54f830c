/*
 * Unpacks compressed glTF geometry: whole meshes with Draco, single buffer views with
 * meshoptimizer. A mesh is checked for size and valid indices, then its requested attributes are
 * copied as raw numbers, which GlbFile::ConvertDecompressedValues() scales later. A buffer view is
 * decoded into a string of its full size, then filtered in place.
 */
#include "GlbDecompression.h"

#include <draco/compression/decode.h>
#include <meshoptimizer.h>

namespace plom {
namespace {

[[noreturn]] void ThrowDamagedData() {
  throw std::runtime_error("The model cannot be read: its compressed data is damaged.");
}

std::vector<Vector4> ReadAttributeValues(const draco::PointAttribute& attribute, std::uint32_t vertexCount) {
  std::vector<Vector4> attributeValues(vertexCount, Vector4(0));
  // ConvertValue() writes this many floats into one Vector4, so a larger count would write past
  // its end. Components that the mesh lacks stay 0.
  const int componentCount = std::min<int>(attribute.num_components(), Vector4::length());
  for (std::uint32_t i = 0; i < vertexCount; ++i) {
    // Several points can share one stored value, so a point's number is not the index of its
    // value.
    const draco::AttributeValueIndex valueIndex = attribute.mapped_index(draco::PointIndex(i));
    if (valueIndex.value() >= attribute.size() ||
        !attribute.ConvertValue<float>(valueIndex, static_cast<std::int8_t>(componentCount), &attributeValues[i][0]))
      ThrowDamagedData();
  }
  return attributeValues;
}

}  // namespace

DecompressedMesh DecompressMesh(std::string_view compressedBytes, const GltfAttributes& attributes,
                                std::size_t maxVertices) {
  draco::DecoderBuffer compressedBuffer;
  compressedBuffer.Init(compressedBytes.data(), compressedBytes.size());
  draco::Decoder decoder;
  const auto decodeResult = decoder.DecodeMeshFromBuffer(&compressedBuffer);
  if (!decodeResult.ok()) ThrowDamagedData();
  draco::Mesh& dracoMesh = *decodeResult.value();
  if (dracoMesh.num_points() > maxVertices || dracoMesh.num_faces() > maxVertices) ThrowDamagedData();

  DecompressedMesh decompressedMesh;
  decompressedMesh.VertexCount = dracoMesh.num_points();
  decompressedMesh.Indices.reserve(3 * std::size_t{dracoMesh.num_faces()});
  for (draco::FaceIndex face(0); face < dracoMesh.num_faces(); ++face)
    for (const draco::PointIndex& vertex : dracoMesh.face(face)) {
      if (vertex.value() >= dracoMesh.num_points()) ThrowDamagedData();
      decompressedMesh.Indices.push_back(vertex.value());
    }
  for (const auto& [attributeName, attributeId] : attributes) {
    // The id from the JSON is Draco's unique id, not a position in the mesh's attribute list.
    const int attributeIndex = dracoMesh.GetAttributeIdByUniqueId(attributeId);
    if (attributeIndex < 0) continue;
    // Keeps integers as stored, such as 255 instead of 1. Otherwise ConvertDecompressedValues()
    // would divide a second time and give 1/255.
    dracoMesh.attribute(attributeIndex)->set_normalized(false);
    decompressedMesh.Attributes.emplace_back(
        attributeName, ReadAttributeValues(*dracoMesh.attribute(attributeIndex), dracoMesh.num_points()));
  }
  return decompressedMesh;
}

std::string DecompressBufferView(std::string_view compressedBytes, const GltfCompressedView& view) {
  const std::size_t entryCount = view.Count, stride = view.ByteStride;
  const auto* compressedStart = reinterpret_cast<const unsigned char*>(compressedBytes.data());
  std::string decompressedBytes(entryCount * stride, '\0');
  if (decompressedBytes.empty()) return decompressedBytes;
  // Stays -1 if no branch fits, so an unknown mode or a wrong stride fails like an error of the
  // decoder. The conditions are what the decoders require: ATTRIBUTES accepts a stride of 12, but
  // not 10.
  int errorCode = -1;
  if (view.Mode == "ATTRIBUTES" && stride <= 256 && stride % 4 == 0)
    errorCode = meshopt_decodeVertexBuffer(decompressedBytes.data(), entryCount, stride, compressedStart,
                                           compressedBytes.size());
  else if (view.Mode == "TRIANGLES" && entryCount % 3 == 0 && (stride == 2 || stride == 4))
    errorCode = meshopt_decodeIndexBuffer(decompressedBytes.data(), entryCount, stride, compressedStart,
                                          compressedBytes.size());
  else if (view.Mode == "INDICES" && (stride == 2 || stride == 4))
    errorCode = meshopt_decodeIndexSequence(decompressedBytes.data(), entryCount, stride, compressedStart,
                                            compressedBytes.size());
  if (errorCode != 0) ThrowDamagedData();

  // The filters return no error code, so strides are checked here. A known filter with a wrong
  // stride, such as OCTAHEDRAL with 12, reaches the last branch and throws.
  if (view.Filter == "OCTAHEDRAL" && (stride == 4 || stride == 8))
    meshopt_decodeFilterOct(decompressedBytes.data(), entryCount, stride);
  else if (view.Filter == "QUATERNION" && stride == 8)
    meshopt_decodeFilterQuat(decompressedBytes.data(), entryCount, stride);
  else if (view.Filter == "EXPONENTIAL" && stride % 4 == 0)
    meshopt_decodeFilterExp(decompressedBytes.data(), entryCount, stride);
  else if (!view.Filter.empty() && view.Filter != "NONE")
    ThrowDamagedData();
  return decompressedBytes;
}

}  // namespace plom
