// The renderers that take part in the scene, their bounds side by side: a camera asks only those that it sees. What an
// object carries has its bounds in that one's space, where a move of the object changes nothing.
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
  void MarkChanged(const Renderer& renderer);  // of its shape or place

  // Calls visit(renderer) for those in view, in the order in which they came.
  template <class Visit>
  void InView(const Matrix4& viewProjection, Visit&& visit) {
    Prepare();
    std::vector<View> views{{nullptr, Frustum(viewProjection)}};
    for (Entry& entry : _entries) {
      if (!entry.Drawn) continue;
      if (entry.IsStale) Follow(entry);
      if (ViewFrom(entry.MovableRoot, viewProjection, views).Touches(entry.Box)) visit(*entry.Drawn);
    }
  }

 private:
  struct Entry {
    Bounds Box{};
    const SceneObject* MovableRoot = nullptr;  // in whose space the box is; none: the world
    Renderer* Drawn;                           // none where one has left
    bool IsStale = true;
  };
  struct View {
    const SceneObject* MovableRoot;
    Frustum Space;
  };
  static const Frustum& ViewFrom(const SceneObject* carrier, const Matrix4& viewProjection, std::vector<View>& known) {
    for (const View& view : known)
      if (view.MovableRoot == carrier) return view.Space;
    return known.emplace_back(carrier, Frustum(viewProjection * carrier->LocalToWorld())).Space;
  }
  void Prepare();
  static void Follow(Entry& entry);

  std::vector<Entry> _entries;
  std::size_t _holes = 0;
  std::uint64_t _seenMeshChanges = 0;
};

}  // namespace plom
