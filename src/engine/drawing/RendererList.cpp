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
  ++_emptyEntries;
}

void RendererList::MarkChanged(const Renderer& renderer) {
  if (renderer._listIndex != Renderer::NOT_IN_LIST) _entries[renderer._listIndex].IsStale = true;
}

void RendererList::Prepare() {
  if (_emptyEntries > _entries.size() / 4) {
    std::erase_if(_entries, [](const Entry& entry) { return !entry.Renderer; });
    for (std::size_t index = 0; index < _entries.size(); ++index) _entries[index].Renderer->_listIndex = index;
    _emptyEntries = 0;
  }
  // A changed mesh does not know its renderers, so all bounds are computed again.
  if (std::exchange(_handledMeshChanges, Mesh::WatchedChanges()) != Mesh::WatchedChanges())
    for (Entry& entry : _entries) entry.IsStale = true;
}

void RendererList::UpdateBounds(Entry& entry) {
  const SceneObject& object = entry.Renderer->Object();
  entry.IsStale = entry.Renderer->HasUntrackedFields();
  entry.MovableRoot = entry.IsStale ? nullptr : object.MovableRoot();
  entry.Bounds =
      entry.MovableRoot ? entry.Renderer->BoundsAt(object.LocalToMovableRoot()) : entry.Renderer->CachedBounds();
}

}  // namespace plom
