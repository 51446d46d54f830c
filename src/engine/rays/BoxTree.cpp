#include "BoxTree.h"

#include <numeric>

namespace plom {
namespace {

// Returns a slightly larger box, so that rays along its border hit it. Boxes with infinite or NaN coordinates become a
// point at the origin, so that they do not enlarge their node.
Bounds Padded(const Bounds& box) {
  const Vector3 extent = glm::max(glm::abs(box.Minimum), glm::abs(box.Maximum));
  if (!std::isfinite(extent.x + extent.y + extent.z)) return {};
  const Vector3 margin = extent * 1e-6f + 1e-6f;
  return {box.Minimum - margin, box.Maximum + margin};
}

}  // namespace

BoxRay::BoxRay(const Vector3& origin, const Vector3& direction) : _origin(origin) {
  // If the ray runs along an axis, other components are 0. A large finite inverse avoids 0 × infinity, which is NaN.
  constexpr float MIN_COMPONENT = 1e-20f;
  for (int axis = 0; axis < 3; ++axis) {
    const bool isSmall = std::abs(direction[axis]) < MIN_COMPONENT;
    _inverseDirection[axis] = 1 / (isSmall ? std::copysign(MIN_COMPONENT, direction[axis]) : direction[axis]);
  }
}

bool BoxRay::Hits(const Bounds& box, float limit, float& entry) const {
  constexpr float ROUNDING_FACTOR = 1 + 1e-6f;
  const Vector3 a = (box.Minimum - _origin) * _inverseDirection;
  const Vector3 b = (box.Maximum - _origin) * _inverseDirection;
  const Vector3 first = glm::min(a, b), last = glm::max(a, b);
  entry = std::max(std::max(first.x, first.y), std::max(first.z, 0.0f));
  return entry <= std::min(std::min(last.x, last.y), last.z) * ROUNDING_FACTOR && entry <= limit;
}

std::vector<std::uint32_t> BoxTree::Build(const std::vector<Bounds>& boxes) {
  std::vector<std::uint32_t> order(boxes.size());
  std::iota(order.begin(), order.end(), 0);
  _nodes.clear();
  _boxCount = static_cast<std::uint32_t>(boxes.size());
  if (boxes.empty()) return order;
  std::vector<Vector3> centres;
  centres.reserve(boxes.size());
  for (const Bounds& box : boxes) centres.push_back(Padded(box).Centre());
  _nodes.reserve(boxes.size());
  _nodes.push_back({{}, 0, _boxCount});
  Split(0, order, centres);
  std::vector<Bounds> sortedBoxes;
  sortedBoxes.reserve(boxes.size());
  for (const std::uint32_t box : order) sortedBoxes.push_back(boxes[box]);
  Refit(sortedBoxes.data());
  return order;
}

// Halves a node at the median of the box centres, along the longest side of their bounds.
void BoxTree::Split(std::uint32_t index, std::vector<std::uint32_t>& order, const std::vector<Vector3>& centres) {
  constexpr std::uint32_t MAX_BOXES_PER_LEAF = 4;
  const auto [box, first, count] = _nodes[index];
  if (count <= MAX_BOXES_PER_LEAF) return;
  Bounds centreBounds{centres[order[first]], centres[order[first]]};
  for (std::uint32_t i = first; i < first + count; ++i) centreBounds.Include(centres[order[i]]);
  const Vector3 size = centreBounds.Size();
  const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
  const std::uint32_t halfCount = count / 2;
  const auto start = order.begin() + first;
  std::nth_element(start, start + halfCount, start + count,
                   [&](std::uint32_t a, std::uint32_t b) { return centres[a][axis] < centres[b][axis]; });
  const auto child = static_cast<std::uint32_t>(_nodes.size());
  _nodes.push_back({{}, first, halfCount});
  _nodes.push_back({{}, first + halfCount, count - halfCount});
  _nodes[index] = {{}, child, 0};
  Split(child, order, centres);
  Split(child + 1, order, centres);
}

void BoxTree::UpdateBox(Node& node, const Bounds* boxes) {
  if (node.Count == 0) {
    node.Box = _nodes[node.First].Box;
    node.Box.Include(_nodes[node.First + 1].Box);
    return;
  }
  node.Box = Padded(boxes[node.First]);
  for (std::uint32_t i = node.First + 1; i < node.First + node.Count; ++i) node.Box.Include(Padded(boxes[i]));
}

void BoxTree::Refit(const Bounds* boxes) {
  for (auto node = _nodes.rbegin(); node != _nodes.rend(); ++node) UpdateBox(*node, boxes);
}

// Goes down to the leaf that contains the box, halving the range like Split(). Then updates the nodes of this path.
double BoxTree::Refit(const Bounds* boxes, std::uint32_t index) {
  std::array<std::uint32_t, MAX_DEPTH> path;
  std::size_t length = 0;
  std::uint32_t node = 0, first = 0, count = _boxCount;
  while (path[length++] = node, _nodes[node].Count == 0) {
    const std::uint32_t halfCount = count / 2;
    const bool isSecond = index >= first + halfCount;
    node = _nodes[node].First + isSecond;
    first += isSecond ? halfCount : 0;
    count = isSecond ? count - halfCount : halfCount;
  }
  double growth = 0;
  while (length > 0) {
    Node& pathNode = _nodes[path[--length]];
    const double surfaceBefore = HalfSurfaceOf(pathNode.Box);
    UpdateBox(pathNode, boxes);
    growth += HalfSurfaceOf(pathNode.Box) - surfaceBefore;
  }
  return growth;
}

double BoxTree::HalfSurfaceOf(const Bounds& box) {
  const Vector3 size = box.Size();
  return static_cast<double>(size.x) * size.y + static_cast<double>(size.y) * size.z +
         static_cast<double>(size.z) * size.x;
}

double BoxTree::Cost() const {
  double cost = 0;
  for (const Node& node : _nodes) cost += HalfSurfaceOf(node.Box);
  return cost;
}

}  // namespace plom
