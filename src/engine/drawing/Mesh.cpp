/*
 * Checks mesh data, derives bounds, opacity and a version from it, and builds the basic shapes.
 * The constructor and later changes both go through Mesh::SetData(), which validates the data
 * before it stores anything. The shapes are assembled in a MeshData from squares and surfaces of
 * revolution. Each is built at the first request and then shared, so changing one through its
 * pointer changes it for all users.
 */
#include "Mesh.h"

#include <atomic>
#include <numbers>
#include <stdexcept>

namespace plom {
namespace {

constexpr float PI = std::numbers::pi_v<float>;

// Ids and versions come from this one counter. It is atomic, so meshes created on several threads
// get different numbers, and the first number is 1.
std::uint64_t NextUniqueNumber() {
  static std::atomic<std::uint64_t> lastNumber = 0;
  return ++lastNumber;
}

void ThrowIfInvalid(const MeshData& data) {
  const std::size_t vertexCount = data.Positions.size();
  // For 4 positions, a list of 0 or 4 values passes and one of 3 does not.
  const auto hasValidLength = [vertexCount](const auto& values) {
    return values.empty() || values.size() == vertexCount;
  };
  if (!hasValidLength(data.Normals) || !hasValidLength(data.Uv0) || !hasValidLength(data.Colours))
    throw std::invalid_argument("A mesh needs as many normals, texture coordinates and colours as positions, or none.");
  for (const Submesh& submesh : data.Submeshes)
    for (const std::uint32_t index : submesh.Indices)
      if (index >= vertexCount) throw std::invalid_argument("A mesh index refers to a position that does not exist.");
}

Bounds BoundsOf(const MeshData& data) {
  if (data.Positions.empty()) return {};
  // Starts at the first position instead of an empty box at the origin, which would stretch the
  // bounds of a mesh that lies elsewhere.
  Bounds bounds{data.Positions.front(), data.Positions.front()};
  for (const Vector3& position : data.Positions) bounds.Include(position);
  return bounds;
}

// Adds a square whose sides are `right` and `up`. Its vertices are clockwise as seen from the front.
void AddSquare(MeshData& data, const Vector3& centre, const Vector3& right, const Vector3& up) {
  const auto firstVertex = static_cast<std::uint32_t>(data.Positions.size());
  // The order of the factors matters: with `right` along x and `up` along y, the normal is -z, the
  // side from which the vertices are clockwise.
  const Vector3 normal = glm::normalize(glm::cross(up, right));
  for (const Vector2 corner : {Vector2(0, 0), Vector2(0, 1), Vector2(1, 1), Vector2(1, 0)}) {
    data.Positions.push_back(centre + right * (corner.x - 0.5f) + up * (corner.y - 0.5f));
    data.Normals.push_back(normal);
    data.Uv0.emplace_back(corner, 0, 0);
  }
  // Both triangles share the diagonal from corner 0 to corner 2. A second square in the same data
  // starts at vertex 4 and adds 4, 5, 6, 4, 6, 7.
  for (const std::uint32_t index : {0u, 1u, 2u, 0u, 2u, 3u}) data.Indices().push_back(firstVertex + index);
}

MeshPtr MakeCube() {
  MeshData data;
  // In each row, the cross product of `up` and `right` must be the outward direction, or the face
  // would point inwards. Faces share no vertices, so the cube has 24 of them and its edges look
  // sharp.
  for (const auto& [outwards, right, up] :
       {std::array{-FORWARD, RIGHT, UP}, std::array{FORWARD, -RIGHT, UP}, std::array{RIGHT, FORWARD, UP},
        std::array{-RIGHT, -FORWARD, UP}, std::array{UP, RIGHT, FORWARD}, std::array{-UP, RIGHT, -FORWARD}})
    AddSquare(data, outwards / 2.0f, right, up);
  return std::make_shared<Mesh>(std::move(data));
}

// A circle round the y axis. Two or more of them make a surface of revolution.
struct Ring {
  float Radius, Height;
  Vector2 Normal;  // x outwards, y up
};

// Needs at least two rings, since the texture's v is divided by their number minus 1. Their order
// decides which side is visible: from bottom to top for a wall, from the centre outwards for a
// bottom, and from the edge inwards for a top.
void AddSurfaceOfRevolution(MeshData& data, const std::vector<Ring>& rings, int sides) {
  const auto firstVertex = static_cast<std::uint32_t>(data.Positions.size());
  // Each ring repeats its first position at the end, with u = 1 instead of 0. Otherwise the last
  // strip would run backwards through the whole texture.
  for (std::size_t r = 0; r < rings.size(); ++r)
    for (int side = 0; side <= sides; ++side) {
      const float angle = 2 * PI * static_cast<float>(side) / static_cast<float>(sides);
      const Vector3 outwards(std::sin(angle), 0, std::cos(angle));
      const auto& [radius, height, normal] = rings[r];
      data.Positions.push_back(outwards * radius + UP * height);
      data.Normals.push_back(glm::normalize(outwards * normal.x + UP * normal.y));
      data.Uv0.emplace_back(static_cast<float>(side) / static_cast<float>(sides),
                            static_cast<float>(r) / static_cast<float>(rings.size() - 1), 0, 0);
    }
  const auto verticesPerRing = static_cast<std::uint32_t>(sides) + 1;
  for (std::uint32_t r = 0; r + 1 < rings.size(); ++r)
    for (std::uint32_t side = 0; side + 1 < verticesPerRing; ++side) {
      // Seen from outside, the vertices of a ring run from right to left, so this vertex is the lower right corner.
      const std::uint32_t lowerRight = firstVertex + r * verticesPerRing + side;
      // With 24 sides, a ring has 25 vertices, and the first strip starts with 1, 26, 25 and 1,
      // 25, 0. Where a ring has radius 0, one of the two triangles has no area.
      for (const std::uint32_t index : {lowerRight + 1, lowerRight + verticesPerRing + 1, lowerRight + verticesPerRing,
                                        lowerRight + 1, lowerRight + verticesPerRing, lowerRight})
        data.Indices().push_back(index);
    }
}

MeshPtr MakeSphere() {
  constexpr int RINGS = 12, SIDES = 24;
  std::vector<Ring> rings;
  for (int i = 0; i <= RINGS; ++i) {
    // Runs from -90 to 90 degrees: ring 0 is the lower pole with radius 0 and height -0.5, and
    // ring 6 is the equator with radius 0.5 and height 0.
    const float angle = PI * (static_cast<float>(i) / RINGS - 0.5f);
    rings.push_back({0.5f * std::cos(angle), 0.5f * std::sin(angle), {std::cos(angle), std::sin(angle)}});
  }
  MeshData data;
  AddSurfaceOfRevolution(data, rings, SIDES);
  return std::make_shared<Mesh>(std::move(data));
}

MeshPtr MakeCylinder() {
  constexpr int SIDES = 24;
  MeshData data;
  // Bottom, wall and top are separate surfaces. Their vertices coincide at the edges but have
  // different normals, which keeps the edges sharp.
  AddSurfaceOfRevolution(data, {{0, -0.5f, {0, -1}}, {0.5f, -0.5f, {0, -1}}}, SIDES);
  AddSurfaceOfRevolution(data, {{0.5f, -0.5f, {1, 0}}, {0.5f, 0.5f, {1, 0}}}, SIDES);
  AddSurfaceOfRevolution(data, {{0.5f, 0.5f, {0, 1}}, {0, 0.5f, {0, 1}}}, SIDES);
  return std::make_shared<Mesh>(std::move(data));
}

MeshPtr MakeSquare(const Vector3& right, const Vector3& up) {
  MeshData data;
  AddSquare(data, Vector3(0), right, up);
  return std::make_shared<Mesh>(std::move(data));
}

}  // namespace

// Replaces existing normals. Indices are not checked here, so they must already refer to existing
// positions.
void MeshData::RecalculateNormals() {
  Normals.assign(Positions.size(), Vector3(0));
  for (const Submesh& submesh : Submeshes) {
    if (submesh.Topology != MeshTopology::Triangles) continue;
    for (std::size_t i = 0; i + 2 < submesh.Indices.size(); i += 3) {
      const auto a = submesh.Indices[i], b = submesh.Indices[i + 1], c = submesh.Indices[i + 2];
      // The length of this product is twice the triangle's area. Adding it without normalizing
      // lets large triangles influence a shared vertex more than small ones.
      const Vector3 normal = glm::cross(Positions[b] - Positions[a], Positions[c] - Positions[a]);
      for (const auto index : {a, b, c}) Normals[index] += normal;
    }
  }
  // The sum is zero for vertices without a triangle or whose triangles cancel out. Normalizing it
  // would divide by zero, so these get UP.
  for (Vector3& normal : Normals) normal = glm::dot(normal, normal) > 0 ? glm::normalize(normal) : UP;
}

Mesh::Mesh(MeshData data) : _uniqueId(NextUniqueNumber()) { SetData(std::move(data)); }
Mesh::~Mesh() = default;

void Mesh::SetData(MeshData data) {
  // Comes first, so that after an exception the mesh still has its old data, bounds and version.
  ThrowIfInvalid(data);
  _data = std::move(data);
  _bounds = BoundsOf(_data);
  // A mesh without colours counts as opaque, because the condition holds for an empty list.
  _isOpaque =
      std::all_of(_data.Colours.begin(), _data.Colours.end(), [](const Colour& colour) { return colour.A >= 1; });
  _version = static_cast<std::uint32_t>(NextUniqueNumber());
  // The constructor's call is not counted, since a new mesh is not watched yet.
  if (_isWatched) ++_watchedMeshChangeCount;
}

MeshPtr CubeMesh() {
  static const MeshPtr mesh = MakeCube();
  return mesh;
}
MeshPtr SphereMesh() {
  static const MeshPtr mesh = MakeSphere();
  return mesh;
}
MeshPtr CylinderMesh() {
  static const MeshPtr mesh = MakeCylinder();
  return mesh;
}
MeshPtr QuadMesh() {
  static const MeshPtr mesh = MakeSquare(RIGHT, UP);
  return mesh;
}
// The same square as the quad, but with FORWARD as its upper direction, so it lies flat and its
// normal is UP.
MeshPtr PlaneMesh() {
  static const MeshPtr mesh = MakeSquare(RIGHT, FORWARD);
  return mesh;
}

}  // namespace plom
