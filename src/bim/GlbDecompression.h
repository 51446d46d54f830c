// Decompresses meshes and buffer views of a glTF file. Throws std::runtime_error if the data is damaged.
#pragma once

#include "GlbFile.h"

namespace plom {

struct DecompressedMesh {
  std::vector<std::uint32_t> Indices;  // vertex indices, three for each triangle
  std::size_t VertexCount = 0;
  JsonMap<std::vector<Vector4>> Attributes;  // by name: one value for each vertex, before ConvertDecompressedValues()
};
// Decompresses a mesh with these attributes. Attributes that the mesh does not have are missing in the result.
DecompressedMesh DecompressMesh(std::string_view compressedBytes, const GltfAttributes& attributes,
                                std::size_t maxVertices);

std::string DecompressBufferView(std::string_view compressedBytes, const GltfCompressedView& view);

}  // namespace plom
