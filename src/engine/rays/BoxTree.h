// A tree of bounding boxes, so that a query checks only a few of them.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "Placement.h"

namespace plom {

// A ray with precomputed values, so that it can be tested quickly against many boxes.
class BoxRay {
 public:
  BoxRay(const Vector3& origin, const Vector3& direction);
  // True if the ray hits the box within the limit. entryDistance is then the distance to the box, or 0 if the ray
  // starts inside. Distances are multiples of the direction's length.
  bool Hits(const Bounds& box, float limit, float& entryDistance) const;

 private:
  Vector3 _origin;
  Vector3 _inverseDirection;
};

class BoxTree {
 public:
  // Builds the tree and gives each box a new index, so that neighbouring boxes follow each other. Returns the old
  // indices in the new order. All functions below use the new indices.
  std::vector<std::uint32_t> Build(const std::vector<Bounds>& boxes);
  // Update the tree after boxes have changed. The first function allows changes of all boxes. The second function
  // allows only a change of one box, and returns by how much QueryCost() has grown.
  void Refit(const Bounds* boxes);
  double Refit(const Bounds* boxes, std::uint32_t boxIndex);
  // Estimates how long a query takes, by adding up half the surface of each node. The cost may grow when boxes move.
  double QueryCost() const;

  // Calls visit(index) for the boxes near the ray, roughly from near to far. To skip farther boxes, visit may lower the
  // variable that `limit` refers to.
  template <class Visit>
  void VisitAlongRay(const BoxRay& ray, const float& limit, Visit&& visit) const;
  // Calls visit(index) for the boxes in all nodes whose bounding box meets the condition needsVisit. Stops and returns
  // true as soon as visit returns true.
  template <class Condition, class Visit>
  bool VisitUntilTrue(Condition&& needsVisit, Visit&& visit) const;

 private:
  struct Node {
    Bounds Box;
    std::uint32_t FirstChildOrBox;  // index of the first child node, or of the first box
    std::uint32_t BoxCount;  // 0 for an inner node, whose children are at FirstChildOrBox and FirstChildOrBox + 1
  };
  static constexpr std::size_t MAX_DEPTH = 64;  // never reached, as each level halves the number of boxes

  static double HalfSurfaceOf(const Bounds& box);
  void UpdateNodeBox(Node& node, const Bounds* boxes);
  void SplitNode(std::uint32_t nodeIndex, std::vector<std::uint32_t>& boxOrder, const std::vector<Vector3>& boxCentres);

  std::vector<Node> _nodes;  // parents before their children
  std::uint32_t _boxCount = 0;
};

template <class Visit>
void BoxTree::VisitAlongRay(const BoxRay& ray, const float& limit, Visit&& visit) const {
  struct PendingNode {
    std::uint32_t NodeIndex;
    float EntryDistance;
  };
  std::array<PendingNode, MAX_DEPTH> pendingNodes;
  std::size_t pendingNodeCount = 0;
  const auto addNodeIfHit = [&](std::uint32_t nodeIndex) {
    float entryDistance;
    if (ray.Hits(_nodes[nodeIndex].Box, limit, entryDistance))
      pendingNodes[pendingNodeCount++] = {nodeIndex, entryDistance};
  };
  if (!_nodes.empty()) addNodeIfHit(0);
  while (pendingNodeCount > 0) {
    const PendingNode pendingNode = pendingNodes[--pendingNodeCount];
    if (pendingNode.EntryDistance > limit) continue;
    const Node& node = _nodes[pendingNode.NodeIndex];
    if (node.BoxCount == 0) {
      const std::size_t nodeCountBeforeChildren = pendingNodeCount;
      addNodeIfHit(node.FirstChildOrBox);
      addNodeIfHit(node.FirstChildOrBox + 1);
      if (pendingNodeCount == nodeCountBeforeChildren + 2 &&
          pendingNodes[nodeCountBeforeChildren].EntryDistance < pendingNodes[nodeCountBeforeChildren + 1].EntryDistance)
        std::swap(pendingNodes[nodeCountBeforeChildren], pendingNodes[nodeCountBeforeChildren + 1]);
    }
    for (std::uint32_t boxIndex = node.FirstChildOrBox; boxIndex < node.FirstChildOrBox + node.BoxCount; ++boxIndex)
      visit(boxIndex);
  }
}

template <class Condition, class Visit>
bool BoxTree::VisitUntilTrue(Condition&& needsVisit, Visit&& visit) const {
  std::array<std::uint32_t, MAX_DEPTH> pendingNodes;
  std::size_t pendingNodeCount = 0;
  if (!_nodes.empty()) pendingNodes[pendingNodeCount++] = 0;
  while (pendingNodeCount > 0) {
    const Node& node = _nodes[pendingNodes[--pendingNodeCount]];
    if (!needsVisit(node.Box)) continue;
    if (node.BoxCount == 0) {
      pendingNodes[pendingNodeCount++] = node.FirstChildOrBox;
      pendingNodes[pendingNodeCount++] = node.FirstChildOrBox + 1;
    }
    for (std::uint32_t boxIndex = node.FirstChildOrBox; boxIndex < node.FirstChildOrBox + node.BoxCount; ++boxIndex)
      if (visit(boxIndex)) return true;
  }
  return false;
}

}  // namespace plom
