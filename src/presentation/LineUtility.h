// Calculates the nodes of a flat line with constant width and rounded bends.
#pragma once

#include <vector>

#include "Placement.h"

namespace plom {

// A position on a line, and the line's direction there.
struct LineNode {
  Vector3 Position{0};
  Quaternion Rotation{1, 0, 0, 0};
  void RotateAround(const Vector3& point, const Vector3& axis, float degrees);
};

// Returns one node for each end, and one for each vertex in between, in the middle of the arc that rounds the bend. The
// node is at the vertex itself if the line turns back there, or if a segment is too short for the arc. radius is half
// the width of the line.
std::vector<LineNode> NodesOfRoundedLine(const std::vector<Vector3>& line, float radius);

// Returns the edges of the rounded line. Each node has two positions: on the left edge, then on the right one.
std::vector<Vector3> EdgesOfRoundedLine(const std::vector<Vector3>& line, float radius);

}  // namespace plom
