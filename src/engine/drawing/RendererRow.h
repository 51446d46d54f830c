// The renderers that take part in the scene, their bounds side by side: a camera asks only those that it sees.
#pragma once

#include <vector>

#include "Frustum.h"
#include "Renderer.h"

namespace plom {

class RendererRow {
 public:
  static RendererRow& OfScene();
  void Add(Renderer& renderer);
  void Remove(Renderer& renderer);
  void NoteChange(const Renderer& renderer);  // of its shape or place

  // Calls visit(renderer) for those in view, in the order in which they came.
  template <class Visit>
  void InView(const Frustum& view, Visit&& visit) {
    Prepare();
    for (Entry& entry : _entries) {
      if (!entry.Drawn) continue;
      if (entry.IsStale) Follow(entry);
      if (view.Touches(entry.Box)) visit(*entry.Drawn);
    }
  }

 private:
  struct Entry {
    Bounds Box{};
    Renderer* Drawn;  // none where one has left
    bool IsStale = true;
  };
  void Prepare();
  static void Follow(Entry& entry);

  std::vector<Entry> _entries;
  std::size_t _holes = 0;
  std::uint64_t _seenMeshChanges = 0;
};

}  // namespace plom
