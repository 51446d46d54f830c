#include "MeshTree.h"

#include <map>

namespace plom {
namespace {

// Returns the distance along the ray to the front of a triangle, or a negative number if the ray misses it. Two
// triangles with a common edge compute the same numbers for it, with opposite signs. So a ray through the edge hits one
// of them.
double DistanceToFront(const std::array<Vector3, 3>& vertices, const glm::dvec3& origin, const glm::dvec3& direction) {
  constexpr double NO_HIT = -1;
  const glm::dvec3 a = glm::dvec3(vertices[0]) - origin;
  const glm::dvec3 b = glm::dvec3(vertices[1]) - origin;
  const glm::dvec3 c = glm::dvec3(vertices[2]) - origin;
  if (glm::dot(direction, glm::cross(c, b)) < 0) return NO_HIT;
  if (glm::dot(direction, glm::cross(a, c)) < 0) return NO_HIT;
  if (glm::dot(direction, glm::cross(b, a)) < 0) return NO_HIT;
  const glm::dvec3 inwardNormal = glm::cross(c - a, b - a);
  const double slope = glm::dot(direction, inwardNormal);
  return slope > 0 ? glm::dot(a, inwardNormal) / slope : NO_HIT;
}

// Separating axis test for a triangle and a box with its centre at the origin.
bool TriangleOverlapsBox(const std::array<Vector3, 3>& vertices, const Vector3& half) {
  const auto isSeparatedBy = [&](const Vector3& axis) {
    const float extent = glm::dot(glm::abs(axis), half);
    const float a = glm::dot(vertices[0], axis), b = glm::dot(vertices[1], axis), c = glm::dot(vertices[2], axis);
    return std::min({a, b, c}) > extent || std::max({a, b, c}) < -extent;
  };
  const std::array<Vector3, 3> edges{vertices[1] - vertices[0], vertices[2] - vertices[1], vertices[0] - vertices[2]};
  if (isSeparatedBy(glm::cross(edges[0], edges[1]))) return false;
  for (const Vector3& axis : {RIGHT, UP, FORWARD}) {
    if (isSeparatedBy(axis)) return false;
    for (const Vector3& edge : edges)
      if (isSeparatedBy(glm::cross(axis, edge))) return false;
  }
  return true;
}

// The deleter of a mesh that was created together with its tree. It owns the tree.
struct DeleterWithTree {
  std::shared_ptr<const MeshTree> Tree;
  void operator()(Mesh* mesh) {
    Tree.reset();  // its weak_ptr to the mesh keeps this deleter, and so the tree, in memory
    delete mesh;
  }
};

}  // namespace

MeshTree::MeshTree(const MeshPtr& mesh) : _mesh(mesh), _version(mesh->Version()) {
  constexpr std::size_t MAX_RUNS = 16384;  // groups of triangles; sorting more would take longer than a frame
  const MeshData& data = mesh->Data();
  _positions = data.Positions.data();
  std::size_t count = 0;
  for (const Submesh& submesh : data.Submeshes)
    if (submesh.Topology == MeshTopology::Triangles) count += submesh.Indices.size() / 3;
  const std::size_t trianglesPerRun = count / MAX_RUNS + 1;

  std::vector<TriangleRun> runs;
  std::vector<Bounds> boxes;
  runs.reserve(count / trianglesPerRun + data.Submeshes.size());
  boxes.reserve(runs.capacity());
  int firstTriangle = 0;
  std::uint32_t submeshBit = 0;
  for (const Submesh& submesh : data.Submeshes) {
    // Each submesh has a bit of its own, but submesh 31 and all after it share the last one.
    submeshBit = submeshBit == 0 ? 1 : std::max(submeshBit << 1, submeshBit);
    if (submesh.Topology != MeshTopology::Triangles) continue;
    const std::size_t triangles = submesh.Indices.size() / 3;
    for (std::size_t start = 0; start < triangles; start += trianglesPerRun) {
      const auto runLength = static_cast<int>(std::min(trianglesPerRun, triangles - start));
      const TriangleRun& run =
          runs.emplace_back(submesh.Indices.data() + 3 * start, firstTriangle, runLength, submeshBit);
      firstTriangle += runLength;
      Bounds& box = boxes.emplace_back(_positions[run.Indices[0]], _positions[run.Indices[0]]);
      for (int i = 1; i < 3 * runLength; ++i) box.Include(_positions[run.Indices[i]]);
    }
  }
  _triangleRuns.reserve(runs.size());
  for (const std::uint32_t index : _tree.Build(boxes)) _triangleRuns.push_back(runs[index]);
}

std::array<Vector3, 3> MeshTree::VerticesOf(const TriangleRun& run, int triangle) const {
  const std::uint32_t* indices = run.Indices + 3 * static_cast<std::ptrdiff_t>(triangle);
  return {_positions[indices[0]], _positions[indices[1]], _positions[indices[2]]};
}

bool MeshTree::IsUpToDateFor(const MeshPtr& mesh) const {
  return _version == mesh->Version() && !_mesh.owner_before(mesh) && !mesh.owner_before(_mesh);
}

std::optional<Collider::LocalHit> MeshTree::Hit(const Vector3& origin, const Vector3& direction, float maximum,
                                                std::uint32_t twoSidedSubmeshes) const {
  const TriangleRun* nearestRun = nullptr;
  int triangleInRun = 0;
  float limit = maximum;
  _tree.VisitAlongRay(BoxRay(origin, direction), limit, [&](std::uint32_t index) {
    const TriangleRun& run = _triangleRuns[index];
    const bool isTwoSided = twoSidedSubmeshes & run.SubmeshBit;
    for (int i = 0; i < run.Count; ++i) {
      const std::array<Vector3, 3> vertices = VerticesOf(run, i);
      double distance = DistanceToFront(vertices, origin, direction);
      if (isTwoSided && distance < 0)
        distance = DistanceToFront({vertices[0], vertices[2], vertices[1]}, origin, direction);
      if (!(distance >= 0 && distance <= limit)) continue;
      limit = static_cast<float>(distance);
      nearestRun = &run;
      triangleInRun = i;
    }
  });
  if (!nearestRun) return {};
  const auto [a, b, c] = VerticesOf(*nearestRun, triangleInRun);
  const Vector3 outwardNormal = glm::cross(b - a, c - a);
  return Collider::LocalHit{limit, glm::dot(outwardNormal, direction) > 0 ? -outwardNormal : outwardNormal,
                            nearestRun->First + triangleInRun};
}

bool MeshTree::Overlaps(const Matrix4& toBox, const Vector3& halfSize) const {
  const Bounds box{-halfSize, halfSize};
  const auto hasOverlap = [&](std::uint32_t index) {
    for (int i = 0; i < _triangleRuns[index].Count; ++i) {
      std::array<Vector3, 3> vertices = VerticesOf(_triangleRuns[index], i);
      for (Vector3& vertex : vertices) vertex = Vector3(toBox * Vector4(vertex, 1));
      if (TriangleOverlapsBox(vertices, halfSize)) return true;
    }
    return false;
  };
  return _tree.VisitUntil([&](const Bounds& node) { return node.Transformed(toBox).Intersects(box); }, hasOverlap);
}

MeshPtr MeshTree::WithTree(MeshData data) {
  MeshPtr mesh(new Mesh(std::move(data)), DeleterWithTree{});
  std::get_deleter<DeleterWithTree>(mesh)->Tree = std::make_shared<MeshTree>(mesh);
  return mesh;
}

std::shared_ptr<const MeshTree> MeshTree::Of(const MeshPtr& mesh) {
  const auto* deleter = std::get_deleter<DeleterWithTree>(mesh);
  if (deleter && deleter->Tree->IsUpToDateFor(mesh)) return deleter->Tree;
  static std::map<std::weak_ptr<Mesh>, std::weak_ptr<const MeshTree>, std::owner_less<>> trees;
  static std::size_t sizeBeforeCleanup = 256;
  if (trees.size() > sizeBeforeCleanup) {
    std::erase_if(trees, [](const auto& item) { return item.second.expired(); });
    sizeBeforeCleanup = std::max(sizeBeforeCleanup, 2 * trees.size());
  }
  std::weak_ptr<const MeshTree>& cached = trees[mesh];
  std::shared_ptr<const MeshTree> tree = cached.lock();
  if (!tree || !tree->IsUpToDateFor(mesh)) cached = tree = std::make_shared<MeshTree>(mesh);
  return tree;
}

}  // namespace plom
