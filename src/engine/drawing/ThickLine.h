// Builds a strip of triangles along a line. The strip is mitred at bends, so that it keeps its width.
#pragma once

#include <vector>

#include "Mesh.h"

namespace plom {

struct ThickLine {
  std::vector<Vector3> Points;
  bool IsClosed = false;
  float StartWidth = 0.1f, EndWidth = 0.1f;
  Colour StartColour = WHITE, EndColour = WHITE;
  bool IsTextureTiled = false;  // true: repeats after each StartWidth; false: stretched over the complete line
  bool FacesCamera = false;
  Vector3 CameraOrNormal{0};  // the camera's position, or the normal of the strip's plane

  bool operator==(const ThickLine&) const = default;
  MeshData Build() const;
};

}  // namespace plom
