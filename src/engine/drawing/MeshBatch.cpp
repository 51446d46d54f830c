#include "MeshBatch.h"

#include <unordered_map>

#include "Clock.h"
#include "DrawList.h"
#include "GpuMesh.h"
#include "MeshPart.h"
#include "RendererList.h"

namespace plom {
namespace {

constexpr const char* MERGE_TIMER = "Merge";
constexpr double STABLE_SECONDS = 1;
constexpr std::size_t MAXIMUM_VERTICES = 65536;  // so that indices fit into 16 bits
constexpr std::size_t MAXIMUM_PART_VERTICES = MAXIMUM_VERTICES / 8;

// Returns true for small triangle meshes. For large ones, a draw call of their own costs little in comparison.
bool IsWorthMerging(const MeshRenderer& renderer) {
  const MeshPtr& mesh = renderer.SharedMesh();
  return mesh && !mesh->Data().Positions.empty() && mesh->Data().Positions.size() <= MAXIMUM_PART_VERTICES &&
         std::ranges::all_of(mesh->Data().Submeshes,
                             [](const Submesh& part) { return part.Topology == MeshTopology::Triangles; });
}

Matrix4 TransformBelow(const SceneObject& ancestor, const SceneObject& object) {
  Matrix4 transform(1);
  for (const SceneObject* current = &object; current != &ancestor; current = current->Parent())
    transform = current->LocalMatrix() * transform;
  return transform;
}

}  // namespace

void MeshBatch::MergeWhenStable() {
  StartTimer(MERGE_TIMER, STABLE_SECONDS, [this] { Merge(); });
}

void MeshBatch::OnEnabled() {
  Renderer::OnEnabled();
  MergeWhenStable();
}

void MeshBatch::OnDisabled() {
  Unmerge();
  Renderer::OnDisabled();
}

std::vector<MeshBatch::Part> MeshBatch::FindParts() const {
  constexpr int INSTANCING_MINIMUM = 8;
  std::vector<Part> parts;
  std::unordered_map<const Mesh*, int> meshUses;
  for (MeshRenderer* renderer : Object().GetAllInChildren<MeshRenderer>())
    if (renderer->IsActiveAndEnabled() && IsWorthMerging(*renderer) &&
        DrawList::CanBeOpaque(renderer->SharedMaterials(), *renderer->SharedMesh()))
      parts.push_back({renderer, renderer->SharedMesh(), TransformBelow(Object(), renderer->Object()),
                       renderer->SharedMaterials()});
  for (const Part& part : parts) ++meshUses[part.Mesh.get()];
  // Leaves out meshes that many objects share, because such objects are drawn in one call anyway.
  std::erase_if(parts, [&](const Part& part) { return meshUses[part.Mesh.get()] > INSTANCING_MINIMUM; });
  return parts;
}

void MeshBatch::Merge() {
  static double lastBuilt = -1;
  if (!IsActiveAndEnabled()) return;  // OnEnabled() will start the timer for Merge() again
  Unmerge();
  std::vector<Part> parts = FindParts();
  if (parts != _parts) {
    const double now = CurrentClock().FrameSeconds();
    // Only one batch is built in each frame. The others wait for the next frames.
    if (std::exchange(lastBuilt, now) == now) return StartTimer(MERGE_TIMER, 0, [this] { Merge(); });
    _parts = std::move(parts);
    BuildMergedMeshes();
  }
  _isMerged = true;
  for (const Part& part : _parts) {
    RendererList::OfScene().Remove(*part.Source);
    part.Source->_batch = this;
  }
}

void MeshBatch::BuildMergedMeshes() {
  std::vector<MaterialPtr> materials;
  const auto indexOf = [&](const MaterialPtr& material) {
    const auto found = std::ranges::find(materials, material);
    const auto index = static_cast<std::size_t>(found - materials.begin());
    if (found == materials.end()) materials.push_back(material);
    return index;
  };
  _mergedMeshes.clear();
  std::vector<MeshPart> meshParts;
  std::size_t firstPart = 0, vertexCount = 0;
  const auto finishMesh = [&](std::size_t end) {
    if (meshParts.empty()) return;
    const auto mesh = std::make_shared<Mesh>(MergeMeshes(meshParts));
    mesh->KeepOnlyOnGpu();
    _mergedMeshes.push_back({mesh, std::exchange(firstPart, end), end});
    meshParts.clear();
    vertexCount = 0;
  };
  for (std::size_t i = 0; i < _parts.size(); ++i) {
    const Part& part = _parts[i];
    const std::size_t count = part.Mesh->Data().Positions.size();
    if (vertexCount + count > MAXIMUM_VERTICES) finishMesh(i);
    MeshPart& added = meshParts.emplace_back(part.Mesh->Data(), part.LocalToBatch);
    for (std::size_t submesh = 0; submesh < part.Mesh->Data().Submeshes.size(); ++submesh)
      added.TargetSubmeshes.push_back(indexOf(part.Materials[std::min(submesh, part.Materials.size() - 1)]));
    vertexCount += count;
  }
  finishMesh(_parts.size());
  SetSharedMaterials(materials);
  ShapeChanged();
}

void MeshBatch::Unmerge() {
  if (!std::exchange(_isMerged, false)) return;
  for (const Part& part : _parts) {
    if (!part.Source || part.Source->_batch != this) continue;
    part.Source->_batch = nullptr;
    RendererList::OfScene().Add(*part.Source);
  }
}

void MeshBatch::PartChanged() {
  Unmerge();
  MergeWhenStable();
}

Bounds MeshBatch::BoundsAt(const Matrix4& localToFrame) const {
  if (_mergedMeshes.empty()) return Bounds().Transformed(localToFrame);
  Bounds bounds = _mergedMeshes.front().Mesh->LocalBounds();
  for (const MergedMesh& merged : _mergedMeshes) bounds.Include(merged.Mesh->LocalBounds());
  return bounds.Transformed(localToFrame);
}

void MeshBatch::AddTo(DrawList& list) const {
  if (!_isMerged) return;
  for (const MergedMesh& merged : _mergedMeshes) {
    if (list.IsDrawnOpaque(SharedMaterials(), *merged.Mesh) && GpuMesh::CanDraw(*merged.Mesh))
      list.Add(*this, *merged.Mesh, Object().LocalToWorld());
    else
      for (std::size_t i = merged.FirstPart; i < merged.EndPart; ++i)
        if (_parts[i].Source) _parts[i].Source->AddTo(list);
  }
}

}  // namespace plom
