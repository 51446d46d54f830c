// Writes models as binary glTF 2.0: numbers, meshes and pictures first, then the description that names them.
#pragma once

#include "Mesh.h"

namespace plom {

class GlbWriter {
 public:
  // Of the numbers; of whole meshes; of meshes whose numbers are shares of the largest whole one: no longer than 1 m.
  enum class Packing { None, Views, Meshes, Shares };

  explicit GlbWriter(Packing packing = Packing::None) : _packing(packing) {}

  // Each gives the number under which the description names it: lists of numbers as accessors, pictures as views.
  template <class T>
  int Add(const std::vector<T>& entries) {
    return AddAccessor(KindOf(T()), AddView(BytesOf(entries), sizeof(T), "ATTRIBUTES"), entries.size());
  }
  // Of that many places, all at the origin but those that are told.
  int AddSparse(int count, const std::vector<std::uint32_t>& which, const std::vector<Vector3>& places);
  int AddIndices(const std::vector<std::uint32_t>& indices);
  int AddPicture(const std::string& encoded);
  // The members of a primitive that tell its shape.
  std::string AddMesh(const MeshData& shape);

  // All members of the description but accessors, views and buffers.
  std::string File(const std::string& description) const;

 private:
  struct Kind {
    int ComponentType;
    const char* Type;
  };
  static Kind KindOf(const Vector2&) { return {5126, "VEC2"}; }
  static Kind KindOf(const Vector3&) { return {5126, "VEC3"}; }
  static Kind KindOf(const Vector4&) { return {5126, "VEC4"}; }
  static Kind KindOf(const Matrix4&) { return {5126, "MAT4"}; }
  static Kind KindOf(const glm::u8vec4&) { return {5121, "VEC4"}; }
  template <class T>
  static std::string BytesOf(const std::vector<T>& entries) {
    return {reinterpret_cast<const char*>(entries.data()), entries.size() * sizeof(T)};
  }
  int AddAccessor(const Kind& kind, int view, std::size_t count, const std::string& more = {});
  std::string AddShares(const MeshData& shape);
  int AddPositions(const std::vector<Vector3>& positions, bool isPacked);
  int AddView(const std::string& bytes, std::size_t stride, const char* mode);
  int Store(const std::string& bytes, const std::string& members);

  const Packing _packing;
  std::string _binary;
  std::vector<std::string> _views, _accessors;
  std::size_t _unpackedBytes = 0;
};

}  // namespace plom
