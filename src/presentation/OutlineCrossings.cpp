#include "OutlineCrossings.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "GeoBoundingBox.h"

namespace plom {
namespace {

using Ring = std::vector<Vector3>;

using HorizontalVector = glm::dvec2;  // x and z of a position or direction

HorizontalVector HorizontalPartOf(const Vector3& position) { return {position.x, position.z}; }
double CrossProduct(const HorizontalVector& a, const HorizontalVector& b) { return a.x * b.y - a.y * b.x; }

// True if the directions are nearly parallel. Such sides do not count as crossing: an outline may be connected to its
// hole by two sides in the same place, which cross only because of rounding errors.
bool AreNearlyParallel(const HorizontalVector& a, const HorizontalVector& b) {
  constexpr double MIN_ANGLE = 0.001;  // radians
  return std::abs(CrossProduct(a, b)) <= MIN_ANGLE * glm::length(a) * glm::length(b);
}

// A point where two sides of the ring meet. A side is identified by the index of its first vertex.
struct Intersection {
  std::size_t FirstSide, SecondSide;
  float RatioOnFirstSide, RatioOnSecondSide;  // from 0 to 1
};

bool IsAtVertex(double ratio) { return ratio == 0 || ratio == 1; }

std::optional<Intersection> FindIntersection(const Ring& ring, std::size_t firstSide, std::size_t secondSide) {
  const HorizontalVector a = HorizontalPartOf(ring[firstSide]),
                         firstDirection = HorizontalPartOf(ring[(firstSide + 1) % ring.size()]) - a;
  const HorizontalVector b = HorizontalPartOf(ring[secondSide]),
                         secondDirection = HorizontalPartOf(ring[(secondSide + 1) % ring.size()]) - b;
  if (AreNearlyParallel(firstDirection, secondDirection)) return {};
  const double crossProduct = CrossProduct(firstDirection, secondDirection);
  const double firstRatio = CrossProduct(b - a, secondDirection) / crossProduct,
               secondRatio = CrossProduct(b - a, firstDirection) / crossProduct;
  const bool isOnBothSides = firstRatio >= 0 && firstRatio <= 1 && secondRatio >= 0 && secondRatio <= 1;
  if (!isOnBothSides || (IsAtVertex(firstRatio) && IsAtVertex(secondRatio)))
    return {};  // sides that only meet at their ends do not count
  return Intersection{firstSide, secondSide, static_cast<float>(firstRatio), static_cast<float>(secondRatio)};
}

// Returns the points where sides of the ring meet, or nullopt if there are too many.
std::optional<std::vector<Intersection>> FindIntersections(const Ring& ring) {
  constexpr std::size_t MAX_INTERSECTIONS = 1000;
  const auto xRangeOf = [&](std::size_t side) { return std::minmax({ring[side].x, ring[(side + 1) % ring.size()].x}); };
  std::vector<std::size_t> sides(ring.size());
  std::iota(sides.begin(), sides.end(), 0);
  std::ranges::sort(sides, {}, [&](std::size_t side) { return xRangeOf(side).first; });
  std::vector<Intersection> intersections;
  for (std::size_t i = 0; i < sides.size(); ++i)
    for (std::size_t j = i + 1; j < sides.size() && xRangeOf(sides[j]).first < xRangeOf(sides[i]).second; ++j) {
      if (const auto intersection = FindIntersection(ring, sides[i], sides[j])) intersections.push_back(*intersection);
      if (intersections.size() > MAX_INTERSECTIONS) return {};
    }
  return intersections;
}

// Adds a vertex to both sides wherever two sides meet.
Ring WithIntersectionVertices(const Ring& ring, const std::vector<Intersection>& intersections) {
  struct Vertex {
    std::size_t Side;
    float RatioOnSide;
    Vector3 Position;
  };
  const auto positionOnSide = [&](std::size_t side, float ratio) {
    return glm::mix(ring[side], ring[(side + 1) % ring.size()], ratio);
  };
  std::vector<Vertex> vertices;
  for (std::size_t side = 0; side < ring.size(); ++side) vertices.push_back({side, 0, ring[side]});
  for (const auto& [firstSide, secondSide, firstRatio, secondRatio] : intersections) {
    const Vector3 position =
        IsAtVertex(secondRatio) ? positionOnSide(secondSide, secondRatio) : positionOnSide(firstSide, firstRatio);
    if (!IsAtVertex(firstRatio)) vertices.push_back({firstSide, firstRatio, position});
    if (!IsAtVertex(secondRatio)) vertices.push_back({secondSide, secondRatio, position});
  }
  std::ranges::stable_sort(vertices, {},
                           [](const Vertex& vertex) { return std::pair(vertex.Side, vertex.RatioOnSide); });
  Ring ringWithIntersections;
  for (const Vertex& vertex : vertices)
    if (ringWithIntersections.empty() || ringWithIntersections.back() != vertex.Position)
      ringWithIntersections.push_back(vertex.Position);
  return ringWithIntersections;
}

// True if the ring crosses itself at these two vertices, which have the same position. False if it only touches itself.
bool CrossesItselfAt(const Ring& ring, std::size_t firstVertex, std::size_t secondVertex) {
  const auto directionFrom = [&](std::size_t from, std::size_t steps) {
    return HorizontalPartOf(ring[(from + steps) % ring.size()]) - HorizontalPartOf(ring[from]);
  };
  const HorizontalVector toNext = directionFrom(firstVertex, 1),
                         toPrevious = directionFrom(firstVertex, ring.size() - 1);
  const std::array secondPathDirections{directionFrom(secondVertex, 1), directionFrom(secondVertex, ring.size() - 1)};
  for (const HorizontalVector& secondPathDirection : secondPathDirections)
    if ((AreNearlyParallel(toNext, secondPathDirection) && glm::dot(toNext, secondPathDirection) > 0) ||
        (AreNearlyParallel(toPrevious, secondPathDirection) && glm::dot(toPrevious, secondPathDirection) > 0))
      return false;
  const auto isLeftOfFirstPath = [&](const HorizontalVector& secondPathDirection) {
    const bool isLeftOfNext = CrossProduct(toNext, secondPathDirection) > 0,
               isLeftOfPrevious = CrossProduct(secondPathDirection, toPrevious) > 0;
    return CrossProduct(toNext, toPrevious) > 0 ? isLeftOfNext && isLeftOfPrevious : isLeftOfNext || isLeftOfPrevious;
  };
  return isLeftOfFirstPath(secondPathDirections[0]) != isLeftOfFirstPath(secondPathDirections[1]);
}

// Splits the ring where it crosses itself. At each crossing, the two paths exchange their next vertices, so that they
// touch but no longer cross.
std::vector<Ring> SplitAtCrossings(const Ring& vertices) {
  std::vector<std::size_t> nextVertex(vertices.size()), sortedIndices(vertices.size());
  std::iota(sortedIndices.begin(), sortedIndices.end(), 0);
  for (const std::size_t i : sortedIndices) nextVertex[i] = (i + 1) % vertices.size();
  const auto horizontalPositionOf = [&](std::size_t i) { return std::pair(vertices[i].x, vertices[i].z); };
  std::ranges::stable_sort(sortedIndices, {}, horizontalPositionOf);
  for (std::size_t i = 0; i < sortedIndices.size(); ++i)
    for (std::size_t j = i + 1;
         j < sortedIndices.size() && horizontalPositionOf(sortedIndices[j]) == horizontalPositionOf(sortedIndices[i]);
         ++j)
      if (CrossesItselfAt(vertices, sortedIndices[i], sortedIndices[j]))
        std::swap(nextVertex[sortedIndices[i]], nextVertex[sortedIndices[j]]);

  std::vector<Ring> rings;
  std::vector<bool> isVisited(vertices.size());
  for (std::size_t firstIndex = 0; firstIndex < vertices.size(); ++firstIndex) {
    Ring ring;
    for (std::size_t i = firstIndex; !isVisited[i]; i = nextVertex[i]) {
      isVisited[i] = true;
      ring.push_back(vertices[i]);
    }
    if (ring.size() > 2) rings.push_back(std::move(ring));
  }
  return rings;
}

double TwiceAreaOf(const Ring& ring) {
  double sum = 0;
  for (std::size_t i = 0; i < ring.size(); ++i)
    sum += CrossProduct(HorizontalPartOf(ring[i]), HorizontalPartOf(ring[(i + 1) % ring.size()]));
  return std::abs(sum);
}

// Removes rings that lie inside another ring, as the area of the outer ring includes theirs.
std::vector<Ring> WithoutInnerRings(std::vector<Ring> rings) {
  std::ranges::stable_sort(rings, std::greater(), TwiceAreaOf);
  std::vector<Ring> outerRings;
  std::vector<std::vector<Vector2d>> outlines;
  for (Ring& ring : rings) {
    const HorizontalVector pointOnSide = (HorizontalPartOf(ring[0]) + HorizontalPartOf(ring[1])) / 2.0;
    if (std::ranges::any_of(outlines, [&](const auto& outline) {
          return IsPointInPolygon(outline, {pointOnSide.x, pointOnSide.y});
        }))
      continue;
    for (outlines.emplace_back(); const Vector3& vertex : ring) outlines.back().push_back({vertex.x, vertex.z});
    outerRings.push_back(std::move(ring));
  }
  return outerRings;
}

}  // namespace

std::vector<std::vector<Vector3>> CutRingAtCrossings(const std::vector<Vector3>& ring) {
  const auto intersections = FindIntersections(ring);
  if (!intersections) return {};
  const Ring vertices = WithIntersectionVertices(ring, *intersections);
  std::vector<Ring> rings = SplitAtCrossings(vertices);
  if (rings.size() == 1 && rings.front() == vertices) return {ring};
  return WithoutInnerRings(std::move(rings));
}

}  // namespace plom
