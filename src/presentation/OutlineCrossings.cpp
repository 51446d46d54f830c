#include "OutlineCrossings.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "GeoBoundingBox.h"

namespace plom {
namespace {

using Ring = std::vector<Vector3>;

using Horizontal = glm::dvec2;  // x and z of a position

Horizontal HorizontalOf(const Vector3& position) { return {position.x, position.z}; }
double Cross(const Horizontal& a, const Horizontal& b) { return a.x * b.y - a.y * b.x; }

// True if the directions are nearly parallel. An outline may be connected to its hole by two sides in the same place:
// rounding must not make them cross.
bool AreNearlyParallel(const Horizontal& a, const Horizontal& b) {
  constexpr double MIN_ANGLE = 0.001;  // radians
  return std::abs(Cross(a, b)) <= MIN_ANGLE * glm::length(a) * glm::length(b);
}

// A point where two sides of the ring meet. A side is identified by the index of its first vertex.
struct Intersection {
  std::size_t FirstSide, SecondSide;
  float FirstRatio, SecondRatio;  // position on the side, from 0 to 1
};

bool IsVertex(double ratio) { return ratio == 0 || ratio == 1; }

std::optional<Intersection> FindIntersection(const Ring& ring, std::size_t first, std::size_t second) {
  const Horizontal a = HorizontalOf(ring[first]), side = HorizontalOf(ring[(first + 1) % ring.size()]) - a;
  const Horizontal b = HorizontalOf(ring[second]), otherSide = HorizontalOf(ring[(second + 1) % ring.size()]) - b;
  if (AreNearlyParallel(side, otherSide)) return {};
  const double cross = Cross(side, otherSide);
  const double ratio = Cross(b - a, otherSide) / cross, otherRatio = Cross(b - a, side) / cross;
  const bool isOnBothSides = ratio >= 0 && ratio <= 1 && otherRatio >= 0 && otherRatio <= 1;
  if (!isOnBothSides || (IsVertex(ratio) && IsVertex(otherRatio))) return {};  // sides that share a vertex do not count
  return Intersection{first, second, static_cast<float>(ratio), static_cast<float>(otherRatio)};
}

// Returns nullopt if there are too many intersections.
std::optional<std::vector<Intersection>> FindIntersections(const Ring& ring) {
  constexpr std::size_t MAX_COUNT = 1000;
  const auto xRange = [&](std::size_t side) { return std::minmax({ring[side].x, ring[(side + 1) % ring.size()].x}); };
  std::vector<std::size_t> sides(ring.size());
  std::iota(sides.begin(), sides.end(), 0);
  std::ranges::sort(sides, {}, [&](std::size_t side) { return xRange(side).first; });
  std::vector<Intersection> intersections;
  for (std::size_t i = 0; i < sides.size(); ++i)
    for (std::size_t j = i + 1; j < sides.size() && xRange(sides[j]).first < xRange(sides[i]).second; ++j) {
      if (const auto intersection = FindIntersection(ring, sides[i], sides[j])) intersections.push_back(*intersection);
      if (intersections.size() > MAX_COUNT) return {};
    }
  return intersections;
}

// Adds a vertex to both sides wherever two sides meet.
Ring WithIntersectionVertices(const Ring& ring, const std::vector<Intersection>& intersections) {
  struct Vertex {
    std::size_t Side;
    float Ratio;
    Vector3 Position;
  };
  const auto positionOn = [&](std::size_t side, float ratio) {
    return glm::mix(ring[side], ring[(side + 1) % ring.size()], ratio);
  };
  std::vector<Vertex> vertices;
  for (std::size_t side = 0; side < ring.size(); ++side) vertices.push_back({side, 0, ring[side]});
  for (const auto& [first, second, firstRatio, secondRatio] : intersections) {
    const Vector3 position = IsVertex(secondRatio) ? positionOn(second, secondRatio) : positionOn(first, firstRatio);
    if (!IsVertex(firstRatio)) vertices.push_back({first, firstRatio, position});
    if (!IsVertex(secondRatio)) vertices.push_back({second, secondRatio, position});
  }
  std::ranges::stable_sort(vertices, {}, [](const Vertex& vertex) { return std::pair(vertex.Side, vertex.Ratio); });
  Ring result;
  for (const Vertex& vertex : vertices)
    if (result.empty() || result.back() != vertex.Position) result.push_back(vertex.Position);
  return result;
}

// True if the ring crosses itself at two vertices with the same position: the path through the second vertex then leads
// from one side of the path through the first vertex to the other side.
bool CrossesItselfAt(const Ring& ring, std::size_t first, std::size_t second) {
  const auto direction = [&](std::size_t from, std::size_t steps) {
    return HorizontalOf(ring[(from + steps) % ring.size()]) - HorizontalOf(ring[from]);
  };
  const Horizontal toNext = direction(first, 1), toPrevious = direction(first, ring.size() - 1);
  const std::array otherDirections{direction(second, 1), direction(second, ring.size() - 1)};
  for (const Horizontal& other : otherDirections)
    if ((AreNearlyParallel(toNext, other) && glm::dot(toNext, other) > 0) ||
        (AreNearlyParallel(toPrevious, other) && glm::dot(toPrevious, other) > 0))
      return false;
  const auto isLeft = [&](const Horizontal& other) {
    const bool isLeftOfNext = Cross(toNext, other) > 0, isLeftOfPrevious = Cross(other, toPrevious) > 0;
    return Cross(toNext, toPrevious) > 0 ? isLeftOfNext && isLeftOfPrevious : isLeftOfNext || isLeftOfPrevious;
  };
  return isLeft(otherDirections[0]) != isLeft(otherDirections[1]);
}

// Splits the ring where it crosses itself. At each crossing, the two paths exchange their next vertices, so that they
// touch but no longer cross.
std::vector<Ring> SplitAtCrossings(const Ring& vertices) {
  std::vector<std::size_t> nextVertex(vertices.size()), order(vertices.size());
  std::iota(order.begin(), order.end(), 0);
  for (const std::size_t i : order) nextVertex[i] = (i + 1) % vertices.size();
  const auto position = [&](std::size_t i) { return std::pair(vertices[i].x, vertices[i].z); };
  std::ranges::stable_sort(order, {}, position);
  for (std::size_t i = 0; i < order.size(); ++i)
    for (std::size_t j = i + 1; j < order.size() && position(order[j]) == position(order[i]); ++j)
      if (CrossesItselfAt(vertices, order[i], order[j])) std::swap(nextVertex[order[i]], nextVertex[order[j]]);

  std::vector<Ring> rings;
  std::vector<bool> isVisited(vertices.size());
  for (std::size_t start = 0; start < vertices.size(); ++start) {
    Ring ring;
    for (std::size_t i = start; !isVisited[i]; i = nextVertex[i]) {
      isVisited[i] = true;
      ring.push_back(vertices[i]);
    }
    if (ring.size() > 2) rings.push_back(std::move(ring));
  }
  return rings;
}

double DoubleAreaOf(const Ring& ring) {
  double sum = 0;
  for (std::size_t i = 0; i < ring.size(); ++i)
    sum += Cross(HorizontalOf(ring[i]), HorizontalOf(ring[(i + 1) % ring.size()]));
  return std::abs(sum);
}

// Removes the rings inside other rings, whose area includes theirs.
std::vector<Ring> WithoutInnerRings(std::vector<Ring> rings) {
  std::ranges::stable_sort(rings, std::greater(), DoubleAreaOf);
  std::vector<Ring> outermost;
  std::vector<std::vector<Vector2d>> outlines;
  for (Ring& ring : rings) {
    const Horizontal onSide = (HorizontalOf(ring[0]) + HorizontalOf(ring[1])) / 2.0;
    if (std::ranges::any_of(outlines, [&](const auto& outline) {
          return IsPointInPolygon(outline, {onSide.x, onSide.y});
        }))
      continue;
    for (outlines.emplace_back(); const Vector3& vertex : ring) outlines.back().push_back({vertex.x, vertex.z});
    outermost.push_back(std::move(ring));
  }
  return outermost;
}

}  // namespace

std::vector<std::vector<Vector3>> CutAtCrossings(const std::vector<Vector3>& ring) {
  const auto intersections = FindIntersections(ring);
  if (!intersections) return {};
  const Ring vertices = WithIntersectionVertices(ring, *intersections);
  std::vector<Ring> rings = SplitAtCrossings(vertices);
  if (rings.size() == 1 && rings.front() == vertices) return {ring};
  return WithoutInnerRings(std::move(rings));
}

}  // namespace plom
