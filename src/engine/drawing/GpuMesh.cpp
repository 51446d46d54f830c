/*
 * Copies meshes into vertex and index buffers and draws them with instancing. UploadIfChanged()
 * creates the buffers on first use or after another device has started, and compares version
 * numbers to decide whether to upload. Bind() and Draw() then work on the result. The device
 * number stored at construction tells whether the OpenGL names still belong to the running
 * context.
 */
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

// Red goes into the lowest byte, so on little-endian processors the bytes lie in memory as R, G,
// B, A, the order in which the colour attribute reads them. A channel of 0.5 becomes lround(127.5)
// = 128.
std::uint32_t PackColour(const Colour& colour) {
  const auto toByte = [](float channel) {
    return static_cast<std::uint32_t>(std::lround(std::clamp(channel, 0.0f, 1.0f) * 255));
  };
  return toByte(colour.R) | toByte(colour.G) << 8 | toByte(colour.B) << 16 | toByte(colour.A) << 24;
}

template <class T>
void UploadBuffer(GLenum buffer, const std::vector<T>& values) {
  glBufferData(buffer, static_cast<GLsizeiptr>(values.size() * sizeof(T)), values.data(), GL_STATIC_DRAW);
}

}  // namespace

void SetVertexAttribute(unsigned input, int floatCount, std::size_t stride, std::size_t offset,
                        unsigned instancesPerValue) {
  glEnableVertexAttribArray(input);
  glVertexAttribPointer(input, floatCount, GL_FLOAT, GL_FALSE, static_cast<GLsizei>(stride),
                        reinterpret_cast<const void*>(offset));
  glVertexAttribDivisor(input, instancesPerValue);
}

GpuMesh::GpuMesh() : _deviceNumber(GraphicsDevice::CurrentDeviceNumber()) {
  glGenVertexArrays(1, &_vertexArray);
  glGenBuffers(1, &_vertexBuffer);
  glGenBuffers(1, &_indexBuffer);
}

GpuMesh::~GpuMesh() {
  if (_deviceNumber != GraphicsDevice::CurrentDeviceNumber()) return;  // the buffers were freed with their context
  glDeleteVertexArrays(1, &_vertexArray);
  glDeleteBuffers(1, &_vertexBuffer);
  glDeleteBuffers(1, &_indexBuffer);
}

const GpuMesh& GpuMesh::UploadIfChanged(const Mesh& mesh) {
  auto* gpuMesh = static_cast<GpuMesh*>(mesh._gpuMesh.get());
  // When an object of an earlier device is replaced, its destructor sees a different device number
  // and deletes nothing.
  if (!gpuMesh || gpuMesh->_deviceNumber != GraphicsDevice::CurrentDeviceNumber()) {
    const std::shared_ptr<GpuMesh> newGpuMesh(new GpuMesh);
    mesh._gpuMesh = newGpuMesh;
    gpuMesh = newGpuMesh.get();
  }
  if (gpuMesh->_uploadedVersion != mesh.Version()) gpuMesh->Upload(mesh);
  return *gpuMesh;
}

void GpuMesh::Upload(const Mesh& mesh) {
  _uploadedVersion = mesh.Version();
  const MeshData& data = mesh.Data();
  // Normals, texture coordinates and colours may be left out as a whole. A list that is not empty
  // needs one value for each position, because the index is not checked.
  const auto valueOr = [](const auto& values, std::size_t i, auto fallback) {
    return values.empty() ? fallback : values[i];
  };
  std::vector<MeshVertex> vertices(data.Positions.size());
  for (std::size_t i = 0; i < vertices.size(); ++i)
    vertices[i] = {data.Positions[i], valueOr(data.Normals, i, UP), valueOr(data.Uv0, i, Vector4(0)),
                   PackColour(valueOr(data.Colours, i, WHITE))};

  // 65536 vertices have the indices 0 to 65535, which just fit into 16 bits.
  constexpr std::size_t MAXIMUM_VERTICES_16_BIT = 65536;
  _has16BitIndices = vertices.size() <= MAXIMUM_VERTICES_16_BIT;
  std::vector<std::uint32_t> indices;
  _submeshOffsets.clear();
  for (const Submesh& submesh : data.Submeshes) {
    // Taken before the submesh's indices are appended. If the first submesh has 300 indices, the
    // second starts at byte 600 with 16-bit indices and at byte 1200 with 32-bit ones.
    _submeshOffsets.push_back(indices.size() * (_has16BitIndices ? sizeof(std::uint16_t) : sizeof(std::uint32_t)));
    indices.insert(indices.end(), submesh.Indices.begin(), submesh.Indices.end());
  }

  // The vertex array must be bound first: it records the index buffer and the attribute pointers
  // set below, so that drawing later needs only Bind().
  Bind();
  glBindBuffer(GL_ARRAY_BUFFER, _vertexBuffer);
  UploadBuffer(GL_ARRAY_BUFFER, vertices);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, _indexBuffer);
  if (_has16BitIndices)
    UploadBuffer(GL_ELEMENT_ARRAY_BUFFER, std::vector<std::uint16_t>(indices.begin(), indices.end()));
  else
    UploadBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
  SetVertexAttribute(POSITION, 3, sizeof(MeshVertex), offsetof(MeshVertex, Position));
  SetVertexAttribute(NORMAL, 3, sizeof(MeshVertex), offsetof(MeshVertex, Normal));
  SetVertexAttribute(UV0, 4, sizeof(MeshVertex), offsetof(MeshVertex, Uv0));
  // SetVertexAttribute() handles only floats. GL_TRUE maps the bytes 0 to 255 to 0 to 1 for the
  // shader.
  glEnableVertexAttribArray(COLOUR);
  glVertexAttribPointer(COLOUR, 4, GL_UNSIGNED_BYTE, GL_TRUE, sizeof(MeshVertex),
                        reinterpret_cast<const void*>(offsetof(MeshVertex, Colour)));
  // The submeshes stay, because Draw() reads the topology and the number of indices from them.
  if (mesh._keepsOnlyGpuCopy) mesh._data = {{}, {}, {}, {}, std::move(mesh._data.Submeshes)};
}

bool GpuMesh::CanDraw(const Mesh& mesh) {
  const auto* gpuMesh = static_cast<const GpuMesh*>(mesh._gpuMesh.get());
  return !mesh._data.Positions.empty() || (gpuMesh && gpuMesh->_deviceNumber == GraphicsDevice::CurrentDeviceNumber());
}

void GpuMesh::Bind() const { glBindVertexArray(_vertexArray); }

void GpuMesh::Draw(const Mesh& mesh, std::uint32_t submeshIndex, int instanceCount) const {
  const Submesh& drawnSubmesh = mesh.Data().Submeshes[submeshIndex];
  const GLenum topology = drawnSubmesh.Topology == MeshTopology::Triangles ? GL_TRIANGLES
                          : drawnSubmesh.Topology == MeshTopology::Lines   ? GL_LINES
                                                                           : GL_POINTS;
  glDrawElementsInstanced(topology, static_cast<GLsizei>(drawnSubmesh.Indices.size()),
                          _has16BitIndices ? GL_UNSIGNED_SHORT : GL_UNSIGNED_INT,
                          reinterpret_cast<const void*>(_submeshOffsets[submeshIndex]), instanceCount);
}

}  // namespace plom
