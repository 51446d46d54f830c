// The triangles of a mesh in a tree, for rays and boxes. The tree uses the data of the mesh, so use it only while
// IsUpToDateFor(mesh) returns true.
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

  // True if the tree was built from this mesh, and the mesh has not changed since.
  bool IsUpToDateFor(const MeshPtr& mesh) const;

  // Returns the nearest hit. Rays hit front faces, and also the back faces of submeshes whose bit is set. The last bit
  // is for submesh 31 and all after it. No ray passes between triangles that share an edge.
  std::optional<Collider::LocalHit> Hit(const Vector3& origin, const Vector3& direction, float maximum,
                                        std::uint32_t twoSidedSubmeshes = 0) const;
  // True if a triangle overlaps a box with this half size. toBox transforms the mesh so that the box's centre is at 0.
  bool Overlaps(const Matrix4& toBox, const Vector3& halfSize) const;

  // Returns the tree for the current data of the mesh. All callers share it.
  static std::shared_ptr<const MeshTree> Of(const MeshPtr& mesh);
  // Creates a mesh together with its tree, so that the first ray need not wait for it. Callable on any thread.
  static MeshPtr WithTree(MeshData data);

 private:
  // Triangles that follow each other in the mesh, and so are close together. In small meshes each run has one triangle.
  struct TriangleRun {
    const std::uint32_t* Indices;  // in the mesh data
    int First;
    int Count;
    std::uint32_t SubmeshBit;
  };
  std::array<Vector3, 3> VerticesOf(const TriangleRun& run, int triangle) const;

  std::vector<TriangleRun> _triangleRuns;  // in the order of the tree
  const Vector3* _positions;
  BoxTree _tree;
  std::weak_ptr<Mesh> _mesh;
  std::uint32_t _version;
};

}  // namespace plom
