// Writes a mesh in the format Wavefront OBJ: right-handed, y up, in metres.
#pragma once

#include <filesystem>

#include "Renderer.h"

namespace plom {

struct ObjExporter {
  // MeshToString() and MeshToFile() first rotate the mesh's object about its vertical axis, by rotationDegrees plus 180
  // degrees. The object stays rotated.
  static std::string MeshToString(MeshRenderer& mesh, float rotationDegrees);
  static void MeshToFile(MeshRenderer& mesh, const std::filesystem::path& file, float rotationDegrees);
};

}  // namespace plom
