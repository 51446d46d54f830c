// The buffers of a mesh on the graphics device, freed with it.
#pragma once

#include <cstdint>
#include <vector>

#include "Mesh.h"

namespace plom {

// Where the vertex shaders find their input.
enum VertexInput : unsigned { POSITION, NORMAL, UV0, COLOUR, INSTANCE_MATRIX, INSTANCE_TINT = INSTANCE_MATRIX + 4 };

// Takes an input from the bound buffer: so many floats at an offset, again after each stride. A divisor moves on once
// for that many instances, in place of each vertex.
void SetVertexAttribute(unsigned input, int count, std::size_t stride, std::size_t offset, unsigned divisor = 0);

class GpuMesh {
 public:
  // The mesh as it is now; what has changed is uploaded.
  static const GpuMesh& Of(const Mesh& mesh);
  static bool CanDraw(const Mesh& mesh);  // not once its corners went with another device
  ~GpuMesh();

  void Bind() const;
  void Draw(const Mesh& mesh, std::uint32_t submesh, int instances) const;  // while bound

 private:
  GpuMesh();
  void Upload(const Mesh& mesh);

  int _device;
  std::uint32_t _version = 0;
  unsigned _array = 0, _vertices = 0, _indices = 0;
  std::vector<std::size_t> _submeshStarts;  // bytes
  bool _hasShortIndices = false;
};

}  // namespace plom
