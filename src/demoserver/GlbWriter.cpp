#include "GlbWriter.h"

#include <draco/compression/encode.h>
#include <meshoptimizer.h>

#include "Json.h"

namespace plom {
namespace {

constexpr int NO_BUFFER_VIEW = -1;

template <class T>
void Append(std::string& bytes, const T& value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof(value));
}

template <class T>
void AddAttribute(draco::Mesh& mesh, draco::GeometryAttribute::Type type, int components, const std::vector<T>& values,
                  draco::DataType dataType = draco::DT_FLOAT32) {
  draco::GeometryAttribute attribute;
  attribute.Init(type, nullptr, static_cast<std::int8_t>(components), dataType, false,
                 components * std::int64_t{draco::DataTypeLength(dataType)}, 0);
  const int attributeId = mesh.AddAttribute(attribute, true, static_cast<std::uint32_t>(values.size()));
  for (std::uint32_t i = 0; i < values.size(); ++i)
    mesh.attribute(attributeId)->SetAttributeValue(draco::AttributeValueIndex(i), &values[i]);
}

std::string CompressMesh(draco::Mesh& mesh, const std::vector<std::uint32_t>& indices) {
  for (std::size_t i = 0; i + 2 < indices.size(); i += 3)
    mesh.AddFace({draco::PointIndex(indices[i]), draco::PointIndex(indices[i + 1]), draco::PointIndex(indices[i + 2])});
  draco::Encoder encoder;
  draco::EncoderBuffer packedMesh;
  if (!encoder.EncodeMeshToBuffer(mesh, &packedMesh).ok()) throw std::runtime_error("The mesh cannot be packed.");
  return {packedMesh.data(), packedMesh.size()};
}

// Compresses a mesh. Its attributes have the indices 0 for positions, 1 for normals and 2 for texture coordinates.
std::string CompressShape(const MeshData& shape) {
  draco::Mesh mesh;
  mesh.set_num_points(static_cast<std::uint32_t>(shape.Positions.size()));
  AddAttribute(mesh, draco::GeometryAttribute::POSITION, 3, shape.Positions);
  AddAttribute(mesh, draco::GeometryAttribute::NORMAL, 3, shape.Normals);
  if (!shape.Uv0.empty()) AddAttribute(mesh, draco::GeometryAttribute::TEX_COORD, 2, shape.Uv0);
  return CompressMesh(mesh, shape.Indices());
}

std::string CompressNumbers(const std::string& bytes, std::size_t stride, std::string_view mode) {
  const std::size_t count = bytes.size() / stride;
  std::string packedNumbers;
  if (mode == "TRIANGLES") {
    packedNumbers.resize(meshopt_encodeIndexBufferBound(count, count));
    packedNumbers.resize(meshopt_encodeIndexBuffer(reinterpret_cast<unsigned char*>(packedNumbers.data()),
                                                   packedNumbers.size(),
                                                   reinterpret_cast<const unsigned*>(bytes.data()), count));
  } else {
    packedNumbers.resize(meshopt_encodeVertexBufferBound(count, stride));
    packedNumbers.resize(meshopt_encodeVertexBuffer(reinterpret_cast<unsigned char*>(packedNumbers.data()),
                                                    packedNumbers.size(), bytes.data(), count, stride));
  }
  return packedNumbers;
}

}  // namespace

int GlbWriter::AddUnpackedBufferView(const std::string& bytes, const std::string& members) {
  _bufferViews.push_back(
      Format(R"({{"buffer":0,"byteOffset":{0},"byteLength":{1}{2}}})", _binaryData.size(), bytes.size(), members));
  _binaryData += bytes;
  _binaryData.resize((_binaryData.size() + 3) / 4 * 4);
  return static_cast<int>(_bufferViews.size()) - 1;
}

