// Writes a mesh as Wavefront OBJ, which other programs open: right-handed, y up, metres.
#pragma once

#include <filesystem>

#include "Renderer.h"

namespace plom {

struct ObjExporter {
  // Turns the object about its own vertical axis by half a turn and the given degrees, and leaves it so.
  static std::string MeshToString(MeshRenderer& mesh, float rotationDegrees);
  static void MeshToFile(MeshRenderer& mesh, const std::filesystem::path& file, float rotationDegrees);
};

}  // namespace plom
