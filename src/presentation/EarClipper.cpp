/*
 * Cuts polygons into triangles by ear clipping and builds closed prisms from them.
 * ExtrudedPolygon() first splits the ring where it crosses itself, then turns each part into a
 * prism and joins the prisms in one mesh. CreatePrism() works on the x and z coordinates for the
 * triangles and the direction of the ring, and adds the heights afterwards. Everything here relies
 * on one sign convention: clockwise is positive, with x to the right and the second coordinate up.
 */
#include "EarClipper.h"

#include <numeric>

#include "OutlineCrossings.h"

namespace plom {
namespace {

// Positive if the path from a through b to c turns clockwise.
double ClockwiseTurn(const Vector2& a, const Vector2& b, const Vector2& c) {
  // Converting to double before subtracting keeps small differences between large float
  // coordinates exact enough for the sign. For (0,0), (0,1), (1,1) the result is 1 * 1 - 0 * 0 =
  // 1, a clockwise turn.
  const double x1 = double(b.x) - a.x, y1 = double(b.y) - a.y, x2 = double(c.x) - b.x, y2 = double(c.y) - b.y;
  return y1 * x2 - x1 * y2;
}

// Returns the area of the ring. It is positive if the ring is clockwise, otherwise negative.
double SignedArea(const std::vector<Vector2>& ring) {
  // Adds up twice the signed area between each side and the x axis. In the clockwise unit square
  // from (0,0) over (0,1), only the upper side contributes: 1 * (1 + 1) = 2, so the area is 1.
  double twiceArea = 0;
  for (std::size_t i = 0; i < ring.size(); ++i) {
    const Vector2 &a = ring[i], &b = ring[(i + 1) % ring.size()];
    twiceArea += (double(b.x) - a.x) * (double(a.y) + b.y);
  }
  return twiceArea / 2;
}

// The triangle must be clockwise. Points on its sides count as inside, but points equal to a
// corner do not; otherwise the corners themselves, or duplicates of them, would block every ear.
bool IsInsideTriangle(const Vector2& point, const Vector2& a, const Vector2& b, const Vector2& c) {
  return point != a && point != b && point != c && ClockwiseTurn(a, b, point) >= 0 && ClockwiseTurn(b, c, point) >= 0 &&
         ClockwiseTurn(c, a, point) >= 0;
}

}  // namespace

std::vector<std::uint32_t> Triangulate(const std::vector<Vector2>& ring) {
  std::vector<std::uint32_t> remainingVertices(ring.size());
  std::iota(remainingVertices.begin(), remainingVertices.end(), 0);
  // Only the list of indices is reversed, so the result still refers to the caller's ring.
  if (SignedArea(ring) < 0) std::reverse(remainingVertices.begin(), remainingVertices.end());

  std::vector<std::uint32_t> triangles;
  // Each pass removes exactly one vertex, so the loop ends for any input. Without collinear
  // vertices or crossings, n vertices give n - 2 triangles; fewer than three give none.
  while (remainingVertices.size() > 2) {
    const std::size_t vertexCount = remainingVertices.size();
    std::size_t earIndex = vertexCount, collinearIndex = vertexCount;
    for (std::size_t i = 0; i < vertexCount && earIndex == vertexCount; ++i) {
      const Vector2 &a = ring[remainingVertices[(i + vertexCount - 1) % vertexCount]], &b = ring[remainingVertices[i]],
                    &c = ring[remainingVertices[(i + 1) % vertexCount]];
      const double turn = ClockwiseTurn(a, b, c);
      // The turn is also 0 beside a duplicate vertex, as one of the two sides then has no length.
      if (turn == 0) collinearIndex = i;
      const auto isVertexInside = [&](std::uint32_t vertex) { return IsInsideTriangle(ring[vertex], a, b, c); };
      // An ear is a clockwise corner whose triangle contains no other remaining vertex, so cutting
      // it off leaves the rest of the polygon intact.
      if (turn > 0 && std::none_of(remainingVertices.begin(), remainingVertices.end(), isVertexInside)) earIndex = i;
    }
    if (earIndex < vertexCount) {
      triangles.insert(triangles.end(), {remainingVertices[(earIndex + vertexCount - 1) % vertexCount],
                                         remainingVertices[earIndex], remainingVertices[(earIndex + 1) % vertexCount]});
      remainingVertices.erase(remainingVertices.begin() + static_cast<std::ptrdiff_t>(earIndex));
    } else {
      // There is no ear: the remaining vertices are on one line, or the ring crosses itself. Remove a vertex and
      // continue.
      remainingVertices.erase(remainingVertices.begin() +
                              static_cast<std::ptrdiff_t>(collinearIndex < vertexCount ? collinearIndex : 0));
    }
  }
  return triangles;
}

namespace {

MeshData CreatePrism(const std::vector<Vector3>& ring, float extrusionHeight) {
  std::vector<Vector2> outline;
  for (const Vector3& vertex : ring) outline.emplace_back(vertex.x, vertex.z);
  const std::vector<std::uint32_t> triangles = Triangulate(outline);
  const auto vertexCount = static_cast<std::uint32_t>(ring.size());

  MeshData mesh;
  // The lower ring is stored first, whatever the sign of the extrusion: for -2 the heights are -2
  // and 0. A vertex of the upper ring therefore has the index of the lower one plus vertexCount.
  for (const float height : {std::min(0.0f, extrusionHeight), std::max(0.0f, extrusionHeight)})
    for (const Vector3& vertex : ring) {
      mesh.Positions.push_back(vertex + UP * height);
      mesh.Uv0.emplace_back(vertex.x, vertex.z, 0, 0);
    }
  auto& indices = mesh.Indices();
  for (std::size_t i = 0; i < triangles.size(); i += 3) {
    const std::uint32_t a = triangles[i], b = triangles[i + 1], c = triangles[i + 2];
    // The lower face swaps b and c, because it has to be visible from below.
    indices.insert(indices.end(), {a, c, b, a + vertexCount, b + vertexCount, c + vertexCount});
  }
  // Triangulate() evens out the ring's direction for the two faces, but the sides follow the ring
  // itself. Without this test, the sides of an anticlockwise ring would face inwards.
  const bool isClockwise = SignedArea(outline) > 0;
  for (std::uint32_t i = 0; i < vertexCount; ++i) {
    const std::uint32_t sideStartIndex = isClockwise ? i : (i + 1) % vertexCount,
                        sideEndIndex = isClockwise ? (i + 1) % vertexCount : i;
    indices.insert(indices.end(), {sideEndIndex + vertexCount, sideStartIndex + vertexCount, sideStartIndex,
                                   sideEndIndex, sideEndIndex + vertexCount, sideStartIndex});
  }
  return mesh;
}

}  // namespace

MeshData ExtrudedPolygon(const std::vector<Vector3>& ring, float extrusionHeight) {
  MeshData mesh;
  for (const std::vector<Vector3>& ringWithoutCrossings : CutRingAtCrossings(ring)) {
    const MeshData prism = CreatePrism(ringWithoutCrossings, extrusionHeight);
    const auto firstPrismVertex = static_cast<std::uint32_t>(mesh.Positions.size());
    mesh.Positions.insert(mesh.Positions.end(), prism.Positions.begin(), prism.Positions.end());
    mesh.Uv0.insert(mesh.Uv0.end(), prism.Uv0.begin(), prism.Uv0.end());
    // Indices of a prism start at 0, so they are shifted by the vertices already in the mesh.
    // After a first prism with 4 corners, which has 8 vertices, the next one starts at 8.
    for (const std::uint32_t index : prism.Indices()) mesh.Indices().push_back(firstPrismVertex + index);
  }
  mesh.RecalculateNormals();
  return mesh;
}

}  // namespace plom
