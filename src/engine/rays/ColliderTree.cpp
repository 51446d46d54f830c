#include "ColliderTree.h"

#include "Mesh.h"

namespace plom {

ColliderTree& ColliderTree::OfScene() {
  static ColliderTree tree;
  return tree;
}

void ColliderTree::Add(Collider& collider) {
  collider._takesPart = true;
  if (collider.HasUntrackedFields()) _plain.push_back(&collider);
  MarkChanged(collider);
}

void ColliderTree::Remove(Collider& collider) {
  if (!std::exchange(collider._takesPart, false)) return;
  if (collider.HasUntrackedFields()) std::erase(_plain, &collider);
  if (collider._change != Collider::NOWHERE) _changed[std::exchange(collider._change, Collider::NOWHERE)] = nullptr;
  if (!collider._home) return;
  CompareWithWatched(collider);
  collider._home->Remove(collider);
  ForgetEmptyHomes();
}

// Whoever carried them may go next.
void ColliderTree::ForgetEmptyHomes() {
  std::erase_if(_homes, [](const auto& home) { return home->IsEmpty(); });
}

void ColliderTree::MarkChanged(Collider& collider) {
  if (!collider._takesPart || collider._change != Collider::NOWHERE) return;
  collider._change = _changed.size();
  _changed.push_back(&collider);
}

void ColliderTree::Watch(const Ray& ray, std::uint32_t layerMask) {
  Update();
  for (const auto& home : _homes) home->Watch(ray);
  _watchedLayers = layerMask;
  _hasWatchedChanged = false;
}

bool ColliderTree::HasWatchedChanged() {
  Update();
  return _hasWatchedChanged || std::ranges::any_of(_homes, [](const auto& home) { return home->HasMovedUnderWatch(); });
}

void ColliderTree::CompareWithWatched(const Collider& collider) {
  if (_hasWatchedChanged || !(_watchedLayers >> collider.Object().Layer() & 1)) return;
  _hasWatchedChanged = collider._home->IsWatched(collider._home->BoundsOf(collider));
}

void ColliderTree::Update() {
  const auto look = [this](Collider& collider) {
    if (collider.HasNewShape()) MarkChanged(collider);
  };
  if (std::exchange(_seenMeshChanges, Mesh::WatchedChanges()) != Mesh::WatchedChanges())
    for (const auto& home : _homes) home->ForEach(look);
  else
    for (Collider* collider : _plain) look(*collider);
  if (_changed.empty()) return;
  for (Collider* collider : _changed) {
    if (!collider) continue;
    collider->_change = Collider::NOWHERE;
    Follow(*collider);
  }
  _changed.clear();
  ForgetEmptyHomes();
  for (const auto& home : _homes) home->Refit();
}

void ColliderTree::Follow(Collider& collider) {
  collider.HasNewShape();  // it is known from now on
  const SceneObject& object = collider.Object();
  ColliderSet& home = HomeOf(object.MovableRoot());
  if (collider._home) CompareWithWatched(collider);
  if (collider._home != &home) {
    if (collider._home) collider._home->Remove(collider);
    home.Add(collider);
  }
  home.Move(collider, collider.BoundsAt(object.LocalToMovableRoot()));
  CompareWithWatched(collider);
}

ColliderSet& ColliderTree::HomeOf(const SceneObject* carrier) {
  const auto known = std::ranges::find(_homes, carrier, [](const auto& home) { return home->MovableRoot(); });
  return known != _homes.end() ? **known : *_homes.emplace_back(std::make_unique<ColliderSet>(carrier));
}

}  // namespace plom
