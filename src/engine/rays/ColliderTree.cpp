#include "ColliderTree.h"

#include "Mesh.h"

namespace plom {

ColliderTree& ColliderTree::OfScene() {
  static ColliderTree tree;
  return tree;
}

void ColliderTree::Add(Collider& collider) {
  collider._isInTree = true;
  if (collider.HasUntrackedFields()) _collidersWithPublicFields.push_back(&collider);
  MarkChanged(collider);
}

void ColliderTree::Remove(Collider& collider) {
  if (!std::exchange(collider._isInTree, false)) return;
  if (collider.HasUntrackedFields()) std::erase(_collidersWithPublicFields, &collider);
  if (collider._indexInChangedColliders != Collider::NO_INDEX)
    _changedColliders[std::exchange(collider._indexInChangedColliders, Collider::NO_INDEX)] = nullptr;
  if (!collider._colliderSet) return;
  CheckWatchedRay(collider);
  collider._colliderSet->Remove(collider);
  RemoveEmptySets();
}

// Call it as soon as colliders were removed: the movable root of an empty set may be destroyed next.
void ColliderTree::RemoveEmptySets() {
  std::erase_if(_sets, [](const auto& set) { return set->IsEmpty(); });
}

void ColliderTree::MarkChanged(Collider& collider) {
  if (!collider._isInTree || collider._indexInChangedColliders != Collider::NO_INDEX) return;
  collider._indexInChangedColliders = _changedColliders.size();
  _changedColliders.push_back(&collider);
}

void ColliderTree::WatchRay(const Ray& ray, std::uint32_t layerMask) {
  Update();
  for (const auto& set : _sets) set->WatchRay(ray);
  _watchedLayers = layerMask;
  _hasWatchedRayChanged = false;
}

bool ColliderTree::HasWatchedRayChanged() {
  Update();
  return _hasWatchedRayChanged ||
         std::ranges::any_of(_sets, [](const auto& set) { return set->HasRootMovedSinceWatch(); });
}

void ColliderTree::CheckWatchedRay(const Collider& collider) {
  if (_hasWatchedRayChanged || !(_watchedLayers >> collider.Object().Layer() & 1)) return;
  _hasWatchedRayChanged = collider._colliderSet->IsOnWatchedRay(collider._colliderSet->BoundsOf(collider));
}

void ColliderTree::Update() {
  const auto checkShape = [this](Collider& collider) {
    if (collider.HasNewShape()) MarkChanged(collider);
  };
  if (std::exchange(_handledMeshChanges, Mesh::WatchedChanges()) != Mesh::WatchedChanges())
    for (const auto& set : _sets) set->ForEach(checkShape);
  else
    for (Collider* collider : _collidersWithPublicFields) checkShape(*collider);
  if (_changedColliders.empty()) return;
  for (Collider* collider : _changedColliders) {
    if (!collider) continue;
    collider->_indexInChangedColliders = Collider::NO_INDEX;
    UpdateSetOf(*collider);
  }
  _changedColliders.clear();
  RemoveEmptySets();
  for (const auto& set : _sets) set->Refit();
}

void ColliderTree::UpdateSetOf(Collider& collider) {
  collider.HasNewShape();  // stores the current shape for the next comparison
  const SceneObject& object = collider.Object();
  ColliderSet& set = SetFor(object.MovableRoot());
  if (collider._colliderSet) CheckWatchedRay(collider);
  if (collider._colliderSet != &set) {
    if (collider._colliderSet) collider._colliderSet->Remove(collider);
    set.Add(collider);
  }
  set.Move(collider, collider.BoundsAt(object.LocalToMovableRoot()));
  CheckWatchedRay(collider);
}

ColliderSet& ColliderTree::SetFor(const SceneObject* movableRoot) {
  const auto found = std::ranges::find(_sets, movableRoot, [](const auto& set) { return set->MovableRoot(); });
  return found != _sets.end() ? **found : *_sets.emplace_back(std::make_unique<ColliderSet>(movableRoot));
}

}  // namespace plom
