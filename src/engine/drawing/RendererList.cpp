#include "RendererList.h"

namespace plom {

RendererList& RendererList::OfScene() {
  static RendererList row;
  return row;
}

void RendererList::Add(Renderer& renderer) {
  renderer._place = _entries.size();
  _entries.push_back({.Drawn = &renderer});
}

void RendererList::Remove(Renderer& renderer) {
  const std::size_t place = std::exchange(renderer._place, Renderer::NOWHERE);
  if (place == Renderer::NOWHERE) return;
  _entries[place].Drawn = nullptr;
  ++_holes;
}

void RendererList::MarkChanged(const Renderer& renderer) {
  if (renderer._place != Renderer::NOWHERE) _entries[renderer._place].IsStale = true;
}

void RendererList::Prepare() {
  if (_holes > _entries.size() / 4) {
    std::erase_if(_entries, [](const Entry& entry) { return !entry.Drawn; });
    for (std::size_t place = 0; place < _entries.size(); ++place) _entries[place].Drawn->_place = place;
    _holes = 0;
  }
  // Nobody knows who shows the mesh that has changed.
  if (std::exchange(_seenMeshChanges, Mesh::WatchedChanges()) != Mesh::WatchedChanges())
    for (Entry& entry : _entries) entry.IsStale = true;
}

void RendererList::Follow(Entry& entry) {
  const SceneObject& object = entry.Drawn->Object();
  entry.IsStale = entry.Drawn->HasUntrackedFields();
  entry.MovableRoot = entry.IsStale ? nullptr : object.MovableRoot();
  entry.Box = entry.MovableRoot ? entry.Drawn->BoundsAt(object.LocalToMovableRoot()) : entry.Drawn->CachedBounds();
}

}  // namespace plom
