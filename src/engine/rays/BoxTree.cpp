#include "BoxTree.h"

#include <numeric>

namespace plom {
namespace {

// Slightly larger, so that what lies on a border is inside for every ray. Boxes of what has no proper place shrink to
// the origin: they must not spoil those of the others.
Bounds Padded(const Bounds& box) {
  const Vector3 reach = glm::max(glm::abs(box.Minimum), glm::abs(box.Maximum));
  if (!std::isfinite(reach.x + reach.y + reach.z)) return {};
  const Vector3 margin = reach * 1e-6f + 1e-6f;
  return {box.Minimum - margin, box.Maximum + margin};
}

}  // namespace

BoxRay::BoxRay(const Vector3& origin, const Vector3& direction) : _origin(origin) {
  // Along an axis the other components are 0. A large finite inverse keeps 0 × infinity out of the sums.
  constexpr float SMALLEST = 1e-20f;
  for (int axis = 0; axis < 3; ++axis)
    _inverse[axis] =
        1 / (std::abs(direction[axis]) < SMALLEST ? std::copysign(SMALLEST, direction[axis]) : direction[axis]);
}

bool BoxRay::Meets(const Bounds& box, float limit, float& entry) const {
  constexpr float ROUNDING = 1 + 1e-6f;
  const Vector3 a = (box.Minimum - _origin) * _inverse;
  const Vector3 b = (box.Maximum - _origin) * _inverse;
  const Vector3 first = glm::min(a, b), last = glm::max(a, b);
  entry = std::max(std::max(first.x, first.y), std::max(first.z, 0.0f));
  return entry <= std::min(std::min(last.x, last.y), last.z) * ROUNDING && entry <= limit;
}

std::vector<std::uint32_t> BoxTree::Build(const std::vector<Bounds>& boxes) {
  std::vector<std::uint32_t> order(boxes.size());
  std::iota(order.begin(), order.end(), 0);
  _nodes.clear();
  _places = static_cast<std::uint32_t>(boxes.size());
  if (boxes.empty()) return order;
  std::vector<Vector3> centres;
  centres.reserve(boxes.size());
  for (const Bounds& box : boxes) centres.push_back(Padded(box).Centre());
  _nodes.reserve(boxes.size());
  _nodes.push_back({{}, 0, _places});
  Split(0, order, centres);
  std::vector<Bounds> sorted;
  sorted.reserve(boxes.size());
  for (const std::uint32_t box : order) sorted.push_back(boxes[box]);
  Refit(sorted.data());
  return order;
}

// Halves a node at the middle centre of its longest side.
void BoxTree::Split(std::uint32_t index, std::vector<std::uint32_t>& order, const std::vector<Vector3>& centres) {
  constexpr std::uint32_t SMALL = 4;
  const auto [box, first, count] = _nodes[index];
  if (count <= SMALL) return;
  Bounds middle{centres[order[first]], centres[order[first]]};
  for (std::uint32_t i = first; i < first + count; ++i) middle.Include(centres[order[i]]);
  const Vector3 size = middle.Size();
  const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
  const std::uint32_t half = count / 2;
  const auto start = order.begin() + first;
  std::nth_element(start, start + half, start + count,
                   [&](std::uint32_t a, std::uint32_t b) { return centres[a][axis] < centres[b][axis]; });
  const auto child = static_cast<std::uint32_t>(_nodes.size());
  _nodes.push_back({{}, first, half});
  _nodes.push_back({{}, first + half, count - half});
  _nodes[index] = {{}, child, 0};
  Split(child, order, centres);
  Split(child + 1, order, centres);
}

void BoxTree::Fit(Node& node, const Bounds* boxes) {
  if (node.Count == 0) {
    node.Box = _nodes[node.First].Box;
    node.Box.Include(_nodes[node.First + 1].Box);
    return;
  }
  node.Box = Padded(boxes[node.First]);
  for (std::uint32_t i = node.First + 1; i < node.First + node.Count; ++i) node.Box.Include(Padded(boxes[i]));
}

void BoxTree::Refit(const Bounds* boxes) {
  for (auto node = _nodes.rbegin(); node != _nodes.rend(); ++node) Fit(*node, boxes);
}

// Down by the halves that Split has made, then back up.
double BoxTree::Refit(const Bounds* boxes, std::uint32_t place) {
  std::array<std::uint32_t, DEEPEST> way;
  std::size_t length = 0;
  std::uint32_t node = 0, first = 0, count = _places;
  while (way[length++] = node, _nodes[node].Count == 0) {
    const std::uint32_t half = count / 2;
    const bool isSecond = place >= first + half;
    node = _nodes[node].First + isSecond;
    first += isSecond ? half : 0;
    count = isSecond ? count - half : half;
  }
  double growth = 0;
  while (length > 0) {
    Node& outer = _nodes[way[--length]];
    const double before = SurfaceOf(outer.Box);
    Fit(outer, boxes);
    growth += SurfaceOf(outer.Box) - before;
  }
  return growth;
}

double BoxTree::SurfaceOf(const Bounds& box) {
  const Vector3 size = box.Size();
  return static_cast<double>(size.x) * size.y + static_cast<double>(size.y) * size.z +
         static_cast<double>(size.z) * size.x;
}

double BoxTree::Surface() const {
  double surface = 0;
  for (const Node& node : _nodes) surface += SurfaceOf(node.Box);
  return surface;
}

}  // namespace plom