int GlbWriter::AddBufferView(const std::string& bytes, std::size_t stride, const char* mode) {
  if (_packing != Packing::Views || bytes.empty()) return AddUnpackedBufferView(bytes, "");
  const std::string packed = CompressNumbers(bytes, stride, mode);
  _bufferViews.push_back(Format(
      R"({{"buffer":1,"byteOffset":{0},"byteLength":{1}{2},"extensions":{{"EXT_meshopt_compression":{{"buffer":0,)"
      R"("byteOffset":{3},"byteLength":{4},"byteStride":{5},"count":{6},"mode":"{7}"}}}}}})",
      _unpackedSize, bytes.size(), mode == std::string_view("ATTRIBUTES") ? Format(R"(,"byteStride":{0})", stride) : "",
      _binaryData.size(), packed.size(), stride, bytes.size() / stride, mode));
  _unpackedSize += bytes.size();
  _binaryData += packed;
  _binaryData.resize((_binaryData.size() + 3) / 4 * 4);
  return static_cast<int>(_bufferViews.size()) - 1;
}

int GlbWriter::AddAccessor(const NumberType& type, int bufferView, std::size_t count, const std::string& otherMembers) {
  const std::string viewMember = bufferView == NO_BUFFER_VIEW ? "" : Format(R"("bufferView":{0},)", bufferView);
  _accessors.push_back(Format(R"({{{0}"componentType":{1},"count":{2},"type":"{3}"{4}}})", viewMember,
                              type.ComponentType, count, type.Type, otherMembers));
  return static_cast<int>(_accessors.size()) - 1;
}

int GlbWriter::AddIndices(const std::vector<std::uint32_t>& indices) {
  const bool areTriangles = indices.size() % 3 == 0;
  return AddAccessor({5125, "SCALAR"},
                     areTriangles ? AddBufferView(BytesOf(indices), sizeof(std::uint32_t), "TRIANGLES")
                                  : AddUnpackedBufferView(BytesOf(indices), ""),
                     indices.size());
}

int GlbWriter::AddSparse(int count, const std::vector<std::uint32_t>& indices, const std::vector<Vector3>& positions) {
  return AddAccessor(NumberTypeOf(Vector3()), NO_BUFFER_VIEW, static_cast<std::size_t>(count),
                     Format(R"(,"sparse":{{"count":{0},"indices":{{"bufferView":{1},"componentType":5125}},)"
                            R"("values":{{"bufferView":{2}}}}})",
                            indices.size(), AddUnpackedBufferView(BytesOf(indices), ""),
                            AddUnpackedBufferView(BytesOf(positions), "")));
}

int GlbWriter::AddPicture(const std::string& encoded) { return AddUnpackedBufferView(encoded, ""); }

// Adds a list of positions with its smallest and largest coordinates, which the format requires.
int GlbWriter::AddPositions(const std::vector<Vector3>& positions, bool isPacked) {
  Vector3 low = positions.front(), high = low;
  for (const Vector3& position : positions) {
    if (!std::isfinite(position.x + position.y + position.z)) continue;
    low = glm::min(low, position);
    high = glm::max(high, position);
  }
  return AddAccessor(
      NumberTypeOf(Vector3()),
      isPacked ? NO_BUFFER_VIEW : AddBufferView(BytesOf(positions), sizeof(Vector3), "ATTRIBUTES"), positions.size(),
      Format(R"(,"min":[{0},{1},{2}],"max":[{3},{4},{5}])", low.x, low.y, low.z, high.x, high.y, high.z));
}

