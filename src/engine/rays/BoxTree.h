// Boxes in a tree, so that a ray or an area looks at only a few of them.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "Placement.h"

namespace plom {

// A ray made ready to meet many boxes.
class BoxRay {
 public:
  BoxRay(const Vector3& origin, const Vector3& direction);
  // Whether it enters the box before the limit, and where; 0 from inside.
  bool Meets(const Bounds& box, float limit, float& entry) const;

 private:
  Vector3 _origin;
  Vector3 _inverse;
};

class BoxTree {
 public:
  // Gives each box a place in the tree and tells which box stands at each.
  std::vector<std::uint32_t> Build(const std::vector<Bounds>& boxes);
  // The boxes have moved, or one of them has; here they come by their places. For one, tells how much Surface has grown.
  void Refit(const Bounds* boxes);
  double Refit(const Bounds* boxes, std::uint32_t place);
  // Of all its nodes; grows as moving boxes spoil the tree.
  double Surface() const;

  // Calls visit(place) for the boxes near the ray, the nearer ones first. The visits may lower the limit.
  template <class Visit>
  void Along(const BoxRay& ray, const float& limit, Visit&& visit) const;
  // Calls visit(place) for the boxes in nodes that meets(box) accepts, until a visit returns true; tells whether one
  // did.
  template <class Meets, class Visit>
  bool Find(Meets&& meets, Visit&& visit) const;

 private:
  struct Node {
    Bounds Box;
    std::uint32_t First;  // child or place
    std::uint32_t Count;  // of places; 0 for an inner node, whose children are First and First + 1
  };
  static constexpr std::size_t DEEPEST = 64;  // nodes are halved, so this is never reached

  static double SurfaceOf(const Bounds& box);
  void Fit(Node& node, const Bounds* boxes);
  void Split(std::uint32_t node, std::vector<std::uint32_t>& order, const std::vector<Vector3>& centres);

  std::vector<Node> _nodes;  // children behind their parents
  std::uint32_t _places = 0;
};

template <class Visit>
void BoxTree::Along(const BoxRay& ray, const float& limit, Visit&& visit) const {
  struct Step {
    std::uint32_t Node;
    float Entry;
  };
  std::array<Step, DEEPEST> ahead;
  std::size_t count = 0;
  const auto consider = [&](std::uint32_t node) {
    float entry;
    if (ray.Meets(_nodes[node].Box, limit, entry)) ahead[count++] = {node, entry};
  };
  if (!_nodes.empty()) consider(0);
  while (count > 0) {
    const Step step = ahead[--count];
    if (step.Entry > limit) continue;
    const Node& node = _nodes[step.Node];
    if (node.Count == 0) {
      const std::size_t before = count;
      consider(node.First);
      consider(node.First + 1);
      if (count == before + 2 && ahead[before].Entry < ahead[before + 1].Entry)
        std::swap(ahead[before], ahead[before + 1]);
    }
    for (std::uint32_t place = node.First; place < node.First + node.Count; ++place) visit(place);
  }
}

template <class Meets, class Visit>
bool BoxTree::Find(Meets&& meets, Visit&& visit) const {
  std::array<std::uint32_t, DEEPEST> ahead;
  std::size_t count = 0;
  if (!_nodes.empty()) ahead[count++] = 0;
  while (count > 0) {
    const Node& node = _nodes[ahead[--count]];
    if (!meets(node.Box)) continue;
    if (node.Count == 0) {
      ahead[count++] = node.First;
      ahead[count++] = node.First + 1;
    }
    for (std::uint32_t place = node.First; place < node.First + node.Count; ++place)
      if (visit(place)) return true;
  }
  return false;
}

}  // namespace plom
