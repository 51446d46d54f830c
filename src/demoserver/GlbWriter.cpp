/*
 * Collects numbers, meshes and pictures as JSON entries plus one growing block of bytes, and
 * finally joins both into a binary glTF file. Data goes from the public functions through
 * AddBufferView or AddRawBufferView into _binaryData, while AddAccessor records how to read it.
 * The position of an entry in its list is the index that later JSON uses, so entries are only
 * appended. CreateFile comes last, because it writes the sizes and lists as they are at that
 * moment.
 */
#include "GlbWriter.h"

#include <draco/compression/encode.h>
#include <meshoptimizer.h>

#include "Json.h"

namespace plom {
namespace {

// Real indices start at 0, so -1 cannot be one of them. AddAccessor then leaves the bufferView
// member out.
constexpr int NO_BUFFER_VIEW = -1;

template <class T>
void Append(std::string& bytes, const T& value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof(value));
}

template <class T>
void AddMeshAttribute(draco::Mesh& mesh, draco::GeometryAttribute::Type type, int components,
                      const std::vector<T>& values, draco::DataType dataType = draco::DT_FLOAT32) {
  draco::GeometryAttribute attribute;
  attribute.Init(type, nullptr, static_cast<std::int8_t>(components), dataType, false,
                 components * std::int64_t{draco::DataTypeLength(dataType)}, 0);
  // The attribute above has no buffer of its own; AddAttribute makes storage in the mesh. The
  // argument true maps point i to value i, so a list needs one value per point.
  const int attributeId = mesh.AddAttribute(attribute, true, static_cast<std::uint32_t>(values.size()));
  for (std::uint32_t i = 0; i < values.size(); ++i)
    mesh.attribute(attributeId)->SetAttributeValue(draco::AttributeValueIndex(i), &values[i]);
}

std::string AddFacesAndCompress(draco::Mesh& mesh, const std::vector<std::uint32_t>& indices) {
  // The condition i + 2 < size keeps the reads inside the list and cannot underflow on an empty
  // one. Of 7 indices, two triangles are added and the last index is left out.
  for (std::size_t i = 0; i + 2 < indices.size(); i += 3)
    mesh.AddFace({draco::PointIndex(indices[i]), draco::PointIndex(indices[i + 1]), draco::PointIndex(indices[i + 2])});
  draco::Encoder encoder;
  draco::EncoderBuffer compressedMesh;
  if (!encoder.EncodeMeshToBuffer(mesh, &compressedMesh).ok()) throw std::runtime_error("The mesh cannot be packed.");
  return {compressedMesh.data(), compressedMesh.size()};
}

// Compresses a mesh. Its attributes have the indices 0 for positions, 1 for normals and 2 for texture coordinates.
std::string CompressMeshData(const MeshData& shape) {
  draco::Mesh mesh;
  mesh.set_num_points(static_cast<std::uint32_t>(shape.Positions.size()));
  AddMeshAttribute(mesh, draco::GeometryAttribute::POSITION, 3, shape.Positions);
  AddMeshAttribute(mesh, draco::GeometryAttribute::NORMAL, 3, shape.Normals);
  // AddMesh tests the same condition before it names attribute 2, so the two must change together.
  if (!shape.Uv0.empty()) AddMeshAttribute(mesh, draco::GeometryAttribute::TEX_COORD, 2, shape.Uv0);
  return AddFacesAndCompress(mesh, shape.Indices());
}

std::string CompressBufferView(const std::string& bytes, std::size_t stride, std::string_view mode) {
  const std::size_t entryCount = bytes.size() / stride;
  std::string compressedBytes;
  if (mode == "TRIANGLES") {
    compressedBytes.resize(meshopt_encodeIndexBufferBound(entryCount, entryCount));
    compressedBytes.resize(meshopt_encodeIndexBuffer(reinterpret_cast<unsigned char*>(compressedBytes.data()),
                                                     compressedBytes.size(),
                                                     reinterpret_cast<const unsigned*>(bytes.data()), entryCount));
  } else {
    compressedBytes.resize(meshopt_encodeVertexBufferBound(entryCount, stride));
    compressedBytes.resize(meshopt_encodeVertexBuffer(reinterpret_cast<unsigned char*>(compressedBytes.data()),
                                                      compressedBytes.size(), bytes.data(), entryCount, stride));
  }
  return compressedBytes;
}

}  // namespace