std::string GlbWriter::AddQuantizedMesh(const MeshData& shape) {
  draco::Mesh mesh;
  mesh.set_num_points(static_cast<std::uint32_t>(shape.Positions.size()));
  std::string attributes, packedAttributes;
  const auto addAttribute = [&](const char* name, draco::GeometryAttribute::Type type, const auto& vectors) {
    std::vector<glm::i16vec3> quantized;
    for (const auto& vector : vectors) quantized.emplace_back(glm::round(Vector3(vector) * 32767.0f));
    if (quantized.empty()) return;
    const std::string comma = attributes.empty() ? "" : ",";
    packedAttributes += Format(R"({0}"{1}":{2})", comma, name, mesh.num_attributes());
    attributes += Format(R"({0}"{1}":{2})", comma, name,
                         AddAccessor({5122, "VEC3"}, NO_BUFFER_VIEW, quantized.size(), R"(,"normalized":true)"));
    AddAttribute(mesh, type, 3, quantized, draco::DT_INT16);
  };
  addAttribute("POSITION", draco::GeometryAttribute::POSITION, shape.Positions);
  addAttribute("NORMAL", draco::GeometryAttribute::GENERIC, shape.Normals);
  std::vector<Vector3> colours;
  for (const Colour& colour : shape.Colours) colours.emplace_back(colour.R, colour.G, colour.B);
  addAttribute("COLOR_0", draco::GeometryAttribute::COLOR, colours);
  return Format(R"("attributes":{{{0}}},"extensions":{{"KHR_draco_mesh_compression":{{"bufferView":{1},)"
                R"("attributes":{{{2}}}}}}})",
                attributes, AddUnpackedBufferView(CompressMesh(mesh, shape.Indices()), ""), packedAttributes);
}

std::string GlbWriter::AddMesh(const MeshData& shape) {
  if (_packing == Packing::Quantized) return AddQuantizedMesh(shape);
  const bool isPacked = _packing == Packing::Meshes;
  std::string attributes = Format(R"("POSITION":{0},"NORMAL":{1})", AddPositions(shape.Positions, isPacked),
                                  isPacked ? AddAccessor(NumberTypeOf(Vector3()), NO_BUFFER_VIEW, shape.Normals.size())
                                           : Add(shape.Normals)),
              packedAttributes = R"("POSITION":0,"NORMAL":1)";
  if (!shape.Uv0.empty()) {
    const std::vector<Vector2> uvs(shape.Uv0.begin(), shape.Uv0.end());
    attributes += Format(R"(,"TEXCOORD_0":{0})",
                         isPacked ? AddAccessor(NumberTypeOf(Vector2()), NO_BUFFER_VIEW, uvs.size()) : Add(uvs));
    packedAttributes += R"(,"TEXCOORD_0":2)";
  }
  const int indicesAccessor =
      isPacked ? AddAccessor({5125, "SCALAR"}, NO_BUFFER_VIEW, shape.Indices().size()) : AddIndices(shape.Indices());
  std::string members = Format(R"("attributes":{{{0}}},"indices":{1})", attributes, indicesAccessor);
  if (isPacked)
    members += Format(R"(,"extensions":{{"KHR_draco_mesh_compression":{{"bufferView":{0},"attributes":{{{1}}}}}}})",
                      AddUnpackedBufferView(CompressShape(shape), ""), packedAttributes);
  return members;
}

std::string GlbWriter::File(const std::string& description) const {
  std::string buffers = Format(R"({{"byteLength":{0}}})", _binaryData.size());
  std::string extensions;
  if (_packing == Packing::Views) {
    buffers += Format(R"(,{{"byteLength":{0}}})", _unpackedSize);
    extensions = R"("extensionsRequired":["EXT_meshopt_compression"],)";
  }
  if (_packing >= Packing::Meshes) extensions = R"("extensionsRequired":["KHR_draco_mesh_compression"],)";
  std::string json =
      Format(R"({{"asset":{{"version":"2.0"}},{0}{1},"accessors":[{2}],"bufferViews":[{3}],"buffers":[{4}]}})",
             extensions, description, Join(_accessors, ","), Join(_bufferViews, ","), buffers);
  json.resize((json.size() + 3) / 4 * 4, ' ');

  constexpr std::uint32_t VERSION = 2, HEADER_SIZE = 12, CHUNK_HEADER_SIZE = 8;
  std::string model = "glTF";
  Append(model, VERSION);
  Append(model, static_cast<std::uint32_t>(HEADER_SIZE + 2 * CHUNK_HEADER_SIZE + json.size() + _binaryData.size()));
  Append(model, static_cast<std::uint32_t>(json.size()));
  model += "JSON" + json;
  Append(model, static_cast<std::uint32_t>(_binaryData.size()));
  model.append("BIN\0", 4);
  return model + _binaryData;
}

}  // namespace plom
