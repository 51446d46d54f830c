#include "MeshCollider.h"

#include "MeshTree.h"
#include "Renderer.h"

namespace plom {

void MeshCollider::SetMesh(MeshPtr mesh) {
  _assignedMesh = std::move(mesh);
  NotifyBoundsChanged();
}

const MeshPtr& MeshCollider::CurrentMesh() const {
  static const MeshPtr noMesh;
  if (_assignedMesh) return _assignedMesh;
  MeshRenderer* renderer = _renderer.Get();
  if (!renderer) _renderer = renderer = Object().Get<MeshRenderer>();
  return renderer ? renderer->SharedMesh() : noMesh;
}

// Compares the mesh with the mesh of the last call. The address is not enough, because a new mesh may get the address
// of a deleted mesh.
bool MeshCollider::DetectShapeChange() const {
  const MeshPtr& mesh = CurrentMesh();
  const std::uint32_t meshVersion = mesh ? mesh->Version() : 0;
  if (mesh.get() == _lastCheckedMeshAddress && meshVersion == _lastCheckedMeshVersion &&
      (!mesh || !_lastCheckedMesh.expired()))
    return false;
  if (mesh) mesh->WatchForChanges();
  _lastCheckedMesh = mesh;
  _lastCheckedMeshAddress = mesh.get();
  _lastCheckedMeshVersion = meshVersion;
  return true;
}

const MeshTree* MeshCollider::FindOrBuildTree() const {
  const MeshPtr& mesh = CurrentMesh();
  if (!mesh)
    _meshTree.reset();
  else if (!_meshTree || !_meshTree->IsUpToDateFor(mesh))
    _meshTree = MeshTree::Of(mesh);
  return _meshTree.get();
}

Bounds MeshCollider::TransformedBounds(const Matrix4& localToFrame) const {
  const MeshPtr& mesh = CurrentMesh();
  return (mesh ? mesh->LocalBounds() : Bounds()).Transformed(localToFrame);
}

std::optional<Collider::LocalHit> MeshCollider::FindHit(const Vector3& origin, const Vector3& direction,
                                                        float maximum) const {
  const MeshTree* tree = FindOrBuildTree();
  return tree ? tree->FindHit(origin, direction, maximum, TwoSidedSubmeshBits()) : std::nullopt;
}

// Returns a mask with one bit for each submesh. The bit is set if the submesh is drawn on both sides. If there are more
// submeshes than materials, the last material applies to the rest.
std::uint32_t MeshCollider::TwoSidedSubmeshBits() const {
  if (_assignedMesh || !_renderer) return 0;
  const std::vector<MaterialPtr>& materials = _renderer->SharedMaterials();
  std::uint32_t submeshBits = 0;
  for (std::size_t i = 0; i < std::min<std::size_t>(materials.size(), 32); ++i)
    if (materials[i] && materials[i]->CurrentRenderState().CulledSide == 0)
      submeshBits |= (i + 1 == materials.size() ? ~0u : 1u) << i;
  return submeshBits;
}

bool MeshCollider::Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const {
  const MeshTree* tree = FindOrBuildTree();
  return tree && tree->Overlaps(glm::inverse(boxToWorld) * Object().LocalToWorld(), halfSize);
}

void MeshCollider::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<MeshCollider&>(copy)._assignedMesh = _assignedMesh;
}

}  // namespace plom
