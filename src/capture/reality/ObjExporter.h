// Writes a mesh in the format Wavefront OBJ: right-handed, y up, in metres.
#pragma once

#include <filesystem>

#include "Renderer.h"

namespace plom {

struct ObjExporter {
  // Both methods export the mesh rotated about its object's vertical axis, by rotationDegrees plus 180 degrees.
  static std::string MeshToString(MeshRenderer& mesh, float rotationDegrees);
  static void MeshToFile(MeshRenderer& mesh, const std::filesystem::path& file, float rotationDegrees);
};

}  // namespace plom
