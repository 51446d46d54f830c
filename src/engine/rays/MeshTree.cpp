/*
 * Finds ray hits and box overlaps with the triangles of a mesh. The constructor groups triangles
 * into runs and builds a BoxTree over their boxes; queries use that tree to choose runs and then
 * test each triangle exactly. The runs point into the mesh data, so a tree is valid only for one
 * mesh at one version. Of() shares trees through a cache, while CreateMeshWithTree() stores the
 * tree in the deleter of the mesh.
 */
#include "MeshTree.h"

#include <map>

namespace plom {
namespace {

// Returns the distance along the ray to the front of a triangle, or a negative number if the ray misses the front. For
// a common edge, two triangles compute the same number with opposite signs. So a ray exactly through the edge hits at
// least one of the two triangles.
double DistanceToFrontFace(const std::array<Vector3, 3>& vertices, const glm::dvec3& origin,
                           const glm::dvec3& direction) {
  constexpr double NO_HIT = -1;
  const glm::dvec3 a = glm::dvec3(vertices[0]) - origin;
  const glm::dvec3 b = glm::dvec3(vertices[1]) - origin;
  const glm::dvec3 c = glm::dvec3(vertices[2]) - origin;
  // A result of 0 passes, so a ray through an edge is not rejected. Example: origin 0, direction
  // (0,0,1), a=(-1,-1,5), b=(-1,3,5), c=(3,-1,5) give 8, 4 and 4 in these tests. Then inwardNormal
  // is (0,0,16) and the distance is 80/16 = 5. With direction (0,0,2) it is 80/32 = 2.5, so
  // distances count in lengths of the direction.
  if (glm::dot(direction, glm::cross(c, b)) < 0) return NO_HIT;
  if (glm::dot(direction, glm::cross(a, c)) < 0) return NO_HIT;
  if (glm::dot(direction, glm::cross(b, a)) < 0) return NO_HIT;
  const glm::dvec3 inwardNormal = glm::cross(c - a, b - a);
  const double directionAlongNormal = glm::dot(direction, inwardNormal);
  return directionAlongNormal > 0 ? glm::dot(a, inwardNormal) / directionAlongNormal : NO_HIT;
}

// Separating axis test for a triangle and a box with its centre at the origin.
bool TriangleOverlapsBox(const std::array<Vector3, 3>& vertices, const Vector3& halfSize) {
  const auto isSeparatedBy = [&](const Vector3& axis) {
    // The box covers -boxExtent to boxExtent on the axis. The axis needs no normalising, because
    // both sides scale alike. An axis of 0, from parallel edges, separates nothing.
    const float boxExtent = glm::dot(glm::abs(axis), halfSize);
    const float a = glm::dot(vertices[0], axis), b = glm::dot(vertices[1], axis), c = glm::dot(vertices[2], axis);
    return std::min({a, b, c}) > boxExtent || std::max({a, b, c}) < -boxExtent;
  };
  const std::array<Vector3, 3> edges{vertices[1] - vertices[0], vertices[2] - vertices[1], vertices[0] - vertices[2]};
  // The 13 possible axes are the triangle normal, the 3 box axes and the 9 cross products of box
  // axes and edges.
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
    Tree.reset();  // breaks a cycle: the tree has a weak_ptr to the mesh, which keeps this deleter in memory
    delete mesh;
  }
};

}  // namespace

MeshTree::MeshTree(const MeshPtr& mesh) : _mesh(mesh), _meshVersion(mesh->Version()) {
  constexpr std::size_t MAX_TRIANGLE_RUNS = 16384;  // building a tree of more runs would take longer than a frame
  const MeshData& meshData = mesh->Data();
  _vertexPositions = meshData.Positions.data();
  std::size_t triangleCount = 0;
  for (const Submesh& submesh : meshData.Submeshes)
    if (submesh.Topology == MeshTopology::Triangles) triangleCount += submesh.Indices.size() / 3;
  // Example: 100000 triangles give 100000 / 16384 + 1 = 7 per run, so 14286 runs in a single
  // submesh.
  const std::size_t trianglesPerRun = triangleCount / MAX_TRIANGLE_RUNS + 1;

  std::vector<TriangleRun> unsortedRuns;
  std::vector<Bounds> boxes;
  unsortedRuns.reserve(triangleCount / trianglesPerRun + meshData.Submeshes.size());
  boxes.reserve(unsortedRuns.capacity());
  int firstTriangle = 0;
  std::uint32_t submeshBit = 0;
  for (const Submesh& submesh : meshData.Submeshes) {
    // Each submesh has its own bit, but submesh 31 and all later submeshes share the last bit.
    submeshBit = submeshBit == 0 ? 1 : std::max(submeshBit << 1, submeshBit);
    // Skipped only after the bit has advanced, so that the bits still match the submesh indices.
    if (submesh.Topology != MeshTopology::Triangles) continue;
    const std::size_t submeshTriangleCount = submesh.Indices.size() / 3;
    for (std::size_t runStart = 0; runStart < submeshTriangleCount; runStart += trianglesPerRun) {
      const auto runLength = static_cast<int>(std::min(trianglesPerRun, submeshTriangleCount - runStart));
      const TriangleRun& run =
          unsortedRuns.emplace_back(submesh.Indices.data() + 3 * runStart, firstTriangle, runLength, submeshBit);
      firstTriangle += runLength;
      // Starts at the first vertex, because an empty start box at 0 would wrongly include the
      // origin.
      Bounds& runBounds = boxes.emplace_back(_vertexPositions[run.Indices[0]], _vertexPositions[run.Indices[0]]);
      for (int i = 1; i < 3 * runLength; ++i) runBounds.Include(_vertexPositions[run.Indices[i]]);
    }
  }
  _triangleRuns.reserve(unsortedRuns.size());
  // Stores the runs in the order that Build() returns, so that the indices from tree visits apply
  // directly to _triangleRuns.
  for (const std::uint32_t runIndex : _boxTree.Build(boxes)) _triangleRuns.push_back(unsortedRuns[runIndex]);
}

