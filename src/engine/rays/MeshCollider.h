// A collider with the triangles of a mesh: the mesh given to SetMesh, or else the mesh that the same object draws. Rays
// hit front faces. They also hit back faces of the drawn mesh where its material draws both sides. Boxes overlap the
// surface, not the space inside.
#pragma once

#include "Collider.h"
#include "Mesh.h"

namespace plom {

class MeshRenderer;
class MeshTree;

class MeshCollider : public Collider {
 public:
  void SetMesh(MeshPtr mesh);
  Bounds TransformedBounds(const Matrix4& localToFrame) const override;
  bool Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const override;
  std::optional<LocalHit> FindHit(const Vector3& origin, const Vector3& direction, float maximum) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  bool DetectShapeChange() const override;
  bool HasPublicShapeFields() const override { return false; }

 private:
  const MeshPtr& CurrentMesh() const;
  const MeshTree* FindOrBuildTree() const;  // null without a mesh
  std::uint32_t TwoSidedSubmeshBits() const;

  MeshPtr _assignedMesh;  // given to SetMesh()
  mutable Ref<MeshRenderer> _renderer;
  mutable std::weak_ptr<Mesh> _lastCheckedMesh;
  mutable const Mesh* _lastCheckedMeshAddress = nullptr;
  mutable std::uint32_t _lastCheckedMeshVersion = 0;
  mutable std::shared_ptr<const MeshTree> _meshTree;
};

}  // namespace plom
