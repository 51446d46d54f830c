#include "Solids.h"

#include <numbers>
#include <numeric>

#include "Mesh.h"

namespace plom {
namespace {

constexpr float SHARPEST_SMOOTH_EDGE = 40;  // degrees between faces that still look like one

struct Face {
  std::array<Vector3, 3> Corners;
  std::array<Vector2, 3> Uvs;
  Vector3 Normal() const { return glm::cross(Corners[1] - Corners[0], Corners[2] - Corners[0]); }
};

// Any order of places. Faces that meet name their common corners exactly alike.
struct PlaceOrder {
  bool operator()(const Vector3& a, const Vector3& b) const {
    return std::tie(a.x, a.y, a.z) < std::tie(b.x, b.y, b.z);
  }
};

// Faces of their own corners, so that flat sides look flat and round ones round.
MeshData Shaded(std::vector<Face> faces) {
  std::erase_if(faces, [](const Face& face) { return glm::length(face.Normal()) < 1e-9f; });
  std::map<Vector3, std::vector<Vector3>, PlaceOrder> normalsAt;
  for (const Face& face : faces)
    for (const Vector3& corner : face.Corners) normalsAt[corner].push_back(face.Normal());
  MeshData mesh;
  for (const Face& face : faces)
    for (std::size_t corner = 0; corner < face.Corners.size(); ++corner) {
      Vector3 normal(0);
      for (const Vector3& other : normalsAt[face.Corners[corner]])
        if (AngleBetween(face.Normal(), other) < SHARPEST_SMOOTH_EDGE) normal += other;
      mesh.Indices().push_back(static_cast<std::uint32_t>(mesh.Positions.size()));
      mesh.Positions.push_back(face.Corners[corner]);
      mesh.Normals.push_back(glm::normalize(normal));
      mesh.Uv0.emplace_back(face.Uvs[corner], 0, 0);
    }
  return mesh;
}

Vector3 CornerOf(const SolidRing& ring, int corner, int corners) {
  const bool isSquare = corners == 4;
  const float turn = (static_cast<float>(corner % corners) + (isSquare ? 0.5f : 0)) / static_cast<float>(corners) * 2 *
                     std::numbers::pi_v<float>;
  const float reach = ring.Radius * (isSquare ? std::numbers::sqrt2_v<float> : 1);
  return {ring.OffsetX + std::sin(turn) * reach, ring.Y, std::cos(turn) * reach};
}

}  // namespace

MeshData SolidFromRings(const std::vector<SolidRing>& rings, int corners) {
  std::vector<Face> faces;
  const auto addCap = [&](const SolidRing& ring, bool facesUp) {
    const Vector3 centre(ring.OffsetX, ring.Y, 0);
    for (int i = 0; i < corners; ++i) {
      const Vector3 a = CornerOf(ring, i, corners), b = CornerOf(ring, i + 1, corners);
      const auto uv = [](const Vector3& place) { return Vector2(place.x, place.z) + 0.5f; };
      faces.push_back(facesUp ? Face{{centre, a, b}, {uv(centre), uv(a), uv(b)}}
                              : Face{{centre, b, a}, {uv(centre), uv(b), uv(a)}});
    }
  };
  addCap(rings.front(), false);
  for (std::size_t ring = 0; ring + 1 < rings.size(); ++ring)
    for (int i = 0; i < corners; ++i) {
      const Vector3 a = CornerOf(rings[ring], i, corners), b = CornerOf(rings[ring], i + 1, corners);
      const Vector3 c = CornerOf(rings[ring + 1], i, corners), d = CornerOf(rings[ring + 1], i + 1, corners);
      const float left = static_cast<float>(i) / static_cast<float>(corners),
                  right = static_cast<float>(i + 1) / static_cast<float>(corners);
      faces.push_back({{a, b, c}, {Vector2(left, a.y), {right, b.y}, {left, c.y}}});
      faces.push_back({{c, b, d}, {Vector2(left, c.y), {right, b.y}, {right, d.y}}});
    }
  addCap(rings.back(), true);
  return Shaded(std::move(faces));
}

MeshData ConvexSolid(const std::vector<Vector3>& points) {
  constexpr float FLAT = 1e-4f;
  std::vector<Face> faces;
  std::vector<Vector3> planes;  // already covered: normal times distance
  for (std::size_t i = 0; i < points.size(); ++i)
    for (std::size_t j = i + 1; j < points.size(); ++j)
      for (std::size_t k = j + 1; k < points.size(); ++k) {
        const Vector3 cross = glm::cross(points[j] - points[i], points[k] - points[i]);
        if (glm::length(cross) < FLAT) continue;
        Vector3 normal = glm::normalize(cross);
        const auto isBehind = [&](const Vector3& point) { return glm::dot(point - points[i], normal) < FLAT; };
        if (!std::all_of(points.begin(), points.end(), isBehind)) {
          normal = -normal;
          if (!std::all_of(points.begin(), points.end(), isBehind)) continue;
        }
        if (std::any_of(planes.begin(), planes.end(),
                        [&](const Vector3& plane) { return glm::dot(plane, normal) > 0.9999f; }))
          continue;
        planes.push_back(normal);

        std::vector<Vector3> side;
        std::copy_if(points.begin(), points.end(), std::back_inserter(side),
                     [&](const Vector3& point) { return std::abs(glm::dot(point - points[i], normal)) < FLAT; });
        const Vector3 first = side.front();
        const Vector3 centre = std::accumulate(side.begin(), side.end(), Vector3(0)) / static_cast<float>(side.size());
        std::sort(side.begin(), side.end(), [&](const Vector3& a, const Vector3& b) {
          return SignedAngle(first - centre, a - centre, normal) < SignedAngle(first - centre, b - centre, normal);
        });
        for (std::size_t corner = 0; corner < side.size(); ++corner)
          faces.push_back({{centre, side[corner], side[(corner + 1) % side.size()]}, {}});
      }
  return Shaded(std::move(faces));
}

MeshData FilledUnitBox(MeshData solid) {
  const Bounds bounds = Mesh(solid).LocalBounds();
  for (Vector3& position : solid.Positions)
    position = (position - bounds.Centre()) / bounds.Size() + Vector3(0, 0.5f, 0);
  for (Vector3& normal : solid.Normals) normal = glm::normalize(normal * bounds.Size());
  return solid;
}

}  // namespace plom
