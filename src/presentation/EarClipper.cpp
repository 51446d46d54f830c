#include "EarClipper.h"

#include <numeric>

#include "OutlineCrossings.h"

namespace plom {
namespace {

// Positive when the way from a over b to c turns clockwise.
double Turn(const Vector2& a, const Vector2& b, const Vector2& c) {
  const double x1 = double(b.x) - a.x, y1 = double(b.y) - a.y, x2 = double(c.x) - b.x, y2 = double(c.y) - b.y;
  return y1 * x2 - x1 * y2;
}

// Positive for a clockwise ring.
double SignedArea(const std::vector<Vector2>& ring) {
  double sum = 0;
  for (std::size_t i = 0; i < ring.size(); ++i) {
    const Vector2 &a = ring[i], &b = ring[(i + 1) % ring.size()];
    sum += (double(b.x) - a.x) * (double(a.y) + b.y);
  }
  return sum / 2;
}

bool IsInside(const Vector2& point, const Vector2& a, const Vector2& b, const Vector2& c) {
  return point != a && point != b && point != c && Turn(a, b, point) >= 0 && Turn(b, c, point) >= 0 &&
         Turn(c, a, point) >= 0;
}

}  // namespace

std::vector<std::uint32_t> Triangulate(const std::vector<Vector2>& ring) {
  std::vector<std::uint32_t> left(ring.size());
  std::iota(left.begin(), left.end(), 0);
  if (SignedArea(ring) < 0) std::reverse(left.begin(), left.end());

  std::vector<std::uint32_t> triangles;
  while (left.size() > 2) {
    const std::size_t count = left.size();
    std::size_t ear = count, straight = count;
    for (std::size_t i = 0; i < count && ear == count; ++i) {
      const Vector2 &a = ring[left[(i + count - 1) % count]], &b = ring[left[i]], &c = ring[left[(i + 1) % count]];
      const double turn = Turn(a, b, c);
      if (turn == 0) straight = i;
      const auto blocks = [&](std::uint32_t corner) { return IsInside(ring[corner], a, b, c); };
      if (turn > 0 && std::none_of(left.begin(), left.end(), blocks)) ear = i;
    }
    if (ear < count) {
      triangles.insert(triangles.end(), {left[(ear + count - 1) % count], left[ear], left[(ear + 1) % count]});
      left.erase(left.begin() + static_cast<std::ptrdiff_t>(ear));
    } else {
      // Nothing but corners without an area, or a ring that crosses itself: give up one corner and go on.
      left.erase(left.begin() + static_cast<std::ptrdiff_t>(straight < count ? straight : 0));
    }
  }
  return triangles;
}

namespace {

MeshData Prism(const std::vector<Vector3>& ring, float extrusion) {
  std::vector<Vector2> plan;
  for (const Vector3& corner : ring) plan.emplace_back(corner.x, corner.z);
  const std::vector<std::uint32_t> triangles = Triangulate(plan);
  const auto count = static_cast<std::uint32_t>(ring.size());

  MeshData mesh;
  for (const float lift : {std::min(0.0f, extrusion), std::max(0.0f, extrusion)})
    for (const Vector3& corner : ring) {
      mesh.Positions.push_back(corner + UP * lift);
      mesh.Uv0.emplace_back(corner.x, corner.z, 0, 0);
    }
  auto& indices = mesh.Indices();
  for (std::size_t i = 0; i < triangles.size(); i += 3) {
    const std::uint32_t a = triangles[i], b = triangles[i + 1], c = triangles[i + 2];
    indices.insert(indices.end(), {a, c, b, a + count, b + count, c + count});
  }
  const bool isClockwise = SignedArea(plan) > 0;
  for (std::uint32_t i = 0; i < count; ++i) {
    const std::uint32_t from = isClockwise ? i : (i + 1) % count, to = isClockwise ? (i + 1) % count : i;
    indices.insert(indices.end(), {to + count, from + count, from, to, to + count, from});
  }
  return mesh;
}

}  // namespace

MeshData ExtrudedPolygon(const std::vector<Vector3>& ring, float extrusion) {
  MeshData mesh;
  for (const std::vector<Vector3>& part : CutAtCrossings(ring)) {
    const MeshData prism = Prism(part, extrusion);
    const auto start = static_cast<std::uint32_t>(mesh.Positions.size());
    mesh.Positions.insert(mesh.Positions.end(), prism.Positions.begin(), prism.Positions.end());
    mesh.Uv0.insert(mesh.Uv0.end(), prism.Uv0.begin(), prism.Uv0.end());
    for (const std::uint32_t index : prism.Indices()) mesh.Indices().push_back(start + index);
  }
  mesh.RecalculateNormals();
  return mesh;
}

}  // namespace plom
