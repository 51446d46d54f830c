// Meshes and lists of numbers that a glTF file holds packed. What is damaged is an std::runtime_error.
#pragma once

#include "GlbFile.h"

namespace plom {

struct UnpackedMesh {
  std::vector<std::uint32_t> Corners;  // three for each triangle
  std::size_t VertexCount = 0;
  JsonMap<std::vector<Vector4>> Attributes;  // one entry for each vertex, as stored: see GlbFile::Interpret
};
// With those of the attributes that the names ask for.
UnpackedMesh UnpackMesh(std::string_view packed, const GltfAttributes& attributes, std::size_t maxVertices);

std::string UnpackView(std::string_view packed, const GltfPackedView& view);

}  // namespace plom
