// All renderers that currently draw themselves, with their bounds, so that each camera quickly finds those in its view.
// Bounds of objects below a movable root are relative to that root, and stay valid when it moves.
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
  void MarkChanged(const Renderer& renderer);  // its shape or position has changed

  // Calls visit(renderer) for all renderers in view, in the order in which they were added.
  template <class Visit>
  void VisitInView(const Matrix4& viewProjection, Visit&& visit) {
    Prepare();
    std::vector<RootFrustum> frustums{{nullptr, Frustum(viewProjection)}};
    for (Entry& entry : _entries) {
      if (!entry.Renderer) continue;
      if (entry.IsStale) UpdateBounds(entry);
      if (FrustumFor(entry.MovableRoot, viewProjection, frustums).Touches(entry.Bounds)) visit(*entry.Renderer);
    }
  }

 private:
  struct Entry {
    plom::Bounds Bounds{};  // relative to the movable root, or to the world if that is null
    const SceneObject* MovableRoot = nullptr;
    plom::Renderer* Renderer;  // null after Remove()
    bool IsStale = true;       // the bounds must be computed again
  };
  struct RootFrustum {  // what the camera sees, relative to a movable root
    const SceneObject* MovableRoot;
    plom::Frustum Frustum;
  };
  static const Frustum& FrustumFor(const SceneObject* movableRoot, const Matrix4& viewProjection,
                                   std::vector<RootFrustum>& frustums) {
    for (const RootFrustum& existing : frustums)
      if (existing.MovableRoot == movableRoot) return existing.Frustum;
    return frustums.emplace_back(movableRoot, Frustum(viewProjection * movableRoot->LocalToWorld())).Frustum;
  }
  void Prepare();
  static void UpdateBounds(Entry& entry);

  std::vector<Entry> _entries;
  std::size_t _emptyEntries = 0;
  std::uint64_t _handledMeshChanges = 0;
};

}  // namespace plom
