/*
 * Turns the packed content of a glTF file into plain data: a Draco mesh becomes lists of corners
 * and vertex values, and a view packed with meshoptimizer becomes the bytes that it stands for.
 * Both functions read the caller's bytes and return storage of their own. What fails a check ends
 * in Refuse, so the caller gets an exception and not a half-filled result.
 */
#include "GlbUnpacking.h"

#include <draco/compression/decode.h>
#include <meshoptimizer.h>

namespace plom {
namespace {

[[noreturn]] void Refuse() { throw std::runtime_error("The model cannot be read: what it holds packed is damaged."); }

std::vector<Vector4> ValuesOf(const draco::PointAttribute& attribute, std::uint32_t count) {
  std::vector<Vector4> values(count, Vector4(0));
  // Components beyond the fourth are dropped, and absent ones stay 0: a texture coordinate becomes
  // (u, v, 0, 0).
  const int components = std::min<int>(attribute.num_components(), Vector4::length());
  for (std::uint32_t i = 0; i < count; ++i) {
    // Several points may share one stored value. The index of that value comes from the file, so
    // it is compared with the size before it is used.
    const draco::AttributeValueIndex place = attribute.mapped_index(draco::PointIndex(i));
    if (place.value() >= attribute.size() ||
        !attribute.ConvertValue<float>(place, static_cast<std::int8_t>(components), &values[i][0]))
      Refuse();
  }
  return values;
}

}  // namespace

UnpackedMesh UnpackMesh(std::string_view packed, const GltfAttributes& attributes, std::size_t maxVertices) {
  draco::DecoderBuffer buffer;
  buffer.Init(packed.data(), packed.size());
  draco::Decoder decoder;
  const auto decoded = decoder.DecodeMeshFromBuffer(&buffer);
  if (!decoded.ok()) Refuse();
  draco::Mesh& mesh = *decoded.value();
  // Comes before the copies below are allocated, because their size follows from these counts.
  if (mesh.num_points() > maxVertices || mesh.num_faces() > maxVertices) Refuse();

  UnpackedMesh unpacked;
  unpacked.VertexCount = mesh.num_points();
  unpacked.Corners.reserve(3 * std::size_t{mesh.num_faces()});
  for (draco::FaceIndex face(0); face < mesh.num_faces(); ++face)
    for (const draco::PointIndex& corner : mesh.face(face)) {
      if (corner.value() >= mesh.num_points()) Refuse();
      unpacked.Corners.push_back(corner.value());
    }
  for (const auto& [name, number] : attributes) {
    const int place = mesh.GetAttributeIdByUniqueId(number);
    // An attribute that the mesh lacks is left out, so the caller may get fewer entries than it
    // asked for.
    if (place < 0) continue;
    // Keeps ConvertValue from scaling integers: a byte of 255 comes out as 255 and not as 1.
    mesh.attribute(place)->set_normalized(false);
    unpacked.Attributes.emplace_back(name, ValuesOf(*mesh.attribute(place), mesh.num_points()));
  }
  return unpacked;
}

std::string UnpackView(std::string_view packed, const GltfPackedView& view) {
  const std::size_t count = view.Count, stride = view.ByteStride;
  const auto* bytes = reinterpret_cast<const unsigned char*>(packed.data());
  std::string unpacked(count * stride, '\0');
  if (unpacked.empty()) return unpacked;
  // Stays like this if no branch fits, so an unknown mode or an unsuitable stride is refused just
  // as a decoding error is.
  int failure = -1;
  if (view.Mode == "ATTRIBUTES" && stride <= 256 && stride % 4 == 0)
    failure = meshopt_decodeVertexBuffer(unpacked.data(), count, stride, bytes, packed.size());
  else if (view.Mode == "TRIANGLES" && count % 3 == 0 && (stride == 2 || stride == 4))
    failure = meshopt_decodeIndexBuffer(unpacked.data(), count, stride, bytes, packed.size());
  else if (view.Mode == "INDICES" && (stride == 2 || stride == 4))
    failure = meshopt_decodeIndexSequence(unpacked.data(), count, stride, bytes, packed.size());
  if (failure != 0) Refuse();

  // The filters rewrite the decoded bytes in place, so they can only run after the decoding has
  // succeeded.
  if (view.Filter == "OCTAHEDRAL" && (stride == 4 || stride == 8))
    meshopt_decodeFilterOct(unpacked.data(), count, stride);
  else if (view.Filter == "QUATERNION" && stride == 8)
    meshopt_decodeFilterQuat(unpacked.data(), count, stride);
  else if (view.Filter == "EXPONENTIAL" && stride % 4 == 0)
    meshopt_decodeFilterExp(unpacked.data(), count, stride);
  else if (!view.Filter.empty() && view.Filter != "NONE")
    Refuse();
  return unpacked;
}

}  // namespace plom
