#include "GpuMesh.h"

#include <GLES3/gl3.h>

#include "GraphicsDevice.h"

namespace plom {
namespace {

struct MeshVertex {
  Vector3 Position, Normal;
  Vector4 Uv0;
  std::uint32_t Colour;  // one byte for each channel
};

std::uint32_t Packed(const Colour& colour) {
  const auto byte = [](float channel) {
    return static_cast<std::uint32_t>(std::lround(std::clamp(channel, 0.0f, 1.0f) * 255));
  };
  return byte(colour.R) | byte(colour.G) << 8 | byte(colour.B) << 16 | byte(colour.A) << 24;
}

template <class T>
void UploadBuffer(GLenum buffer, const std::vector<T>& values) {
  glBufferData(buffer, static_cast<GLsizeiptr>(values.size() * sizeof(T)), values.data(), GL_STATIC_DRAW);
}

}  // namespace

void SetVertexAttribute(unsigned input, int count, std::size_t stride, std::size_t offset, unsigned instancesPerValue) {
  glEnableVertexAttribArray(input);
  glVertexAttribPointer(input, count, GL_FLOAT, GL_FALSE, static_cast<GLsizei>(stride),
                        reinterpret_cast<const void*>(offset));
  glVertexAttribDivisor(input, instancesPerValue);
}

GpuMesh::GpuMesh() : _deviceNumber(GraphicsDevice::CurrentNumber()) {
  glGenVertexArrays(1, &_vertexArray);
  glGenBuffers(1, &_vertexBuffer);
  glGenBuffers(1, &_indexBuffer);
}

GpuMesh::~GpuMesh() {
  if (_deviceNumber != GraphicsDevice::CurrentNumber()) return;  // the buffers were freed with their context
  glDeleteVertexArrays(1, &_vertexArray);
  glDeleteBuffers(1, &_vertexBuffer);
  glDeleteBuffers(1, &_indexBuffer);
}

const GpuMesh& GpuMesh::Of(const Mesh& mesh) {
  auto* gpuMesh = static_cast<GpuMesh*>(mesh._gpuMesh.get());
  if (!gpuMesh || gpuMesh->_deviceNumber != GraphicsDevice::CurrentNumber()) {
    const std::shared_ptr<GpuMesh> created(new GpuMesh);
    mesh._gpuMesh = created;
    gpuMesh = created.get();
  }
  if (gpuMesh->_uploadedVersion != mesh.Version()) gpuMesh->Upload(mesh);
  return *gpuMesh;
}

void GpuMesh::Upload(const Mesh& mesh) {
  _uploadedVersion = mesh.Version();
  const MeshData& data = mesh.Data();
  const auto valueOr = [](const auto& values, std::size_t i, auto fallback) {
    return values.empty() ? fallback : values[i];
  };
  std::vector<MeshVertex> vertices(data.Positions.size());
  for (std::size_t i = 0; i < vertices.size(); ++i)
    vertices[i] = {data.Positions[i], valueOr(data.Normals, i, UP), valueOr(data.Uv0, i, Vector4(0)),
                   Packed(valueOr(data.Colours, i, WHITE))};

  constexpr std::size_t MAXIMUM_SHORT_VERTICES = 65536;
  _hasShortIndices = vertices.size() <= MAXIMUM_SHORT_VERTICES;
  std::vector<std::uint32_t> indices;
  _submeshOffsets.clear();
  for (const Submesh& submesh : data.Submeshes) {
    _submeshOffsets.push_back(indices.size() * (_hasShortIndices ? sizeof(std::uint16_t) : sizeof(std::uint32_t)));
    indices.insert(indices.end(), submesh.Indices.begin(), submesh.Indices.end());
  }

  Bind();
  glBindBuffer(GL_ARRAY_BUFFER, _vertexBuffer);
  UploadBuffer(GL_ARRAY_BUFFER, vertices);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, _indexBuffer);
  if (_hasShortIndices)
    UploadBuffer(GL_ELEMENT_ARRAY_BUFFER, std::vector<std::uint16_t>(indices.begin(), indices.end()));
  else
    UploadBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
  SetVertexAttribute(POSITION, 3, sizeof(MeshVertex), offsetof(MeshVertex, Position));
  SetVertexAttribute(NORMAL, 3, sizeof(MeshVertex), offsetof(MeshVertex, Normal));
  SetVertexAttribute(UV0, 4, sizeof(MeshVertex), offsetof(MeshVertex, Uv0));
  glEnableVertexAttribArray(COLOUR);
  glVertexAttribPointer(COLOUR, 4, GL_UNSIGNED_BYTE, GL_TRUE, sizeof(MeshVertex),
                        reinterpret_cast<const void*>(offsetof(MeshVertex, Colour)));
  if (mesh._keepsOnlyGpuCopy) mesh._data = {{}, {}, {}, {}, std::move(mesh._data.Submeshes)};
}

bool GpuMesh::CanDraw(const Mesh& mesh) {
  const auto* gpuMesh = static_cast<const GpuMesh*>(mesh._gpuMesh.get());
  return !mesh._data.Positions.empty() || (gpuMesh && gpuMesh->_deviceNumber == GraphicsDevice::CurrentNumber());
}

void GpuMesh::Bind() const { glBindVertexArray(_vertexArray); }

void GpuMesh::Draw(const Mesh& mesh, std::uint32_t submesh, int instances) const {
  const Submesh& part = mesh.Data().Submeshes[submesh];
  const GLenum topology = part.Topology == MeshTopology::Triangles ? GL_TRIANGLES
                          : part.Topology == MeshTopology::Lines   ? GL_LINES
                                                                   : GL_POINTS;
  glDrawElementsInstanced(topology, static_cast<GLsizei>(part.Indices.size()),
                          _hasShortIndices ? GL_UNSIGNED_SHORT : GL_UNSIGNED_INT,
                          reinterpret_cast<const void*>(_submeshOffsets[submesh]), instances);
}

}  // namespace plom
