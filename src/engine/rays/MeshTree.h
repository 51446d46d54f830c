// The triangles of a mesh, ready for rays and boxes for as long as the mesh stays as it is: ask Shows first.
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

  // Front faces, and the backs of submeshes whose bits are set; the last bit serves the rest. No ray slips through
  // between triangles that share an edge.
  std::optional<Collider::LocalHit> Hit(const Vector3& origin, const Vector3& direction, float maximum,
                                        std::uint32_t twoSidedSubmeshes = 0) const;
  // Against a box of that half size at the origin of its own frame.
  bool Overlaps(const Matrix4& toBox, const Vector3& halfSize) const;

  // The tree of the mesh as it is now, shared by all who hold it.
  static std::shared_ptr<const MeshTree> Of(const MeshPtr& mesh);
  // The mesh with its tree made ahead, which spares the first ray the work. On any thread.
  static MeshPtr WithTree(MeshData data);

 private:
  // Triangles that follow each other in the mesh, and so lie together: one each in small meshes.
  struct Run {
    const std::uint32_t* Indices;  // the mesh's own
    int First;
    int Count;
    std::uint32_t SubmeshBit;
  };
  std::array<Vector3, 3> CornersOf(const Run& run, int triangle) const;

  std::vector<Run> _runs;  // by their places in the tree
  const Vector3* _positions;
  BoxTree _tree;
  std::weak_ptr<Mesh> _mesh;
  std::uint32_t _version;
};

}  // namespace plom
