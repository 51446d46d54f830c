// The vertex and index buffers of a mesh on the graphics device. They are freed with the mesh.
#pragma once

#include <cstdint>
#include <vector>

#include "Mesh.h"

namespace plom {

// The inputs of vertex shaders. Each value is the input's location in Common.glsl.
enum VertexInput : unsigned { POSITION, NORMAL, UV0, COLOUR, INSTANCE_MATRIX, INSTANCE_TINT = INSTANCE_MATRIX + 4 };

// Makes a shader input read its values from the bound buffer. Each value consists of `floatCount` floats. The first
// value starts at byte `offset`, and the distance from one value to the next is `stride` bytes. If instancesPerValue is
// 0, each vertex has its own value. Otherwise, this number of successive instances shares a value.
void SetVertexAttribute(unsigned input, int floatCount, std::size_t stride, std::size_t offset,
                        unsigned instancesPerValue = 0);

class GpuMesh {
 public:
  // Returns the buffers of a mesh. If the mesh has changed, uploads it first.
  static const GpuMesh& UploadIfChanged(const Mesh& mesh);
  static bool CanDraw(const Mesh& mesh);  // false if the vertices were lost with an earlier device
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