// Views lie one after another in buffer 0. The offset is taken before the bytes are appended, and
// padding lets the next view start at a multiple of 4: after 10 bytes at offset 0 it starts at 12,
// while byteLength stays 10.
int GlbWriter::AddRawBufferView(const std::string& bytes, const std::string& members) {
  _bufferViews.push_back(
      Format(R"({{"buffer":0,"byteOffset":{0},"byteLength":{1}{2}}})", _binaryData.size(), bytes.size(), members));
  _binaryData += bytes;
  _binaryData.resize((_binaryData.size() + 3) / 4 * 4);
  return static_cast<int>(_bufferViews.size()) - 1;
}

// A compressed view has two places. Its outer members describe the unpacked bytes in buffer 1,
// which has a length but no data in the file; the extension tells where the packed bytes are in
// buffer 0. For 8 positions of 12 bytes, byteLength is 96 and count 8, and the next view in buffer
// 1 starts at 96. The outer byteStride is for vertex attributes only, as glTF does not allow it
// for indices.
int GlbWriter::AddBufferView(const std::string& bytes, std::size_t stride, const char* mode) {
  if (_compression != Compression::Views || bytes.empty()) return AddRawBufferView(bytes, "");
  const std::string compressedBytes = CompressBufferView(bytes, stride, mode);
  _bufferViews.push_back(Format(
      R"({{"buffer":1,"byteOffset":{0},"byteLength":{1}{2},"extensions":{{"EXT_meshopt_compression":{{"buffer":0,)"
      R"("byteOffset":{3},"byteLength":{4},"byteStride":{5},"count":{6},"mode":"{7}"}}}}}})",
      _decompressedSize, bytes.size(),
      mode == std::string_view("ATTRIBUTES") ? Format(R"(,"byteStride":{0})", stride) : "", _binaryData.size(),
      compressedBytes.size(), stride, bytes.size() / stride, mode));
  _decompressedSize += bytes.size();
  _binaryData += compressedBytes;
  _binaryData.resize((_binaryData.size() + 3) / 4 * 4);
  return static_cast<int>(_bufferViews.size()) - 1;
}

int GlbWriter::AddAccessor(const AccessorType& type, int bufferView, std::size_t count,
                           const std::string& otherMembers) {
  const std::string bufferViewJson = bufferView == NO_BUFFER_VIEW ? "" : Format(R"("bufferView":{0},)", bufferView);
  _accessors.push_back(Format(R"({{{0}"componentType":{1},"count":{2},"type":"{3}"{4}}})", bufferViewJson,
                              type.ComponentType, count, type.Type, otherMembers));
  return static_cast<int>(_accessors.size()) - 1;
}

// The triangle encoder takes only complete triples. A list of 36 indices can go through it, but
// one of 8 is stored raw in every compression mode.
int GlbWriter::AddIndices(const std::vector<std::uint32_t>& indices) {
  const bool canCompressAsTriangles = indices.size() % 3 == 0;
  return AddAccessor({5125, "SCALAR"},
                     canCompressAsTriangles ? AddBufferView(BytesOf(indices), sizeof(std::uint32_t), "TRIANGLES")
                                            : AddRawBufferView(BytesOf(indices), ""),
                     indices.size());
}

