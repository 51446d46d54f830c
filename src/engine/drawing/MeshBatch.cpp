/*
 * Merges small opaque meshes of child objects into a few large ones to save draw calls. Enabling
 * starts a timer for Merge(), which collects the parts, rebuilds the merged meshes if the parts
 * have changed, and takes the source renderers out of the scene's list. Unmerge() puts them back
 * but keeps the parts and merged meshes, so an unchanged batch can be merged again without
 * building. AddToDrawList() then chooses, for each merged mesh, between that mesh and its source
 * renderers.
 */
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
constexpr double MERGE_DELAY_SECONDS = 1;
constexpr std::size_t MAXIMUM_MERGED_VERTICES = 65536;  // so that indices fit into 16 bits
// 8192 vertices, so at least eight parts fit into one merged mesh.
constexpr std::size_t MAXIMUM_PART_VERTICES = MAXIMUM_MERGED_VERTICES / 8;

// Returns true for small triangle meshes. For large meshes, separate draw calls cost little in comparison.
bool IsWorthMerging(const MeshRenderer& renderer) {
  const MeshPtr& mesh = renderer.SharedMesh();
  return mesh && !mesh->Data().Positions.empty() && mesh->Data().Positions.size() <= MAXIMUM_PART_VERTICES &&
         std::ranges::all_of(mesh->Data().Submeshes,
                             [](const Submesh& part) { return part.Topology == MeshTopology::Triangles; });
}

// Each parent's matrix is multiplied from the left, so the object's own matrix is applied first.
// The ancestor's matrix is left out, and the ancestor itself gets the identity. The object must be
// the ancestor or lie below it, since the loop ends only there.
Matrix4 LocalToAncestor(const SceneObject& ancestor, const SceneObject& object) {
  Matrix4 transform(1);
  for (const SceneObject* current = &object; current != &ancestor; current = current->Parent())
    transform = current->LocalMatrix() * transform;
  return transform;
}

}  // namespace

void MeshBatch::MergeAfterDelay() {
  StartTimer(MERGE_TIMER, MERGE_DELAY_SECONDS, [this] { Merge(); });
}

void MeshBatch::OnEnabled() {
  Renderer::OnEnabled();
  MergeAfterDelay();
}

void MeshBatch::OnDisabled() {
  // Puts the source renderers back into the scene's list; otherwise they would stay invisible
  // while the batch is disabled.
  Unmerge();
  Renderer::OnDisabled();
}

std::vector<MeshBatch::Part> MeshBatch::FindParts() const {
  constexpr int MAXIMUM_MERGED_USES = 8;
  std::vector<Part> parts;
  std::unordered_map<const Mesh*, int> useCountByMesh;
  for (MeshRenderer* renderer : Object().GetAllInChildren<MeshRenderer>())
    if (renderer->IsActiveAndEnabled() && IsWorthMerging(*renderer) &&
        DrawList::CanBeOpaque(renderer->SharedMaterials(), *renderer->SharedMesh()))
      parts.push_back({renderer, renderer->SharedMesh(), LocalToAncestor(Object(), renderer->Object()),
                       renderer->SharedMaterials()});
  // Counts after the filter above, so only uses that could be merged matter. A mesh with 8 such
  // uses is merged; with 9, all of them are left out.
  for (const Part& part : parts) ++useCountByMesh[part.Mesh.get()];
  // Leaves out meshes that many objects share, because such objects are drawn in one call anyway.
  std::erase_if(parts, [&](const Part& part) { return useCountByMesh[part.Mesh.get()] > MAXIMUM_MERGED_USES; });
  return parts;
}

void MeshBatch::Merge() {
  // Shared by all batches, which is how they take turns.
  static double lastBuiltAt = -1;
  if (!IsActiveAndEnabled()) return;  // OnEnabled() will start the timer for Merge() again
  // Must run before `_parts` is replaced, because it finds the renderers to restore there.
  Unmerge();
  std::vector<Part> parts = FindParts();
  if (parts != _parts) {
    const double now = CurrentClock().FrameStartedAt();
    // In each frame, only one MeshBatch builds its merged meshes. The others wait for the next frames.
    if (std::exchange(lastBuiltAt, now) == now) return StartTimer(MERGE_TIMER, 0, [this] { Merge(); });
    // Stored only when building follows at once. A postponed Merge() therefore still finds a
    // difference on its next attempt.
    _parts = std::move(parts);
    BuildMergedMeshes();
  }
  _areMeshesMerged = true;
  // The source renderers leave the scene's list so that they are not drawn twice. The pointer to
  // this batch tells Unmerge() which of them still belong to it.
  for (const Part& part : _parts) {
    RendererList::OfScene().Remove(*part.SourceRenderer);
    part.SourceRenderer->_batch = this;
  }
}

