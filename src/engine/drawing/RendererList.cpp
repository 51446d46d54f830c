/*
 * Keeps renderers in the order of their arrival and refreshes their bounds only when needed. Each
 * renderer stores the index of its entry, so removal and marking need no search. Removal leaves a
 * gap, because erasing at once would shift the indices of later entries.
 */
#include "RendererList.h"

namespace plom {

RendererList& RendererList::OfScene() {
  static RendererList list;
  return list;
}

void RendererList::Add(Renderer& renderer) {
  renderer._listIndex = _entries.size();
  _entries.push_back({.Renderer = &renderer});
}

void RendererList::Remove(Renderer& renderer) {
  const std::size_t index = std::exchange(renderer._listIndex, Renderer::NOT_IN_LIST);
  if (index == Renderer::NOT_IN_LIST) return;
  _entries[index].Renderer = nullptr;
  ++_emptyEntryCount;
}

void RendererList::MarkBoundsStale(const Renderer& renderer) {
  if (renderer._listIndex != Renderer::NOT_IN_LIST) _entries[renderer._listIndex].HasStaleBounds = true;
}

void RendererList::UpdateEntries() {
  // With 8 entries, the third gap triggers the clean-up. It keeps the order, but moves entries, so
  // the renderers must learn their new indices.
  if (_emptyEntryCount > _entries.size() / 4) {
    std::erase_if(_entries, [](const Entry& entry) { return !entry.Renderer; });
    for (std::size_t index = 0; index < _entries.size(); ++index) _entries[index].Renderer->_listIndex = index;
    _emptyEntryCount = 0;
  }
  // If any watched mesh has changed, all bounds are computed again, because a mesh does not know its renderers.
  if (std::exchange(_handledMeshChangeCount, Mesh::WatchedMeshChangeCount()) != Mesh::WatchedMeshChangeCount())
    for (Entry& entry : _entries) entry.HasStaleBounds = true;
}

void RendererList::UpdateBounds(Entry& entry) {
  const SceneObject& object = entry.Renderer->Object();
  // Renderers with public shape fields stay stale and are computed anew at each visit, always in
  // world space.
  entry.HasStaleBounds = entry.Renderer->HasPublicShapeFields();
  entry.MovableRoot = entry.HasStaleBounds ? nullptr : object.MovableRoot();
  entry.Bounds = entry.MovableRoot ? entry.Renderer->TransformedBounds(object.LocalToMovableRoot())
                                   : entry.Renderer->CachedBounds();
}

}  // namespace plom
