// The triangles of a mesh: the one that the same object draws, unless it is given one of its own. Rays meet them from
// the front, and what is drawn from both sides from both; boxes meet the surface, not what it encloses.
#pragma once

#include "Collider.h"
#include "Mesh.h"

namespace plom {

class MeshRenderer;
class MeshTree;

class MeshCollider : public Collider {
 public:
  void SetMesh(MeshPtr mesh);
  Bounds BoundsAt(const Matrix4& place) const override;
  bool Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const override;
  std::optional<LocalHit> Hit(const Vector3& origin, const Vector3& direction, float maximum) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  bool HasNewShape() const override;
  bool HasUntrackedFields() const override { return false; }

 private:
  const MeshPtr& CurrentMesh() const;
  const MeshTree* Tree() const;  // none without a mesh
  std::uint32_t TwoSidedSubmeshes() const;

  MeshPtr _mesh;
  mutable Ref<MeshRenderer> _renderer;
  mutable std::weak_ptr<Mesh> _known;
  mutable const Mesh* _knownAddress = nullptr;
  mutable std::uint32_t _knownVersion = 0;
  mutable std::shared_ptr<const MeshTree> _tree;
};

}  // namespace plom
