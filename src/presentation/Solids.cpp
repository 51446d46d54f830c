/*
 * Creates solids as loose triangles, which CreateShadedMesh turns into a mesh with normals.
 * SolidFromRings joins neighbouring rings by triangles, and CreateConvexHull looks for the planes
 * that have all points on one side. The order of a triangle's vertices decides where its normal
 * points, so both functions take care to list them so that normals point outwards. FitIntoUnitBox
 * works on a finished mesh and corrects its normals too.
 */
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
  // Not normalized: the length is twice the area of the face. Thus large faces have more weight in
  // a smoothed normal, and a length near 0 reveals a face without area.
  Vector3 Normal() const { return glm::cross(Vertices[1] - Vertices[0], Vertices[2] - Vertices[0]); }
};

// Sorts positions as keys of a std::map. Adjacent faces share keys, as their common vertices have exactly equal
// positions.
struct PositionOrder {
  bool operator()(const Vector3& a, const Vector3& b) const {
    return std::tie(a.x, a.y, a.z) < std::tie(b.x, b.y, b.z);
  }
};

// Creates a mesh in which each face has its own vertices and normals. Thus edges look sharp, and round surfaces smooth.
MeshData CreateShadedMesh(std::vector<Face> faces) {
  // A ring with a radius of 0 yields triangles whose corners coincide. They have no direction, so
  // they would spoil the angles and normals below.
  std::erase_if(faces, [](const Face& face) { return glm::length(face.Normal()) < 1e-9f; });
  std::map<Vector3, std::vector<Vector3>, PositionOrder> normalsAt;
  for (const Face& face : faces)
    for (const Vector3& vertex : face.Vertices) normalsAt[vertex].push_back(face.Normal());
  MeshData mesh;
  for (const Face& face : faces)
    for (std::size_t vertex = 0; vertex < face.Vertices.size(); ++vertex) {
      Vector3 normal(0);
      // In a prism with 12 corners, adjacent sides differ by 30 degrees and are blended. The sides
      // of a cube differ by 90 degrees and stay sharp. The face's own normal is in the list too,
      // so the sum is not zero.
      for (const Vector3& otherNormal : normalsAt[face.Vertices[vertex]])
        if (AngleBetween(face.Normal(), otherNormal) < MAX_SMOOTH_ANGLE) normal += otherNormal;
      mesh.Indices().push_back(static_cast<std::uint32_t>(mesh.Positions.size()));
      mesh.Positions.push_back(face.Vertices[vertex]);
      mesh.Normals.push_back(glm::normalize(normal));
      mesh.Uv0.emplace_back(face.Uvs[vertex], 0, 0);
    }
  return mesh;
}

Vector3 RingCornerPosition(const SolidRing& ring, int corner, int cornerCount) {
  const bool isSquare = cornerCount == 4;
  // The remainder gives the corner after the last one exactly the position of corner 0. An angle
  // of a full turn would give slightly different floats, and PositionOrder would treat them as two
  // places. The added 0.5 turns a square by 45 degrees, so that its sides are parallel to the
  // axes.
  const float angle = (static_cast<float>(corner % cornerCount) + (isSquare ? 0.5f : 0)) /
                      static_cast<float>(cornerCount) * 2 * std::numbers::pi_v<float>;
  // The corners of a square are farther out than its sides. With a radius of 1, corner 0 is at x =
  // 1, z = 1.
  const float distanceFromCentre = ring.Radius * (isSquare ? std::numbers::sqrt2_v<float> : 1);
  return {ring.OffsetX + std::sin(angle) * distanceFromCentre, ring.Y, std::cos(angle) * distanceFromCentre};
}

}  // namespace

