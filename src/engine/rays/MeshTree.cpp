#include "MeshTree.h"

#include <map>

namespace plom {
namespace {

// Where the ray meets the front of a triangle; below 0 for nowhere. Each edge is judged by the same numbers, with the
// signs turned, for the triangles on both of its sides: one of them is met.
double DistanceTo(const std::array<Vector3, 3>& corners, const glm::dvec3& origin, const glm::dvec3& direction) {
  constexpr double NOWHERE = -1;
  const glm::dvec3 a = glm::dvec3(corners[0]) - origin;
  const glm::dvec3 b = glm::dvec3(corners[1]) - origin;
  const glm::dvec3 c = glm::dvec3(corners[2]) - origin;
  if (glm::dot(direction, glm::cross(c, b)) < 0) return NOWHERE;
  if (glm::dot(direction, glm::cross(a, c)) < 0) return NOWHERE;
  if (glm::dot(direction, glm::cross(b, a)) < 0) return NOWHERE;
  const glm::dvec3 inwards = glm::cross(c - a, b - a);
  const double speed = glm::dot(direction, inwards);
  return speed > 0 ? glm::dot(a, inwards) / speed : NOWHERE;
}

// By the axes that could separate a triangle from a box at the origin.
bool TriangleMeetsBox(const std::array<Vector3, 3>& corners, const Vector3& half) {
  const auto isApart = [&](const Vector3& axis) {
    const float reach = glm::dot(glm::abs(axis), half);
    const float a = glm::dot(corners[0], axis), b = glm::dot(corners[1], axis), c = glm::dot(corners[2], axis);
    return std::min({a, b, c}) > reach || std::max({a, b, c}) < -reach;
  };
  const std::array<Vector3, 3> edges{corners[1] - corners[0], corners[2] - corners[1], corners[0] - corners[2]};
  if (isApart(glm::cross(edges[0], edges[1]))) return false;
  for (const Vector3& side : {RIGHT, UP, FORWARD}) {
    if (isApart(side)) return false;
    for (const Vector3& edge : edges)
      if (isApart(glm::cross(side, edge))) return false;
  }
  return true;
}

// Goes with a mesh that has come with its tree.
struct MeshKeeper {
  std::shared_ptr<const MeshTree> Tree;
  void operator()(Mesh* mesh) {
    Tree.reset();  // it knows the mesh, and they would keep each other
    delete mesh;
  }
};

}  // namespace

MeshTree::MeshTree(const MeshPtr& mesh) : _mesh(mesh), _version(mesh->Version()) {
  constexpr std::size_t MOST_RUNS = 16384;  // more would take longer to sort than a frame has
  const MeshData& data = mesh->Data();
  _positions = data.Positions.data();
  std::size_t count = 0;
  for (const Submesh& submesh : data.Submeshes)
    if (submesh.Topology == MeshTopology::Triangles) count += submesh.Indices.size() / 3;
  const std::size_t length = count / MOST_RUNS + 1;

  std::vector<Run> runs;
  std::vector<Bounds> boxes;
  runs.reserve(count / length + data.Submeshes.size());
  boxes.reserve(runs.capacity());
  int first = 0;
  std::uint32_t bit = 0;
  for (const Submesh& submesh : data.Submeshes) {
    bit = bit == 0 ? 1 : std::max(bit << 1, bit);  // the last one stays
    if (submesh.Topology != MeshTopology::Triangles) continue;
    const std::size_t triangles = submesh.Indices.size() / 3;
    for (std::size_t start = 0; start < triangles; start += length) {
      const auto runLength = static_cast<int>(std::min(length, triangles - start));
      const Run& run = runs.emplace_back(submesh.Indices.data() + 3 * start, first, runLength, bit);
      first += runLength;
      Bounds& box = boxes.emplace_back(_positions[run.Indices[0]], _positions[run.Indices[0]]);
      for (int i = 1; i < 3 * runLength; ++i) box.Include(_positions[run.Indices[i]]);
    }
  }
  _runs.reserve(runs.size());
  for (const std::uint32_t index : _tree.Build(boxes)) _runs.push_back(runs[index]);
}

std::array<Vector3, 3> MeshTree::CornersOf(const Run& run, int triangle) const {
  const std::uint32_t* corners = run.Indices + 3 * static_cast<std::ptrdiff_t>(triangle);
  return {_positions[corners[0]], _positions[corners[1]], _positions[corners[2]]};
}

bool MeshTree::Shows(const MeshPtr& mesh) const {
  return _version == mesh->Version() && !_mesh.owner_before(mesh) && !mesh.owner_before(_mesh);
}

std::optional<Collider::LocalHit> MeshTree::Hit(const Vector3& origin, const Vector3& direction, float maximum,
                                                std::uint32_t twoSidedSubmeshes) const {
  const Run* nearest = nullptr;
  int triangle = 0;
  float limit = maximum;
  _tree.Along(BoxRay(origin, direction), limit, [&](std::uint32_t place) {
    const Run& run = _runs[place];
    const bool isTwoSided = twoSidedSubmeshes & run.SubmeshBit;
    for (int i = 0; i < run.Count; ++i) {
      const std::array<Vector3, 3> corners = CornersOf(run, i);
      double distance = DistanceTo(corners, origin, direction);
      if (isTwoSided && distance < 0) distance = DistanceTo({corners[0], corners[2], corners[1]}, origin, direction);
      if (!(distance >= 0 && distance <= limit)) continue;
      limit = static_cast<float>(distance);
      nearest = &run;
      triangle = i;
    }
  });
  if (!nearest) return {};
  const auto [a, b, c] = CornersOf(*nearest, triangle);
  const Vector3 outwards = glm::cross(b - a, c - a);
  return Collider::LocalHit{limit, glm::dot(outwards, direction) > 0 ? -outwards : outwards, nearest->First + triangle};
}

bool MeshTree::Overlaps(const Matrix4& toBox, const Vector3& halfSize) const {
  const Bounds box{-halfSize, halfSize};
  const auto touches = [&](std::uint32_t place) {
    for (int i = 0; i < _runs[place].Count; ++i) {
      std::array<Vector3, 3> corners = CornersOf(_runs[place], i);
      for (Vector3& corner : corners) corner = Vector3(toBox * Vector4(corner, 1));
      if (TriangleMeetsBox(corners, halfSize)) return true;
    }
    return false;
  };
  return _tree.Find([&](const Bounds& node) { return node.Transformed(toBox).Intersects(box); }, touches);
}

MeshPtr MeshTree::WithTree(MeshData data) {
  MeshPtr mesh(new Mesh(std::move(data)), MeshKeeper{});
  std::get_deleter<MeshKeeper>(mesh)->Tree = std::make_shared<MeshTree>(mesh);
  return mesh;
}

std::shared_ptr<const MeshTree> MeshTree::Of(const MeshPtr& mesh) {
  const auto* keeper = std::get_deleter<MeshKeeper>(mesh);
  if (keeper && keeper->Tree->Shows(mesh)) return keeper->Tree;
  static std::map<std::weak_ptr<Mesh>, std::weak_ptr<const MeshTree>, std::owner_less<>> trees;
  static std::size_t roomBeforeTidying = 256;
  if (trees.size() > roomBeforeTidying) {
    std::erase_if(trees, [](const auto& item) { return item.second.expired(); });
    roomBeforeTidying = std::max(roomBeforeTidying, 2 * trees.size());
  }
  std::weak_ptr<const MeshTree>& known = trees[mesh];
  std::shared_ptr<const MeshTree> tree = known.lock();
  if (!tree || !tree->Shows(mesh)) known = tree = std::make_shared<MeshTree>(mesh);
  return tree;
}

}  // namespace plom