std::array<Vector3, 3> MeshTree::VerticesOf(const TriangleRun& run, int triangleInRun) const {
  const std::uint32_t* indices = run.Indices + 3 * static_cast<std::ptrdiff_t>(triangleInRun);
  return {_vertexPositions[indices[0]], _vertexPositions[indices[1]], _vertexPositions[indices[2]]};
}

bool MeshTree::IsUpToDateFor(const MeshPtr& mesh) const {
  // Neither owner comes before the other only if both pointers share one control block. This tells
  // a new mesh from a deleted one even at the same address.
  return _meshVersion == mesh->Version() && !_mesh.owner_before(mesh) && !mesh.owner_before(_mesh);
}

std::optional<Collider::LocalHit> MeshTree::FindHit(const Vector3& origin, const Vector3& direction, float maximum,
                                                    std::uint32_t twoSidedSubmeshBits) const {
  const TriangleRun* nearestRun = nullptr;
  int nearestTriangleInRun = 0;
  float distanceLimit = maximum;
  _boxTree.VisitAlongRay(BoxRay(origin, direction), distanceLimit, [&](std::uint32_t runIndex) {
    const TriangleRun& run = _triangleRuns[runIndex];
    const bool isTwoSided = twoSidedSubmeshBits & run.SubmeshBit;
    for (int i = 0; i < run.TriangleCount; ++i) {
      const std::array<Vector3, 3> vertices = VerticesOf(run, i);
      double distance = DistanceToFrontFace(vertices, origin, direction);
      // Swapping two vertices turns the triangle round, so its back is tested as a front.
      if (isTwoSided && distance < 0)
        distance = DistanceToFrontFace({vertices[0], vertices[2], vertices[1]}, origin, direction);
      if (!(distance >= 0 && distance <= distanceLimit)) continue;
      // The tree visit refers to this variable, so lowering it also skips boxes beyond the nearest
      // hit so far.
      distanceLimit = static_cast<float>(distance);
      nearestRun = &run;
      nearestTriangleInRun = i;
    }
  });
  if (!nearestRun) return {};
  const auto [a, b, c] = VerticesOf(*nearestRun, nearestTriangleInRun);
  const Vector3 outwardNormal = glm::cross(b - a, c - a);
  // Turns the normal against the ray after a hit on a back face. Its length is not 1;
  // LocalFrame::NormalToWorld() normalises it.
  return Collider::LocalHit{distanceLimit, glm::dot(outwardNormal, direction) > 0 ? -outwardNormal : outwardNormal,
                            nearestRun->FirstTriangle + nearestTriangleInRun};
}

bool MeshTree::Overlaps(const Matrix4& meshToBox, const Vector3& halfSize) const {
  const Bounds box{-halfSize, halfSize};
  const auto hasOverlappingTriangle = [&](std::uint32_t runIndex) {
    for (int i = 0; i < _triangleRuns[runIndex].TriangleCount; ++i) {
      std::array<Vector3, 3> vertices = VerticesOf(_triangleRuns[runIndex], i);
      for (Vector3& vertex : vertices) vertex = Vector3(meshToBox * Vector4(vertex, 1));
      if (TriangleOverlapsBox(vertices, halfSize)) return true;
    }
    return false;
  };
  return _boxTree.VisitUntilTrue([&](const Bounds& nodeBox) { return nodeBox.Transformed(meshToBox).Intersects(box); },
                                 hasOverlappingTriangle);
}

MeshPtr MeshTree::CreateMeshWithTree(MeshData data) {
  MeshPtr mesh(new Mesh(std::move(data)), DeleterWithTree{});
  // The tree needs a finished MeshPtr, so it is put into the deleter afterwards. Of() is not used
  // here, because it changes a static cache without a lock, and this function may run on any
  // thread.
  std::get_deleter<DeleterWithTree>(mesh)->Tree = std::make_shared<MeshTree>(mesh);
  return mesh;
}

std::shared_ptr<const MeshTree> MeshTree::Of(const MeshPtr& mesh) {
  const auto* deleter = std::get_deleter<DeleterWithTree>(mesh);
  if (deleter && deleter->Tree->IsUpToDateFor(mesh)) return deleter->Tree;
  // Weak pointers on both sides mean that the cache keeps neither meshes nor trees alive; the
  // callers own the trees.
  static std::map<std::weak_ptr<Mesh>, std::weak_ptr<const MeshTree>, std::owner_less<>> cachedTrees;
  static std::size_t cleanupThreshold = 256;
  // Cleans up before the reference below is taken, as erasing could invalidate it. If 200 of 257
  // entries remain, the next cleanup waits for more than 400.
  if (cachedTrees.size() > cleanupThreshold) {
    std::erase_if(cachedTrees, [](const auto& item) { return item.second.expired(); });
    cleanupThreshold = std::max(cleanupThreshold, 2 * cachedTrees.size());
  }
  std::weak_ptr<const MeshTree>& cachedTree = cachedTrees[mesh];
  std::shared_ptr<const MeshTree> tree = cachedTree.lock();
  if (!tree || !tree->IsUpToDateFor(mesh)) cachedTree = tree = std::make_shared<MeshTree>(mesh);
  return tree;
}

}  // namespace plom
