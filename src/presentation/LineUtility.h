// The nodes of a flat line of constant width, its corners rounded.
#pragma once

#include <vector>

#include "Placement.h"

namespace plom {

// A place on a line and the way it goes there.
struct LineNode {
  Vector3 Position{0};
  Quaternion Rotation{1, 0, 0, 0};
  void RotateAround(const Vector3& point, const Vector3& axis, float degrees);
};

// One node at each end and one in the middle of each corner's arc, for a line of that half width. A line that turns
// back on itself, or has no room for an arc, has its node at the corner.
std::vector<LineNode> RoundedLine(const std::vector<Vector3>& line, float radius);

// Two positions for each node, the left one first.
std::vector<Vector3> NodesOfLine(const std::vector<Vector3>& line, float radius);

}  // namespace plom