void MeshBatch::BuildMergedMeshes() {
  std::vector<MaterialPtr> materials;
  // Returns the material's position in the list and appends it if it is new. The index is
  // calculated before the insertion, which may invalidate the iterator: a third material gets
  // index 2.
  const auto materialIndexOf = [&](const MaterialPtr& material) {
    const auto found = std::ranges::find(materials, material);
    const auto index = static_cast<std::size_t>(found - materials.begin());
    if (found == materials.end()) materials.push_back(material);
    return index;
  };
  _mergedMeshes.clear();
  std::vector<MeshPart> meshParts;
  std::size_t firstPart = 0, vertexCount = 0;
  // Closes the current group, which ends before `endPart`, and starts the next one there. If parts
  // 0 to 4 fit and part 5 does not, the mesh gets the range 0 to 5 and the next group starts with
  // part 5. Without parts, no mesh is made.
  const auto addMergedMesh = [&](std::size_t endPart) {
    if (meshParts.empty()) return;
    const auto mesh = std::make_shared<Mesh>(MergeMeshes(meshParts));
    mesh->KeepOnlyOnGpu();
    _mergedMeshes.push_back({mesh, std::exchange(firstPart, endPart), endPart});
    meshParts.clear();
    vertexCount = 0;
  };
  for (std::size_t i = 0; i < _parts.size(); ++i) {
    const Part& part = _parts[i];
    const std::size_t partVertexCount = part.Mesh->Data().Positions.size();
    // Checked before the part is added: 60000 vertices plus 8000 start a new mesh, while a sum of
    // exactly 65536 still fits.
    if (vertexCount + partVertexCount > MAXIMUM_MERGED_VERTICES) addMergedMesh(i);
    MeshPart& addedPart = meshParts.emplace_back(part.Mesh->Data(), part.LocalToBatch);
    // Submeshes beyond the last material use that last one: 3 submeshes with 2 materials take
    // materials 0, 1 and 1.
    for (std::size_t submeshIndex = 0; submeshIndex < part.Mesh->Data().Submeshes.size(); ++submeshIndex)
      addedPart.TargetSubmeshIndices.push_back(
          materialIndexOf(part.Materials[std::min(submeshIndex, part.Materials.size() - 1)]));
    vertexCount += partVertexCount;
  }
  addMergedMesh(_parts.size());
  // Materials are numbered across all groups, so this one list serves every merged mesh.
  SetSharedMaterials(materials);
  MarkShapeChanged();
}

void MeshBatch::Unmerge() {
  // Resets the flag while reading it, so a repeated call does nothing.
  if (!std::exchange(_areMeshesMerged, false)) return;
  for (const Part& part : _parts) {
    // Skips renderers that no longer exist or no longer belong to this batch.
    if (!part.SourceRenderer || part.SourceRenderer->_batch != this) continue;
    part.SourceRenderer->_batch = nullptr;
    RendererList::OfScene().Add(*part.SourceRenderer);
  }
}

// The parts are drawn separately until the timer ends. If they are the same by then, the existing
// merged meshes are used again.
void MeshBatch::UnmergeTemporarily() {
  Unmerge();
  MergeAfterDelay();
}

Bounds MeshBatch::TransformedBounds(const Matrix4& localToFrame) const {
  if (_mergedMeshes.empty()) return Bounds().Transformed(localToFrame);
  // The parts were transformed into the batch's space when they were merged, so these bounds need
  // only the batch's own transform.
  Bounds bounds = _mergedMeshes.front().Mesh->LocalBounds();
  for (const MergedMesh& mergedMesh : _mergedMeshes) bounds.Include(mergedMesh.Mesh->LocalBounds());
  return bounds.Transformed(localToFrame);
}

void MeshBatch::AddToDrawList(DrawList& list) const {
  // While unmerged, the source renderers are in the scene's list themselves, and adding them here
  // would draw them twice.
  if (!_areMeshesMerged) return;
  for (const MergedMesh& mergedMesh : _mergedMeshes) {
    // If the merged mesh would not be drawn as opaque, or cannot be drawn yet, its range of parts
    // is drawn through the source renderers instead. This is decided for each merged mesh, so one
    // list can contain both kinds.
    if (list.IsDrawnOpaque(SharedMaterials(), *mergedMesh.Mesh) && GpuMesh::CanDraw(*mergedMesh.Mesh))
      list.Add(*this, *mergedMesh.Mesh, Object().LocalToWorld());
    else
      for (std::size_t i = mergedMesh.FirstPart; i < mergedMesh.EndPart; ++i)
        if (_parts[i].SourceRenderer) _parts[i].SourceRenderer->AddToDrawList(list);
  }
}

}  // namespace plom
