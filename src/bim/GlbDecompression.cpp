#include "GlbDecompression.h"

#include <draco/compression/decode.h>
#include <meshoptimizer.h>

namespace plom {
namespace {

[[noreturn]] void ThrowDamaged() {
  throw std::runtime_error("The model cannot be read: its compressed data is damaged.");
}

std::vector<Vector4> ValuesOf(const draco::PointAttribute& attribute, std::uint32_t count) {
  std::vector<Vector4> values(count, Vector4(0));
  const int components = std::min<int>(attribute.num_components(), Vector4::length());
  for (std::uint32_t i = 0; i < count; ++i) {
    const draco::AttributeValueIndex index = attribute.mapped_index(draco::PointIndex(i));
    if (index.value() >= attribute.size() ||
        !attribute.ConvertValue<float>(index, static_cast<std::int8_t>(components), &values[i][0]))
      ThrowDamaged();
  }
  return values;
}

}  // namespace

DecompressedMesh DecompressMesh(std::string_view compressed, const GltfAttributes& attributes,
                                std::size_t maxVertices) {
  draco::DecoderBuffer buffer;
  buffer.Init(compressed.data(), compressed.size());
  draco::Decoder decoder;
  const auto decoded = decoder.DecodeMeshFromBuffer(&buffer);
  if (!decoded.ok()) ThrowDamaged();
  draco::Mesh& mesh = *decoded.value();
  if (mesh.num_points() > maxVertices || mesh.num_faces() > maxVertices) ThrowDamaged();

  DecompressedMesh decompressed;
  decompressed.VertexCount = mesh.num_points();
  decompressed.Indices.reserve(3 * std::size_t{mesh.num_faces()});
  for (draco::FaceIndex face(0); face < mesh.num_faces(); ++face)
    for (const draco::PointIndex& vertex : mesh.face(face)) {
      if (vertex.value() >= mesh.num_points()) ThrowDamaged();
      decompressed.Indices.push_back(vertex.value());
    }
  for (const auto& [name, id] : attributes) {
    const int attributeIndex = mesh.GetAttributeIdByUniqueId(id);
    if (attributeIndex < 0) continue;
    mesh.attribute(attributeIndex)->set_normalized(false);
    decompressed.Attributes.emplace_back(name, ValuesOf(*mesh.attribute(attributeIndex), mesh.num_points()));
  }
  return decompressed;
}

std::string DecompressView(std::string_view compressed, const GltfCompressedView& view) {
  const std::size_t count = view.Count, stride = view.ByteStride;
  const auto* bytes = reinterpret_cast<const unsigned char*>(compressed.data());
  std::string decompressed(count * stride, '\0');
  if (decompressed.empty()) return decompressed;
  int errorCode = -1;
  if (view.Mode == "ATTRIBUTES" && stride <= 256 && stride % 4 == 0)
    errorCode = meshopt_decodeVertexBuffer(decompressed.data(), count, stride, bytes, compressed.size());
  else if (view.Mode == "TRIANGLES" && count % 3 == 0 && (stride == 2 || stride == 4))
    errorCode = meshopt_decodeIndexBuffer(decompressed.data(), count, stride, bytes, compressed.size());
  else if (view.Mode == "INDICES" && (stride == 2 || stride == 4))
    errorCode = meshopt_decodeIndexSequence(decompressed.data(), count, stride, bytes, compressed.size());
  if (errorCode != 0) ThrowDamaged();

  if (view.Filter == "OCTAHEDRAL" && (stride == 4 || stride == 8))
    meshopt_decodeFilterOct(decompressed.data(), count, stride);
  else if (view.Filter == "QUATERNION" && stride == 8)
    meshopt_decodeFilterQuat(decompressed.data(), count, stride);
  else if (view.Filter == "EXPONENTIAL" && stride % 4 == 0)
    meshopt_decodeFilterExp(decompressed.data(), count, stride);
  else if (!view.Filter.empty() && view.Filter != "NONE")
    ThrowDamaged();
  return decompressed;
}

}  // namespace plom
