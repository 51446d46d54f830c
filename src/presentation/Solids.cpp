#include "Solids.h"

#include <numbers>
#include <numeric>

#include "Mesh.h"

namespace plom {
namespace {

constexpr float MAX_SMOOTH_ANGLE = 40;  // degrees between two faces that are shaded as one surface

struct Face {
  std::array<Vector3, 3> Vertices;
  std::array<Vector2, 3> Uvs;
  Vector3 Normal() const { return glm::cross(Vertices[1] - Vertices[0], Vertices[2] - Vertices[0]); }
};

// An order for positions, which std::map needs. Adjacent faces have exactly the same positions at their common
// vertices.
struct PositionOrder {
  bool operator()(const Vector3& a, const Vector3& b) const {
    return std::tie(a.x, a.y, a.z) < std::tie(b.x, b.y, b.z);
  }
};

// Creates a mesh in which each face has its own vertices and normals. Thus edges look sharp, and round surfaces smooth.
MeshData CreateShadedMesh(std::vector<Face> faces) {
  std::erase_if(faces, [](const Face& face) { return glm::length(face.Normal()) < 1e-9f; });
  std::map<Vector3, std::vector<Vector3>, PositionOrder> normalsAt;
  for (const Face& face : faces)
    for (const Vector3& vertex : face.Vertices) normalsAt[vertex].push_back(face.Normal());
  MeshData mesh;
  for (const Face& face : faces)
    for (std::size_t vertex = 0; vertex < face.Vertices.size(); ++vertex) {
      Vector3 normal(0);
      for (const Vector3& other : normalsAt[face.Vertices[vertex]])
        if (AngleBetween(face.Normal(), other) < MAX_SMOOTH_ANGLE) normal += other;
      mesh.Indices().push_back(static_cast<std::uint32_t>(mesh.Positions.size()));
      mesh.Positions.push_back(face.Vertices[vertex]);
      mesh.Normals.push_back(glm::normalize(normal));
      mesh.Uv0.emplace_back(face.Uvs[vertex], 0, 0);
    }
  return mesh;
}

Vector3 CornerOf(const SolidRing& ring, int corner, int corners) {
  const bool isSquare = corners == 4;
  const float angle = (static_cast<float>(corner % corners) + (isSquare ? 0.5f : 0)) / static_cast<float>(corners) * 2 *
                      std::numbers::pi_v<float>;
  const float distance = ring.Radius * (isSquare ? std::numbers::sqrt2_v<float> : 1);
  return {ring.OffsetX + std::sin(angle) * distance, ring.Y, std::cos(angle) * distance};
}

}  // namespace

MeshData SolidFromRings(const std::vector<SolidRing>& rings, int corners) {
  std::vector<Face> faces;
  const auto addCap = [&](const SolidRing& ring, bool facesUp) {
    const Vector3 centre(ring.OffsetX, ring.Y, 0);
    for (int i = 0; i < corners; ++i) {
      const Vector3 a = CornerOf(ring, i, corners), b = CornerOf(ring, i + 1, corners);
      const auto uv = [](const Vector3& position) { return Vector2(position.x, position.z) + 0.5f; };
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
  return CreateShadedMesh(std::move(faces));
}

MeshData ConvexSolid(const std::vector<Vector3>& points) {
  constexpr float TOLERANCE = 1e-4f;
  std::vector<Face> faces;
  std::vector<Vector3> finishedNormals;  // normals of the sides for which a face was created
  for (std::size_t i = 0; i < points.size(); ++i)
    for (std::size_t j = i + 1; j < points.size(); ++j)
      for (std::size_t k = j + 1; k < points.size(); ++k) {
        const Vector3 cross = glm::cross(points[j] - points[i], points[k] - points[i]);
        if (glm::length(cross) < TOLERANCE) continue;
        Vector3 normal = glm::normalize(cross);
        const auto isBehind = [&](const Vector3& point) { return glm::dot(point - points[i], normal) < TOLERANCE; };
        if (!std::all_of(points.begin(), points.end(), isBehind)) {
          normal = -normal;
          if (!std::all_of(points.begin(), points.end(), isBehind)) continue;
        }
        if (std::any_of(finishedNormals.begin(), finishedNormals.end(),
                        [&](const Vector3& finishedNormal) { return glm::dot(finishedNormal, normal) > 0.9999f; }))
          continue;
        finishedNormals.push_back(normal);

        std::vector<Vector3> sideVertices;
        std::copy_if(points.begin(), points.end(), std::back_inserter(sideVertices),
                     [&](const Vector3& point) { return std::abs(glm::dot(point - points[i], normal)) < TOLERANCE; });
        const Vector3 first = sideVertices.front();
        const Vector3 centre = std::accumulate(sideVertices.begin(), sideVertices.end(), Vector3(0)) /
                               static_cast<float>(sideVertices.size());
        std::sort(sideVertices.begin(), sideVertices.end(), [&](const Vector3& a, const Vector3& b) {
          return SignedAngle(first - centre, a - centre, normal) < SignedAngle(first - centre, b - centre, normal);
        });
        for (std::size_t corner = 0; corner < sideVertices.size(); ++corner)
          faces.push_back({{centre, sideVertices[corner], sideVertices[(corner + 1) % sideVertices.size()]}, {}});
      }
  return CreateShadedMesh(std::move(faces));
}

MeshData FilledUnitBox(MeshData solid) {
  const Bounds bounds = Mesh(solid).LocalBounds();
  for (Vector3& position : solid.Positions)
    position = (position - bounds.Centre()) / bounds.Size() + Vector3(0, 0.5f, 0);
  for (Vector3& normal : solid.Normals) normal = glm::normalize(normal * bounds.Size());
  return solid;
}

}  // namespace plom