// Without a buffer view the base values count as zeros, and the sparse part replaces single ones.
// Both lists must have the same length, and glTF wants the indices ascending and below count;
// callers must see to this.
int GlbWriter::AddSparsePositions(int count, const std::vector<std::uint32_t>& indices,
                                  const std::vector<Vector3>& positions) {
  return AddAccessor(
      AccessorTypeOf(Vector3()), NO_BUFFER_VIEW, static_cast<std::size_t>(count),
      Format(R"(,"sparse":{{"count":{0},"indices":{{"bufferView":{1},"componentType":5125}},)"
             R"("values":{{"bufferView":{2}}}}})",
             indices.size(), AddRawBufferView(BytesOf(indices), ""), AddRawBufferView(BytesOf(positions), "")));
}

int GlbWriter::AddPicture(const std::string& encoded) { return AddRawBufferView(encoded, ""); }

// Adds a list of positions with its smallest and largest coordinates, which the format requires.
int GlbWriter::AddPositions(const std::vector<Vector3>& positions, bool isMeshCompressed) {
  // The list must not be empty, as the first position starts the box.
  Vector3 lowCorner = positions.front(), highCorner = lowCorner;
  for (const Vector3& position : positions) {
    // An infinite or NaN coordinate makes the sum non-finite too, so one test covers all three.
    // Such a position is still stored, but does not widen the box.
    if (!std::isfinite(position.x + position.y + position.z)) continue;
    lowCorner = glm::min(lowCorner, position);
    highCorner = glm::max(highCorner, position);
  }
  return AddAccessor(
      AccessorTypeOf(Vector3()),
      isMeshCompressed ? NO_BUFFER_VIEW : AddBufferView(BytesOf(positions), sizeof(Vector3), "ATTRIBUTES"),
      positions.size(),
      Format(R"(,"min":[{0},{1},{2}],"max":[{3},{4},{5}])", lowCorner.x, lowCorner.y, lowCorner.z, highCorner.x,
             highCorner.y, highCorner.z));
}

std::string GlbWriter::AddQuantizedMesh(const MeshData& shape) {
  draco::Mesh mesh;
  mesh.set_num_points(static_cast<std::uint32_t>(shape.Positions.size()));
  std::string attributesJson, compressedAttributesJson;
  const auto addQuantizedAttribute = [&](const char* name, draco::GeometryAttribute::Type type, const auto& vectors) {
    std::vector<glm::i16vec3> quantizedVectors;
    // Maps -1 to 1 onto -32767 to 32767, which the accessor's normalized flag turns back: 0.25
    // becomes 8192 and is read as about 0.25001. A value of 1.1 would not fit in 16 bits.
    for (const auto& vector : vectors) quantizedVectors.emplace_back(glm::round(Vector3(vector) * 32767.0f));
    if (quantizedVectors.empty()) return;
    const std::string separator = attributesJson.empty() ? "" : ",";
    // This is the number that the attribute added below will get. It stays right when an empty
    // list is skipped: without normals, COLOR_0 gets 1 instead of 2.
    compressedAttributesJson += Format(R"({0}"{1}":{2})", separator, name, mesh.num_attributes());
    attributesJson +=
        Format(R"({0}"{1}":{2})", separator, name,
               AddAccessor({5122, "VEC3"}, NO_BUFFER_VIEW, quantizedVectors.size(), R"(,"normalized":true)"));
    AddMeshAttribute(mesh, type, 3, quantizedVectors, draco::DT_INT16);
  };
  addQuantizedAttribute("POSITION", draco::GeometryAttribute::POSITION, shape.Positions);
  addQuantizedAttribute("NORMAL", draco::GeometryAttribute::GENERIC, shape.Normals);
  std::vector<Vector3> colours;
  for (const Colour& colour : shape.Colours) colours.emplace_back(colour.R, colour.G, colour.B);
  addQuantizedAttribute("COLOR_0", draco::GeometryAttribute::COLOR, colours);
  return Format(R"("attributes":{{{0}}},"extensions":{{"KHR_draco_mesh_compression":{{"bufferView":{1},)"
                R"("attributes":{{{2}}}}}}})",
                attributesJson, AddRawBufferView(AddFacesAndCompress(mesh, shape.Indices()), ""),
                compressedAttributesJson);
}

