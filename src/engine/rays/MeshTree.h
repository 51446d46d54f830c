// The triangles of a mesh in a tree, for rays and boxes. The tree points to the data of the mesh, so use the tree only
// while IsUpToDateFor(mesh) returns true.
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

  // Returns the nearest hit. Rays hit front faces. They also hit back faces of the submeshes whose bit is set in
  // twoSidedSubmeshBits: submesh 31 and all later submeshes share the last bit. No ray passes between triangles that
  // share an edge.
  std::optional<Collider::LocalHit> FindHit(const Vector3& origin, const Vector3& direction, float maximum,
                                            std::uint32_t twoSidedSubmeshBits = 0) const;
  // True if a triangle overlaps a box with this half size. meshToBox transforms to a space with the box's centre at 0.
  bool Overlaps(const Matrix4& meshToBox, const Vector3& halfSize) const;

  // Returns the tree for the current data of the mesh. All callers share it.
  static std::shared_ptr<const MeshTree> Of(const MeshPtr& mesh);
  // Creates a mesh together with its tree, so that the first ray need not build the tree. Callable on any thread.
  static MeshPtr CreateMeshWithTree(MeshData data);

 private:
  // Triangles that follow each other in the mesh, and so are probably close together. In small meshes, a run is one
  // triangle.
  struct TriangleRun {
    const std::uint32_t* Indices;  // pointer into the mesh data
    int FirstTriangle;
    int TriangleCount;
    std::uint32_t SubmeshBit;
  };
  std::array<Vector3, 3> VerticesOf(const TriangleRun& run, int triangleInRun) const;

  std::vector<TriangleRun> _triangleRuns;  // in the order of the tree
  const Vector3* _vertexPositions;
  BoxTree _boxTree;
  std::weak_ptr<Mesh> _mesh;
  std::uint32_t _meshVersion;
};

}  // namespace plom