MeshData SolidFromRings(const std::vector<SolidRing>& rings, int cornerCount) {
  std::vector<Face> faces;
  const auto addCap = [&](const SolidRing& ring, bool isTopCap) {
    const Vector3 centre(ring.OffsetX, ring.Y, 0);
    for (int i = 0; i < cornerCount; ++i) {
      const Vector3 a = RingCornerPosition(ring, i, cornerCount), b = RingCornerPosition(ring, i + 1, cornerCount);
      // The texture is projected from above, so a cap 1 m wide round the axis covers it once.
      const auto uvAt = [](const Vector3& position) { return Vector2(position.x, position.z) + 0.5f; };
      // The corners run from +z towards +x, so centre, a, b has a normal that points up. The
      // bottom cap swaps a and b to point down.
      faces.push_back(isTopCap ? Face{{centre, a, b}, {uvAt(centre), uvAt(a), uvAt(b)}}
                               : Face{{centre, b, a}, {uvAt(centre), uvAt(b), uvAt(a)}});
    }
  };
  // Needs at least one ring, as front and back are undefined for an empty list.
  addCap(rings.front(), false);
  for (std::size_t ringIndex = 0; ringIndex + 1 < rings.size(); ++ringIndex)
    for (int i = 0; i < cornerCount; ++i) {
      const Vector3 a = RingCornerPosition(rings[ringIndex], i, cornerCount),
                    b = RingCornerPosition(rings[ringIndex], i + 1, cornerCount);
      const Vector3 c = RingCornerPosition(rings[ringIndex + 1], i, cornerCount),
                    d = RingCornerPosition(rings[ringIndex + 1], i + 1, cornerCount);
      // rightU is computed without a remainder, so with four corners the last side runs from 0.75
      // to 1 and not back to 0. The v coordinate is the height in metres.
      const float leftU = static_cast<float>(i) / static_cast<float>(cornerCount),
                  rightU = static_cast<float>(i + 1) / static_cast<float>(cornerCount);
      // Two triangles with the common edge b-c form a side. Their normals point outwards only if
      // the rings are ordered from bottom to top.
      faces.push_back({{a, b, c}, {Vector2(leftU, a.y), {rightU, b.y}, {leftU, c.y}}});
      faces.push_back({{c, b, d}, {Vector2(leftU, c.y), {rightU, b.y}, {rightU, d.y}}});
    }
  addCap(rings.back(), true);
  return CreateShadedMesh(std::move(faces));
}

MeshData CreateConvexHull(const std::vector<Vector3>& points) {
  constexpr float TOLERANCE = 1e-4f;
  std::vector<Face> faces;
  std::vector<Vector3> addedSideNormals;  // outward normals of the sides that were added to faces
  // Tries each set of three points and compares its plane with all points, so the time grows with
  // the fourth power of their number. This suits small sets.
  for (std::size_t i = 0; i < points.size(); ++i)
    for (std::size_t j = i + 1; j < points.size(); ++j)
      for (std::size_t k = j + 1; k < points.size(); ++k) {
        const Vector3 crossProduct = glm::cross(points[j] - points[i], points[k] - points[i]);
        // Three points on a line, or nearly so, do not define a plane.
        if (glm::length(crossProduct) < TOLERANCE) continue;
        Vector3 normal = glm::normalize(crossProduct);
        // Captures normal by reference, so the second test below uses the reversed normal.
        const auto isBehindPlane = [&](const Vector3& point) {
          return glm::dot(point - points[i], normal) < TOLERANCE;
        };
        if (!std::all_of(points.begin(), points.end(), isBehindPlane)) {
          normal = -normal;
          // There are points on both sides of the plane, so it cuts through the solid and is not a
          // side.
          if (!std::all_of(points.begin(), points.end(), isBehindPlane)) continue;
        }
        // A side with more than three corners is found several times, a square one by four sets of
        // points. Normals less than about 0.8 degrees apart count as the same side.
        if (std::any_of(addedSideNormals.begin(), addedSideNormals.end(),
                        [&](const Vector3& addedSideNormal) { return glm::dot(addedSideNormal, normal) > 0.9999f; }))
          continue;
        addedSideNormals.push_back(normal);

        std::vector<Vector3> sideVertices;
        std::copy_if(points.begin(), points.end(), std::back_inserter(sideVertices),
                     [&](const Vector3& point) { return std::abs(glm::dot(point - points[i], normal)) < TOLERANCE; });
        const Vector3 firstVertex = sideVertices.front();
        const Vector3 centre = std::accumulate(sideVertices.begin(), sideVertices.end(), Vector3(0)) /
                               static_cast<float>(sideVertices.size());
        // Sorts the corners by their angle round the centre, so that neighbours in the list are
        // neighbours on the outline.
        std::sort(sideVertices.begin(), sideVertices.end(), [&](const Vector3& a, const Vector3& b) {
          return SignedAngle(firstVertex - centre, a - centre, normal) <
                 SignedAngle(firstVertex - centre, b - centre, normal);
        });
        // Forms a fan of triangles round the centre. The remainder joins the last corner to the
        // first.
        for (std::size_t corner = 0; corner < sideVertices.size(); ++corner)
          faces.push_back({{centre, sideVertices[corner], sideVertices[(corner + 1) % sideVertices.size()]}, {}});
      }
  return CreateShadedMesh(std::move(faces));
}

MeshData FitIntoUnitBox(MeshData solid) {
  // The solid needs an extent on all three axes, as its positions are divided by the size. A solid
  // from y = 1 to y = 3 has its top at (3 - 2) / 2 + 0.5 = 1 and its bottom at 0.
  const Bounds bounds = Mesh(solid).LocalBounds();
  for (Vector3& position : solid.Positions)
    position = (position - bounds.Centre()) / bounds.Size() + Vector3(0, 0.5f, 0);
  // Positions are divided by the size, so normals have to be multiplied by it to stay
  // perpendicular to the faces.
  for (Vector3& normal : solid.Normals) normal = glm::normalize(normal * bounds.Size());
  return solid;
}

}  // namespace plom