std::string GlbWriter::AddMesh(const MeshData& shape) {
  if (_compression == Compression::Quantized) return AddQuantizedMesh(shape);
  const bool isMeshCompressed = _compression == Compression::Meshes;
  // Two maps grow side by side: attributesJson holds accessor indices of the file,
  // compressedAttributesJson the attribute numbers inside the Draco data. With Draco the accessors
  // have no buffer view, because their data comes from the extension.
  std::string attributesJson =
                  Format(R"("POSITION":{0},"NORMAL":{1})", AddPositions(shape.Positions, isMeshCompressed),
                         isMeshCompressed ? AddAccessor(AccessorTypeOf(Vector3()), NO_BUFFER_VIEW, shape.Normals.size())
                                          : AddNumbers(shape.Normals)),
              compressedAttributesJson = R"("POSITION":0,"NORMAL":1)";
  if (!shape.Uv0.empty()) {
    const std::vector<Vector2> uvs(shape.Uv0.begin(), shape.Uv0.end());
    attributesJson +=
        Format(R"(,"TEXCOORD_0":{0})",
               isMeshCompressed ? AddAccessor(AccessorTypeOf(Vector2()), NO_BUFFER_VIEW, uvs.size()) : AddNumbers(uvs));
    compressedAttributesJson += R"(,"TEXCOORD_0":2)";
  }
  const int indicesAccessorIndex = isMeshCompressed
                                       ? AddAccessor({5125, "SCALAR"}, NO_BUFFER_VIEW, shape.Indices().size())
                                       : AddIndices(shape.Indices());
  std::string primitiveJson = Format(R"("attributes":{{{0}}},"indices":{1})", attributesJson, indicesAccessorIndex);
  if (isMeshCompressed)
    primitiveJson +=
        Format(R"(,"extensions":{{"KHR_draco_mesh_compression":{{"bufferView":{0},"attributes":{{{1}}}}}}})",
               AddRawBufferView(CompressMeshData(shape), ""), compressedAttributesJson);
  // The members have no braces around them, so that callers can add others, such as a material.
  return primitiveJson;
}

std::string GlbWriter::CreateFile(const std::string& description) const {
  std::string buffersJson = Format(R"({{"byteLength":{0}}})", _binaryData.size());
  std::string extensionsJson;
  if (_compression == Compression::Views) {
    buffersJson += Format(R"(,{{"byteLength":{0}}})", _decompressedSize);
    extensionsJson = R"("extensionsRequired":["EXT_meshopt_compression"],)";
  }
  // Relies on the order of the enum, in which Quantized follows Meshes.
  if (_compression >= Compression::Meshes) extensionsJson = R"("extensionsRequired":["KHR_draco_mesh_compression"],)";
  // A comma follows the description here, so it must neither be empty nor end with one.
  std::string json =
      Format(R"({{"asset":{{"version":"2.0"}},{0}{1},"accessors":[{2}],"bufferViews":[{3}],"buffers":[{4}]}})",
             extensionsJson, description, Join(_accessors, ","), Join(_bufferViews, ","), buffersJson);
  // Chunk lengths must be multiples of 4. JSON allows spaces at its end, so 101 bytes become 104;
  // the binary data was already padded view by view.
  json.resize((json.size() + 3) / 4 * 4, ' ');

  constexpr std::uint32_t GLB_VERSION = 2, HEADER_SIZE = 12, CHUNK_HEADER_SIZE = 8;
  std::string glbFile = "glTF";
  Append(glbFile, GLB_VERSION);
  Append(glbFile, static_cast<std::uint32_t>(HEADER_SIZE + 2 * CHUNK_HEADER_SIZE + json.size() + _binaryData.size()));
  Append(glbFile, static_cast<std::uint32_t>(json.size()));
  glbFile += "JSON" + json;
  Append(glbFile, static_cast<std::uint32_t>(_binaryData.size()));
  // The explicit length keeps the zero byte, which would otherwise just end the C string and be
  // lost.
  glbFile.append("BIN\0", 4);
  return glbFile + _binaryData;
}

}  // namespace plom
