/*
 * Holds the scene's renderers in order of arrival, with a flag for outdated bounds. A renderer
 * remembers its place, so Remove() and NoteChange() find its entry directly. Prepare() has to run
 * before the entries are visited.
 */
#include "RendererRow.h"

namespace plom {

RendererRow& RendererRow::OfScene() {
  static RendererRow row;
  return row;
}

void RendererRow::Add(Renderer& renderer) {
  renderer._place = _entries.size();
  _entries.push_back({.Drawn = &renderer});
}

// Only empties the entry, so that the places of the others stay valid. A second call finds NOWHERE
// and does nothing.
void RendererRow::Remove(Renderer& renderer) {
  const std::size_t place = std::exchange(renderer._place, Renderer::NOWHERE);
  if (place == Renderer::NOWHERE) return;
  _entries[place].Drawn = nullptr;
  ++_holes;
}

void RendererRow::NoteChange(const Renderer& renderer) {
  if (renderer._place != Renderer::NOWHERE) _entries[renderer._place].IsStale = true;
}

void RendererRow::Prepare() {
  // Closing the gaps moves entries, so each remaining renderer gets its new place.
  if (_holes > _entries.size() / 4) {
    std::erase_if(_entries, [](const Entry& entry) { return !entry.Drawn; });
    for (std::size_t place = 0; place < _entries.size(); ++place) _entries[place].Drawn->_place = place;
    _holes = 0;
  }
  // Nobody knows who shows the mesh that has changed.
  if (std::exchange(_seenMeshChanges, Mesh::WatchedChanges()) != Mesh::WatchedChanges())
    for (Entry& entry : _entries) entry.IsStale = true;
}

void RendererRow::Follow(Entry& entry) {
  const SceneObject& object = entry.Drawn->Object();
  entry.IsStale = entry.Drawn->HasPlainFields();
  entry.Carrier = entry.IsStale ? nullptr : object.Carrier();
  entry.Box = entry.Carrier ? entry.Drawn->BoundsAt(object.LocalToCarrier()) : entry.Drawn->CachedBounds();
}

}  // namespace plom
