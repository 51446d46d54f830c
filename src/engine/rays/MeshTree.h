// The triangles of a mesh as it was at one moment, ready for rays and boxes.
#pragma once

#include <memory>
#include <vector>

#include "BoxTree.h"
#include "Collider.h"
#include "Mesh.h"

namespace plom {

class MeshTree {
 public:
  explicit MeshTree(const MeshPtr& mesh);

  // Whether it is of that mesh, and the mesh still is as it was.
  bool Shows(const MeshPtr& mesh) const;

  // Front faces only. No ray slips through between triangles that share an edge.
  std::optional<Collider::LocalHit> Hit(const Vector3& origin, const Vector3& direction, float maximum) const;
  // Against a box of that half size at the origin of its own frame.
  bool Overlaps(const Matrix4& toBox, const Vector3& halfSize) const;

  // The tree of the mesh as it is now, shared by all who hold it.
  static std::shared_ptr<const MeshTree> Of(const MeshPtr& mesh);

 private:
  struct Triangle {
    std::array<Vector3, 3> Corners;
    int Index;
  };

  std::vector<Triangle> _triangles;  // by their places in the tree
  BoxTree _tree;
  std::weak_ptr<Mesh> _mesh;
  std::uint32_t _version;
};

}  // namespace plom
