// The vertex and index buffers of a mesh on the graphics device. They are freed with the mesh.
#pragma once

#include <cstdint>
#include <vector>

#include "Mesh.h"

namespace plom {

// The inputs of vertex shaders. Each value is the input's location in Common.glsl.
enum VertexInput : unsigned { POSITION, NORMAL, UV0, COLOUR, INSTANCE_MATRIX, INSTANCE_TINT = INSTANCE_MATRIX + 4 };

// Makes a shader input read values of `floatCount` floats from the bound buffer. The first value is at byte `offset`,
// each further one `stride` bytes later. By default, each vertex has its own value. If instancesPerValue is above 0,
// that many instances share a value.
void SetVertexAttribute(unsigned input, int floatCount, std::size_t stride, std::size_t offset,
                        unsigned instancesPerValue = 0);

class GpuMesh {
 public:
  // Returns the buffers of a mesh. If it has changed, uploads it first.
  static const GpuMesh& Of(const Mesh& mesh);
  static bool CanDraw(const Mesh& mesh);  // false if its vertices were lost with an earlier device
  ~GpuMesh();

  void Bind() const;
  void Draw(const Mesh& mesh, std::uint32_t submeshIndex, int instanceCount) const;  // call Bind() first

 private:
  GpuMesh();
  void Upload(const Mesh& mesh);

  int _deviceNumber;
  std::uint32_t _uploadedVersion = 0;
  unsigned _vertexArray = 0, _vertexBuffer = 0, _indexBuffer = 0;
  std::vector<std::size_t> _submeshOffsets;  // in the index buffer, in bytes
  bool _has16BitIndices = false;
};

}  // namespace plom
