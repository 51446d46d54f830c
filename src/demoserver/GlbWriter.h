// Writes models as binary glTF 2.0. First add the numbers, meshes and images. Then create the file with a description
// in JSON that refers to them by their indices.
#pragma once

#include "Mesh.h"

namespace plom {

class GlbWriter {
 public:
  // What is compressed: nothing, each buffer view, or complete meshes. Quantized is like Meshes, but stores numbers in
  // 16 bits, so coordinates must be between -1 and 1 m.
  enum class Compression { None, Views, Meshes, Quantized };

  explicit GlbWriter(Compression compression = Compression::None) : _compression(compression) {}

  // These functions add data and return an index for the description: the index of an accessor or, for images, of a
  // buffer view.
  template <class T>
  int AddNumbers(const std::vector<T>& entries) {
    return AddAccessor(AccessorTypeOf(T()), AddBufferView(BytesOf(entries), sizeof(T), "ATTRIBUTES"), entries.size());
  }
  // Adds `count` positions. All are at the origin, except those whose indices and values are given.
  int AddSparsePositions(int count, const std::vector<std::uint32_t>& indices, const std::vector<Vector3>& positions);
  int AddIndices(const std::vector<std::uint32_t>& indices);
  int AddPicture(const std::string& encoded);
  // Returns the JSON members of a primitive that define its shape.
  std::string AddMesh(const MeshData& shape);

  // Returns the complete file. The description has all JSON members except accessors, buffer views and buffers.
  std::string CreateFile(const std::string& description) const;

 private:
  struct AccessorType {
    int ComponentType;
    const char* Type;
  };
  static AccessorType AccessorTypeOf(const Vector2&) { return {5126, "VEC2"}; }
  static AccessorType AccessorTypeOf(const Vector3&) { return {5126, "VEC3"}; }
  static AccessorType AccessorTypeOf(const Vector4&) { return {5126, "VEC4"}; }
  static AccessorType AccessorTypeOf(const Matrix4&) { return {5126, "MAT4"}; }
  static AccessorType AccessorTypeOf(const glm::u8vec4&) { return {5121, "VEC4"}; }
  template <class T>
  static std::string BytesOf(const std::vector<T>& entries) {
    return {reinterpret_cast<const char*>(entries.data()), entries.size() * sizeof(T)};
  }
  int AddAccessor(const AccessorType& type, int bufferView, std::size_t count, const std::string& otherMembers = {});
  std::string AddQuantizedMesh(const MeshData& shape);
  int AddPositions(const std::vector<Vector3>& positions, bool isMeshCompressed);
  int AddBufferView(const std::string& bytes, std::size_t stride, const char* mode);
  int AddRawBufferView(const std::string& bytes, const std::string& members);

  const Compression _compression;
  std::string _binaryData;
  std::vector<std::string> _bufferViews, _accessors;
  std::size_t _decompressedSize = 0;  // bytes of all compressed buffer views after their decompression
};

}  // namespace plom
