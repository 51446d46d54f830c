#include "MeshTree.h"

#include <map>
#include <numeric>

namespace plom {

bool MeetsBox(const Bounds& box, const Vector3& origin, const Vector3& inverseDirection, float limit, float& entry) {
  const Vector3 a = (box.Minimum - origin) * inverseDirection;
  const Vector3 b = (box.Maximum - origin) * inverseDirection;
  const Vector3 first = glm::min(a, b), last = glm::max(a, b);
  entry = std::max({first.x, first.y, first.z, 0.0f});
  return entry <= std::min({last.x, last.y, last.z, limit});
}

MeshTree::MeshTree(const Mesh& mesh) : _version(mesh.Version()) {
  const MeshData& data = mesh.Data();
  std::vector<Vector3> centres;
  int index = 0;
  for (const Submesh& submesh : data.Submeshes) {
    if (submesh.Topology != MeshTopology::Triangles) continue;
    for (std::size_t i = 0; i + 2 < submesh.Indices.size(); i += 3, ++index) {
      const Vector3& a = data.Positions[submesh.Indices[i]];
      const Vector3& b = data.Positions[submesh.Indices[i + 1]];
      const Vector3& c = data.Positions[submesh.Indices[i + 2]];
      _triangles.push_back({a, b - a, c - a, index});
      centres.push_back((a + b + c) / 3.0f);
    }
  }
  _nodes.push_back({{}, 0, static_cast<std::uint32_t>(_triangles.size())});
  if (!_triangles.empty()) Split(0, centres);
}

// Halves a node at the middle triangle of its longest side.
void MeshTree::Split(std::uint32_t index, std::vector<Vector3>& centres) {
  constexpr std::uint32_t SMALL = 4;
  const std::uint32_t first = _nodes[index].First, count = _nodes[index].Count;
  Bounds box{_triangles[first].A, _triangles[first].A};
  Bounds middle{centres[first], centres[first]};
  for (std::uint32_t i = first; i < first + count; ++i) {
    const Triangle& t = _triangles[i];
    for (const Vector3& corner : {t.A, t.A + t.AB, t.A + t.AC}) box.Include(corner);
    middle.Include(centres[i]);
  }
  _nodes[index].Box = box;
  if (count <= SMALL) return;
  const Vector3 size = middle.Size();
  const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
  std::vector<std::uint32_t> order(count);
  std::iota(order.begin(), order.end(), first);
  const auto half = count / 2;
  std::nth_element(order.begin(), order.begin() + half, order.end(),
                   [&](std::uint32_t a, std::uint32_t b) { return centres[a][axis] < centres[b][axis]; });
  std::vector<Triangle> triangles;
  std::vector<Vector3> sorted;
  for (const std::uint32_t i : order) {
    triangles.push_back(_triangles[i]);
    sorted.push_back(centres[i]);
  }
  std::copy(triangles.begin(), triangles.end(), _triangles.begin() + first);
  std::copy(sorted.begin(), sorted.end(), centres.begin() + first);
  const auto child = static_cast<std::uint32_t>(_nodes.size());
  _nodes.push_back({{}, first, half});
  _nodes.push_back({{}, first + half, count - half});
  _nodes[index].First = child;
  _nodes[index].Count = 0;
  Split(child, centres);
  Split(child + 1, centres);
}

std::optional<Collider::LocalHit> MeshTree::Hit(const Vector3& origin, const Vector3& direction, float maximum) const {
  std::optional<Collider::LocalHit> nearest;
  const Vector3 inverse = 1.0f / direction;
  float limit = maximum;
  std::array<std::uint32_t, 64> stack;
  std::size_t depth = 0;
  stack[depth++] = 0;
  while (depth > 0) {
    const Node& node = _nodes[stack[--depth]];
    float entry;
    if (!MeetsBox(node.Box, origin, inverse, limit, entry)) continue;
    if (node.Count == 0 && !_triangles.empty()) {
      float a = 0, b = 0;
      const bool meetsA = MeetsBox(_nodes[node.First].Box, origin, inverse, limit, a);
      const bool meetsB = MeetsBox(_nodes[node.First + 1].Box, origin, inverse, limit, b);
      const std::uint32_t nearer = a <= b ? 0 : 1;
      if (nearer == 0 ? meetsB : meetsA) stack[depth++] = node.First + 1 - nearer;
      if (nearer == 0 ? meetsA : meetsB) stack[depth++] = node.First + nearer;
      continue;
    }
    for (std::uint32_t i = node.First; i < node.First + node.Count; ++i) {
      const Triangle& t = _triangles[i];
      const Vector3 p = glm::cross(direction, t.AC);
      const float determinant = glm::dot(t.AB, p);
      if (determinant <= 0) continue;  // from behind, or along the face
      const Vector3 toOrigin = origin - t.A;
      const float u = glm::dot(toOrigin, p);
      if (u < 0 || u > determinant) continue;
      const Vector3 q = glm::cross(toOrigin, t.AB);
      const float v = glm::dot(direction, q);
      if (v < 0 || u + v > determinant) continue;
      const float distance = glm::dot(t.AC, q) / determinant;
      if (distance < 0 || distance > limit) continue;
      limit = distance;
      nearest = Collider::LocalHit{distance, glm::cross(t.AB, t.AC), t.Index};
    }
  }
  return nearest;
}

// Separating axes between each triangle and the box, which stands at the origin of its own frame.
bool MeshTree::Overlaps(const Matrix4& toBox, const Vector3& half) const {
  const auto isApart = [&](const std::array<Vector3, 3>& corners, const Vector3& axis) {
    const float reach = glm::dot(glm::abs(axis), half);
    const float a = glm::dot(corners[0], axis), b = glm::dot(corners[1], axis), c = glm::dot(corners[2], axis);
    return std::min({a, b, c}) > reach || std::max({a, b, c}) < -reach;
  };
  for (const Triangle& t : _triangles) {
    const std::array<Vector3, 3> corners{Vector3(toBox * Vector4(t.A, 1)), Vector3(toBox * Vector4(t.A + t.AB, 1)),
                                         Vector3(toBox * Vector4(t.A + t.AC, 1))};
    const std::array<Vector3, 3> edges{corners[1] - corners[0], corners[2] - corners[1], corners[0] - corners[2]};
    bool isSeparated = isApart(corners, glm::cross(edges[0], edges[1]));
    for (const Vector3& side : {RIGHT, UP, FORWARD}) {
      isSeparated = isSeparated || isApart(corners, side);
      for (const Vector3& edge : edges) {
        const Vector3 axis = glm::cross(side, edge);
        isSeparated = isSeparated || (glm::dot(axis, axis) > 1e-12f && isApart(corners, axis));
      }
    }
    if (!isSeparated) return true;
  }
  return false;
}

std::shared_ptr<const MeshTree> MeshTree::Of(const MeshPtr& mesh) {
  struct Entry {
    std::weak_ptr<Mesh> Owner;
    std::shared_ptr<const MeshTree> Tree;
  };
  static std::map<const Mesh*, Entry> trees;
  Entry& entry = trees[mesh.get()];
  if (entry.Tree && entry.Owner.lock() == mesh && entry.Tree->Version() == mesh->Version()) return entry.Tree;
  constexpr std::size_t TIDY_EVERY = 256;
  entry = {mesh, std::make_shared<MeshTree>(*mesh)};
  const auto tree = entry.Tree;
  if (trees.size() % TIDY_EVERY == 0) std::erase_if(trees, [](const auto& item) { return item.second.Owner.expired(); });
  return tree;
}

}  // namespace plom
