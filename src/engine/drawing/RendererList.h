// All enabled renderers with their bounds, except those that a MeshBatch draws. Cameras use this list to find the
// renderers in view. Bounds of objects below a movable root are relative to that root, so they stay valid when the root
// moves.
#pragma once

#include <vector>

#include "Frustum.h"
#include "Renderer.h"

namespace plom {

class RendererList {
 public:
  static RendererList& OfScene();
  void Add(Renderer& renderer);
  void Remove(Renderer& renderer);
  void MarkBoundsStale(const Renderer& renderer);  // call this after a change of shape or position

  // Calls visit(renderer) for all renderers in view, in the order in which they were added.
  template <class Visit>
  void VisitInView(const Matrix4& viewProjection, Visit&& visit) {
    UpdateEntries();
    std::vector<RootFrustum> frustums{{nullptr, Frustum(viewProjection)}};
    for (Entry& entry : _entries) {
      if (!entry.Renderer) continue;
      if (entry.HasStaleBounds) UpdateBounds(entry);
      if (FrustumFor(entry.MovableRoot, viewProjection, frustums).Touches(entry.Bounds)) visit(*entry.Renderer);
    }
  }

 private:
  struct Entry {
    plom::Bounds Bounds{};  // relative to the movable root, or to the world without a root
    const SceneObject* MovableRoot = nullptr;
    plom::Renderer* Renderer;    // null after Remove()
    bool HasStaleBounds = true;  // the bounds must be computed again before use
  };
  struct RootFrustum {  // the camera's frustum, relative to a movable root
    const SceneObject* MovableRoot;
    plom::Frustum Frustum;
  };
  static const Frustum& FrustumFor(const SceneObject* movableRoot, const Matrix4& viewProjection,
                                   std::vector<RootFrustum>& frustums) {
    for (const RootFrustum& rootFrustum : frustums)
      if (rootFrustum.MovableRoot == movableRoot) return rootFrustum.Frustum;
    return frustums.emplace_back(movableRoot, Frustum(viewProjection * movableRoot->LocalToWorld())).Frustum;
  }
  void UpdateEntries();  // removes empty entries if there are many; marks all bounds as stale if a watched mesh changed
  static void UpdateBounds(Entry& entry);

  std::vector<Entry> _entries;
  std::size_t _emptyEntryCount = 0;
  std::uint64_t _handledMeshChangeCount = 0;
};

}  // namespace plom
