// The triangles of a mesh in a tree of boxes, so that a ray looks at only a few of them.
#pragma once

#include <memory>
#include <vector>

#include "Mesh.h"
#include "Rays.h"

namespace plom {

class MeshTree {
 public:
  explicit MeshTree(const Mesh& mesh);

  // Front faces only.
  std::optional<Collider::LocalHit> Hit(const Vector3& origin, const Vector3& direction, float maximum) const;
  bool Overlaps(const Matrix4& toBox, const Vector3& halfSize) const;
  std::uint32_t Version() const { return _version; }

  // The tree of the mesh as it is now, shared by all who ask.
  static std::shared_ptr<const MeshTree> Of(const MeshPtr& mesh);

 private:
  struct Triangle {
    Vector3 A, AB, AC;
    int Index;
  };
  struct Node {
    Bounds Box;
    std::uint32_t First;  // child or triangle
    std::uint32_t Count;  // of triangles; 0 for an inner node, whose children are First and First + 1
  };
  void Split(std::uint32_t node, std::vector<Vector3>& centres);

  std::vector<Triangle> _triangles;
  std::vector<Node> _nodes;
  std::uint32_t _version;
};

// Where a ray enters a box, if before the limit.
bool MeetsBox(const Bounds& box, const Vector3& origin, const Vector3& inverseDirection, float limit, float& entry);

}  // namespace plom
