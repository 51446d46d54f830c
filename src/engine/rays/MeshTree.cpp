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

}  // namespace

MeshTree::MeshTree(const MeshPtr& mesh) : _mesh(mesh), _version(mesh->Version()) {
  const MeshData& data = mesh->Data();
  std::vector<Triangle> triangles;
  std::vector<Bounds> boxes;
  for (const Submesh& submesh : data.Submeshes) {
    if (submesh.Topology != MeshTopology::Triangles) continue;
    for (std::size_t i = 0; i + 2 < submesh.Indices.size(); i += 3) {
      const std::array corners{data.Positions[submesh.Indices[i]], data.Positions[submesh.Indices[i + 1]],
                               data.Positions[submesh.Indices[i + 2]]};
      triangles.push_back({corners, static_cast<int>(triangles.size())});
      Bounds& box = boxes.emplace_back(corners[0], corners[0]);
      box.Include(corners[1]);
      box.Include(corners[2]);
    }
  }
  _triangles.reserve(triangles.size());
  for (const std::uint32_t index : _tree.Build(boxes)) _triangles.push_back(triangles[index]);
}

bool MeshTree::Shows(const MeshPtr& mesh) const {
  return _version == mesh->Version() && !_mesh.owner_before(mesh) && !mesh.owner_before(_mesh);
}

std::optional<Collider::LocalHit> MeshTree::Hit(const Vector3& origin, const Vector3& direction, float maximum) const {
  const Triangle* nearest = nullptr;
  float limit = maximum;
  _tree.Along(BoxRay(origin, direction), limit, [&](std::uint32_t place) {
    const double distance = DistanceTo(_triangles[place].Corners, origin, direction);
    if (!(distance >= 0 && distance <= limit)) return;
    limit = static_cast<float>(distance);
    nearest = &_triangles[place];
  });
  if (!nearest) return {};
  const auto& [a, b, c] = nearest->Corners;
  return Collider::LocalHit{limit, glm::cross(b - a, c - a), nearest->Index};
}

bool MeshTree::Overlaps(const Matrix4& toBox, const Vector3& halfSize) const {
  const Bounds box{-halfSize, halfSize};
  return _tree.Find([&](const Bounds& node) { return node.Transformed(toBox).Intersects(box); },
                    [&](std::uint32_t place) {
                      std::array<Vector3, 3> corners = _triangles[place].Corners;
                      for (Vector3& corner : corners) corner = Vector3(toBox * Vector4(corner, 1));
                      return TriangleMeetsBox(corners, halfSize);
                    });
}

std::shared_ptr<const MeshTree> MeshTree::Of(const MeshPtr& mesh) {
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
