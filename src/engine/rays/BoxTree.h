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
  // True if the ray hits the box before the limit. `entry` is then the distance to the box, 0 from inside.
  bool Hits(const Bounds& box, float limit, float& entry) const;

 private:
  Vector3 _origin;
  Vector3 _inverseDirection;
};

class BoxTree {
 public:
  // Builds the tree and sorts the boxes for it. Returns the old index of each box, in the new order. All functions
  // below use the new order.
  std::vector<std::uint32_t> Build(const std::vector<Bounds>& boxes);
  // Update the tree after boxes have changed: any of them, or only the one at the index. The second function returns by
  // how much Cost() has grown.
  void Refit(const Bounds* boxes);
  double Refit(const Bounds* boxes, std::uint32_t index);
  // Estimates the time of a query: half the surface of all nodes. It may grow when boxes move.
  double Cost() const;

  // Calls visit(index) for the boxes near the ray, the nearer ones first. It may lower `limit` to skip farther boxes.
  template <class Visit>
  void VisitAlongRay(const BoxRay& ray, const float& limit, Visit&& visit) const;
  // Calls visit(index) for all boxes in the nodes for which needsVisit(box) is true, until a visit returns true.
  // Returns true if a visit has returned true.
  template <class Condition, class Visit>
  bool VisitUntil(Condition&& needsVisit, Visit&& visit) const;

 private:
  struct Node {
    Bounds Box;
    std::uint32_t First;  // index of the first child node, or of the first box
    std::uint32_t Count;  // of boxes; 0 for an inner node, whose children are First and First + 1
  };
  static constexpr std::size_t MAX_DEPTH = 64;  // never reached, as each level halves the number of boxes

  static double HalfSurfaceOf(const Bounds& box);
  void UpdateBox(Node& node, const Bounds* boxes);
  void Split(std::uint32_t node, std::vector<std::uint32_t>& order, const std::vector<Vector3>& centres);

  std::vector<Node> _nodes;  // parents before their children
  std::uint32_t _boxCount = 0;
};

template <class Visit>
void BoxTree::VisitAlongRay(const BoxRay& ray, const float& limit, Visit&& visit) const {
  struct Step {
    std::uint32_t Node;
    float Entry;
  };
  std::array<Step, MAX_DEPTH> pendingNodes;
  std::size_t count = 0;
  const auto addIfHit = [&](std::uint32_t node) {
    float entry;
    if (ray.Hits(_nodes[node].Box, limit, entry)) pendingNodes[count++] = {node, entry};
  };
  if (!_nodes.empty()) addIfHit(0);
  while (count > 0) {
    const Step step = pendingNodes[--count];
    if (step.Entry > limit) continue;
    const Node& node = _nodes[step.Node];
    if (node.Count == 0) {
      const std::size_t countBefore = count;
      addIfHit(node.First);
      addIfHit(node.First + 1);
      if (count == countBefore + 2 && pendingNodes[countBefore].Entry < pendingNodes[countBefore + 1].Entry)
        std::swap(pendingNodes[countBefore], pendingNodes[countBefore + 1]);
    }
    for (std::uint32_t index = node.First; index < node.First + node.Count; ++index) visit(index);
  }
}

template <class Condition, class Visit>
bool BoxTree::VisitUntil(Condition&& needsVisit, Visit&& visit) const {
  std::array<std::uint32_t, MAX_DEPTH> pendingNodes;
  std::size_t count = 0;
  if (!_nodes.empty()) pendingNodes[count++] = 0;
  while (count > 0) {
    const Node& node = _nodes[pendingNodes[--count]];
    if (!needsVisit(node.Box)) continue;
    if (node.Count == 0) {
      pendingNodes[count++] = node.First;
      pendingNodes[count++] = node.First + 1;
    }
    for (std::uint32_t index = node.First; index < node.First + node.Count; ++index)
      if (visit(index)) return true;
  }
  return false;
}

}  // namespace plom
