#include "LineUtility.h"

#include "ProceduralMeshUtils.h"

namespace plom {
namespace {

using ProceduralMeshUtils::DirectionOf;

// Rounds the bend at b, between the segments from a to b and from b to c. Moves the node to the middle of the arc, or
// to b if a segment is too short for the arc. cornerDegrees is the angle between the segments: 180 if the line is
// straight, 0 if it turns back.
void MoveNodeToArc(LineNode& node, const Vector3& a, const Vector3& b, const Vector3& c, float radius,
                   float cornerDegrees) {
  const float tangentDistance = radius * std::tan(glm::radians(90 - cornerDegrees / 2));
  const Vector3 axis = -glm::cross(a - b, c - b);
  const float halfTurnDegrees = (180 - cornerDegrees) / 2;
  if (tangentDistance > std::min(glm::distance(a, b), glm::distance(b, c))) {
    node.Position = b;
    node.RotateAround(b, axis, halfTurnDegrees);
    return;
  }
  const Vector3 arcStart = a + DirectionOf(b - a) * (glm::distance(a, b) - tangentDistance);
  const Vector3 arcEnd = b + DirectionOf(c - b) * tangentDistance;
  const Vector3 arcCentre = b + DirectionOf((arcStart + arcEnd) / 2.0f - b) * std::hypot(radius, tangentDistance);
  node.Position = arcStart;
  node.RotateAround(arcCentre, axis, halfTurnDegrees);
}

}  // namespace

void LineNode::RotateAround(const Vector3& point, const Vector3& axis, float degrees) {
  if (glm::dot(axis, axis) == 0) return;
  const Quaternion rotation = AngleAxis(degrees, axis);
  Position = point + rotation * (Position - point);
  Rotation = rotation * Rotation;
}

std::vector<LineNode> NodesOfRoundedLine(const std::vector<Vector3>& line, float radius) {
  const std::vector<Vector3> vertices = ProceduralMeshUtils::WithoutDuplicatePoints(line);
  LineNode node{vertices.at(0)};
  if (vertices.size() < 2) return {node};
  node.Rotation = LookRotation(vertices[1] - vertices[0]);
  std::vector<LineNode> nodes{node};
  // The sign changes where the line turns back. Otherwise, the left and the right edge would swap sides there, and the
  // strip would be twisted.
  float directionSign = 1;
  for (std::size_t i = 0; i + 2 < vertices.size(); ++i) {
    const Vector3 &a = vertices[i], &b = vertices[i + 1], &c = vertices[i + 2];
    const float cornerDegrees = AngleBetween(c - b, a - b);
    if (cornerDegrees == 0) {
      node.Position = b;
      directionSign = -directionSign;
    } else {
      MoveNodeToArc(node, a, b, c, radius, cornerDegrees);
    }
    nodes.push_back(node);
    node.Rotation = LookRotation((c - b) * directionSign);
  }
  node.Position = vertices.back();
  nodes.push_back(node);
  return nodes;
}

std::vector<Vector3> EdgesOfRoundedLine(const std::vector<Vector3>& line, float radius) {
  std::vector<Vector3> edges;
  for (const LineNode& node : NodesOfRoundedLine(line, radius)) {
    const Vector3 toRightEdge = node.Rotation * RIGHT * radius;
    edges.insert(edges.end(), {node.Position - toRightEdge, node.Position + toRightEdge});
  }
  return edges;
}

}  // namespace plom
