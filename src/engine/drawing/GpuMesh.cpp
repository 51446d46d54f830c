#include "GpuMesh.h"

#include <GLES3/gl3.h>

#include "GraphicsDevice.h"

namespace plom {
namespace {

struct MeshVertex {
  Vector3 Position, Normal;
  Vector4 Uv0;
  std::uint32_t Colour;  // one byte a part
};

std::uint32_t Packed(const Colour& colour) {
  const auto byte = [](float part) {
    return static_cast<std::uint32_t>(std::lround(std::clamp(part, 0.0f, 1.0f) * 255));
  };
  return byte(colour.R) | byte(colour.G) << 8 | byte(colour.B) << 16 | byte(colour.A) << 24;
}

template <class T>
void Fill(GLenum buffer, const std::vector<T>& values) {
  glBufferData(buffer, static_cast<GLsizeiptr>(values.size() * sizeof(T)), values.data(), GL_STATIC_DRAW);
}

}  // namespace

void SetVertexAttribute(unsigned input, int count, std::size_t stride, std::size_t offset, unsigned divisor) {
  glEnableVertexAttribArray(input);
  glVertexAttribPointer(input, count, GL_FLOAT, GL_FALSE, static_cast<GLsizei>(stride),
                        reinterpret_cast<const void*>(offset));
  glVertexAttribDivisor(input, divisor);
}

GpuMesh::GpuMesh() : _device(GraphicsDevice::CurrentNumber()) {
  glGenVertexArrays(1, &_array);
  glGenBuffers(1, &_vertices);
  glGenBuffers(1, &_indices);
}

GpuMesh::~GpuMesh() {
  if (_device != GraphicsDevice::CurrentNumber()) return;  // gone with its context
  glDeleteVertexArrays(1, &_array);
  glDeleteBuffers(1, &_vertices);
  glDeleteBuffers(1, &_indices);
}

const GpuMesh& GpuMesh::Of(const Mesh& mesh) {
  auto* onDevice = static_cast<GpuMesh*>(mesh._onDevice.get());
  if (!onDevice || onDevice->_device != GraphicsDevice::CurrentNumber()) {
    const std::shared_ptr<GpuMesh> made(new GpuMesh);
    mesh._onDevice = made;
    onDevice = made.get();
  }
  if (onDevice->_version != mesh.Version()) onDevice->Upload(mesh);
  return *onDevice;
}

void GpuMesh::Upload(const Mesh& mesh) {
  _version = mesh.Version();
  const MeshData& data = mesh.Data();
  const auto at = [](const auto& values, std::size_t i, auto otherwise) {
    return values.empty() ? otherwise : values[i];
  };
  std::vector<MeshVertex> vertices(data.Positions.size());
  for (std::size_t i = 0; i < vertices.size(); ++i)
    vertices[i] = {data.Positions[i], at(data.Normals, i, UP), at(data.Uv0, i, Vector4(0)),
                   Packed(at(data.Colours, i, WHITE))};

  constexpr std::size_t SHORT_LIMIT = 65536;
  _hasShortIndices = vertices.size() <= SHORT_LIMIT;
  std::vector<std::uint32_t> indices;
  _submeshStarts.clear();
  for (const Submesh& submesh : data.Submeshes) {
    _submeshStarts.push_back(indices.size() * (_hasShortIndices ? sizeof(std::uint16_t) : sizeof(std::uint32_t)));
    indices.insert(indices.end(), submesh.Indices.begin(), submesh.Indices.end());
  }

  Bind();
  glBindBuffer(GL_ARRAY_BUFFER, _vertices);
  Fill(GL_ARRAY_BUFFER, vertices);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, _indices);
  if (_hasShortIndices)
    Fill(GL_ELEMENT_ARRAY_BUFFER, std::vector<std::uint16_t>(indices.begin(), indices.end()));
  else
    Fill(GL_ELEMENT_ARRAY_BUFFER, indices);
  SetVertexAttribute(POSITION, 3, sizeof(MeshVertex), offsetof(MeshVertex, Position));
  SetVertexAttribute(NORMAL, 3, sizeof(MeshVertex), offsetof(MeshVertex, Normal));
  SetVertexAttribute(UV0, 4, sizeof(MeshVertex), offsetof(MeshVertex, Uv0));
  glEnableVertexAttribArray(COLOUR);
  glVertexAttribPointer(COLOUR, 4, GL_UNSIGNED_BYTE, GL_TRUE, sizeof(MeshVertex),
                        reinterpret_cast<const void*>(offsetof(MeshVertex, Colour)));
  if (mesh._isOnlyDrawn) mesh._data = {{}, {}, {}, {}, std::move(mesh._data.Submeshes)};
}

bool GpuMesh::CanDraw(const Mesh& mesh) {
  const auto* onDevice = static_cast<const GpuMesh*>(mesh._onDevice.get());
  return !mesh._data.Positions.empty() || (onDevice && onDevice->_device == GraphicsDevice::CurrentNumber());
}

void GpuMesh::Bind() const { glBindVertexArray(_array); }

void GpuMesh::Draw(const Mesh& mesh, std::uint32_t submesh, int instances) const {
  const Submesh& part = mesh.Data().Submeshes[submesh];
  const GLenum topology = part.Topology == MeshTopology::Triangles ? GL_TRIANGLES
                          : part.Topology == MeshTopology::Lines   ? GL_LINES
                                                                   : GL_POINTS;
  glDrawElementsInstanced(topology, static_cast<GLsizei>(part.Indices.size()),
                          _hasShortIndices ? GL_UNSIGNED_SHORT : GL_UNSIGNED_INT,
                          reinterpret_cast<const void*>(_submeshStarts[submesh]), instances);
}

}  // namespace plom
