// A strip of triangles along a line, mitred at its bends so that it keeps its width.
#pragma once

#include <vector>

#include "Mesh.h"

namespace plom {

struct ThickLine {
  std::vector<Vector3> Points;
  bool IsClosed = false;
  float StartWidth = 0.1f, EndWidth = 0.1f;
  Colour StartColour = WHITE, EndColour = WHITE;
  bool IsTiled = false;  // the texture repeats after each width, else it covers the whole line once
  bool FacesEye = false;
  Vector3 EyeOrNormal{0};  // where it is seen from, or what it is square to

  bool operator==(const ThickLine&) const = default;
  MeshData Build() const;
};

}  // namespace plom
