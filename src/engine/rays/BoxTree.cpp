/*
 * Stores a binary tree of boxes in one array and keeps it usable while the boxes move. Build()
 * sorts box indices by splitting them recursively, then fills in the node boxes with a complete
 * Refit(). Later refits change only the node boxes, not the structure, so callers must pass the
 * boxes in the order that Build() returned. QueryCost() shows how much the tree has degraded since
 * then.
 */
#include "BoxTree.h"

#include <numeric>

namespace plom {
namespace {

// Returns a slightly larger box, so that rays along its border hit it. Boxes with infinite or NaN coordinates become a
// point at the origin, so that they do not enlarge their node.
Bounds PaddedBox(const Bounds& box) {
  const Vector3 maxCoordinates = glm::max(glm::abs(box.Minimum), glm::abs(box.Maximum));
  // One infinite coordinate makes the sum infinite, so a single check covers all axes. Large
  // finite coordinates whose sum overflows are treated the same way.
  if (!std::isfinite(maxCoordinates.x + maxCoordinates.y + maxCoordinates.z)) return {};
  // The spacing of floats grows with their size, so the margin does too: about 0.001 at 1000. The
  // constant part keeps it above 0 at the origin.
  const Vector3 margin = maxCoordinates * 1e-6f + 1e-6f;
  return {box.Minimum - margin, box.Maximum + margin};
}

}  // namespace

BoxRay::BoxRay(const Vector3& origin, const Vector3& direction) : _origin(origin) {
  // The inverse of each component must be finite, because 0 × infinity is NaN. So 0 is replaced by a tiny number.
  constexpr float MIN_DIRECTION_COMPONENT = 1e-20f;
  for (int axis = 0; axis < 3; ++axis) {
    const bool isNearlyZero = std::abs(direction[axis]) < MIN_DIRECTION_COMPONENT;
    // 1 / 1e-20 still fits into a float, and copysign keeps the direction's sign, even for -0.
    _inverseDirection[axis] =
        1 / (isNearlyZero ? std::copysign(MIN_DIRECTION_COMPONENT, direction[axis]) : direction[axis]);
  }
}

// Finds where the ray enters and leaves the box on each axis. It hits if the last entry is not
// after the first exit. From x = 0 with direction 2, a box from 4 to 6 is entered at 2 and left at
// 3.
bool BoxRay::Hits(const Bounds& box, float limit, float& entryDistance) const {
  constexpr float ROUNDING_FACTOR = 1 + 1e-6f;
  const Vector3 a = (box.Minimum - _origin) * _inverseDirection;
  const Vector3 b = (box.Maximum - _origin) * _inverseDirection;
  const Vector3 entryDistances = glm::min(a, b), exitDistances = glm::max(a, b);
  // The lower bound of 0 rejects boxes behind the ray, whose exit distance is negative.
  entryDistance = std::max(std::max(entryDistances.x, entryDistances.y), std::max(entryDistances.z, 0.0f));
  return entryDistance <= std::min(std::min(exitDistances.x, exitDistances.y), exitDistances.z) * ROUNDING_FACTOR &&
         entryDistance <= limit;
}

std::vector<std::uint32_t> BoxTree::Build(const std::vector<Bounds>& boxes) {
  std::vector<std::uint32_t> boxOrder(boxes.size());
  std::iota(boxOrder.begin(), boxOrder.end(), 0);
  _nodes.clear();
  _boxCount = static_cast<std::uint32_t>(boxes.size());
  if (boxes.empty()) return boxOrder;
  std::vector<Vector3> boxCentres;
  boxCentres.reserve(boxes.size());
  // Uses the padded boxes, because the centre between -infinity and infinity would be NaN, which
  // nth_element cannot order.
  for (const Bounds& box : boxes) boxCentres.push_back(PaddedBox(box).Centre());
  // Enough for all nodes: a split needs at least 5 boxes and leaves at least 2 on each side, so
  // there are never more nodes than boxes.
  _nodes.reserve(boxes.size());
  _nodes.push_back({{}, 0, _boxCount});
  SplitNode(0, boxOrder, boxCentres);
  std::vector<Bounds> sortedBoxes;
  sortedBoxes.reserve(boxes.size());
  for (const std::uint32_t boxIndex : boxOrder) sortedBoxes.push_back(boxes[boxIndex]);
  Refit(sortedBoxes.data());
  return boxOrder;
}

// Halves a node at the median of the box centres, along the longest side of their bounds.
void BoxTree::SplitNode(std::uint32_t nodeIndex, std::vector<std::uint32_t>& boxOrder,
                        const std::vector<Vector3>& boxCentres) {
  constexpr std::uint32_t MAX_BOXES_PER_LEAF = 4;
  // Copies the values, because the node is overwritten below and push_back may move the array.
  const auto [box, firstBoxIndex, boxCount] = _nodes[nodeIndex];
  if (boxCount <= MAX_BOXES_PER_LEAF) return;
  Bounds centreBounds{boxCentres[boxOrder[firstBoxIndex]], boxCentres[boxOrder[firstBoxIndex]]};
  for (std::uint32_t i = firstBoxIndex; i < firstBoxIndex + boxCount; ++i)
    centreBounds.Include(boxCentres[boxOrder[i]]);
  const Vector3 size = centreBounds.Size();
  const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
  const std::uint32_t halfCount = boxCount / 2;
  const auto firstBox = boxOrder.begin() + firstBoxIndex;
  // Splits by count, not by position, so both halves shrink even if all centres are equal.
  std::nth_element(firstBox, firstBox + halfCount, firstBox + boxCount,
                   [&](std::uint32_t a, std::uint32_t b) { return boxCentres[a][axis] < boxCentres[b][axis]; });
  // Both children are added before the recursion, so that they are neighbours and the parent needs
  // only one index.
  const auto firstChild = static_cast<std::uint32_t>(_nodes.size());
  _nodes.push_back({{}, firstBoxIndex, halfCount});
  _nodes.push_back({{}, firstBoxIndex + halfCount, boxCount - halfCount});
  _nodes[nodeIndex] = {{}, firstChild, 0};
  SplitNode(firstChild, boxOrder, boxCentres);
  SplitNode(firstChild + 1, boxOrder, boxCentres);
}

void BoxTree::UpdateNodeBox(Node& node, const Bounds* boxes) {
  if (node.BoxCount == 0) {
    node.Box = _nodes[node.FirstChildOrBox].Box;
    node.Box.Include(_nodes[node.FirstChildOrBox + 1].Box);
    return;
  }
  node.Box = PaddedBox(boxes[node.FirstChildOrBox]);
  for (std::uint32_t i = node.FirstChildOrBox + 1; i < node.FirstChildOrBox + node.BoxCount; ++i)
    node.Box.Include(PaddedBox(boxes[i]));
}

void BoxTree::Refit(const Bounds* boxes) {
  // Children are stored after their parents, so going backwards updates them first.
  for (auto node = _nodes.rbegin(); node != _nodes.rend(); ++node) UpdateNodeBox(*node, boxes);
}

// Finds the leaf that contains the box: at each node, chooses the same half as SplitNode(). Then updates all nodes on
// the path from this leaf to the root.
double BoxTree::Refit(const Bounds* boxes, std::uint32_t boxIndex) {
  std::array<std::uint32_t, MAX_DEPTH> nodePath;
  std::size_t pathLength = 0;
  std::uint32_t nodeIndex = 0, firstBoxIndex = 0, boxCount = _boxCount;
  // Records the node before testing it, so that the leaf is part of the path.
  while (nodePath[pathLength++] = nodeIndex, _nodes[nodeIndex].BoxCount == 0) {
    const std::uint32_t halfCount = boxCount / 2;
    const bool isInSecondHalf = boxIndex >= firstBoxIndex + halfCount;
    nodeIndex = _nodes[nodeIndex].FirstChildOrBox + isInSecondHalf;
    firstBoxIndex += isInSecondHalf ? halfCount : 0;
    boxCount = isInSecondHalf ? boxCount - halfCount : halfCount;
  }
  // Becomes negative if the nodes shrink.
  double costGrowth = 0;
  while (pathLength > 0) {
    Node& pathNode = _nodes[nodePath[--pathLength]];
    const double surfaceBefore = HalfSurfaceOf(pathNode.Box);
    UpdateNodeBox(pathNode, boxes);
    costGrowth += HalfSurfaceOf(pathNode.Box) - surfaceBefore;
  }
  return costGrowth;
}

double BoxTree::HalfSurfaceOf(const Bounds& box) {
  const Vector3 size = box.Size();
  // Converts before multiplying, so that large sizes do not overflow a float.
  return static_cast<double>(size.x) * size.y + static_cast<double>(size.y) * size.z +
         static_cast<double>(size.z) * size.x;
}

double BoxTree::QueryCost() const {
  double cost = 0;
  for (const Node& node : _nodes) cost += HalfSurfaceOf(node.Box);
  return cost;
}

}  // namespace plom
