/*
 * Sorts the scene's colliders into one ColliderSet per movable root and delays most of the work.
 * Add() and MarkChanged() only queue a collider; Update(), which runs at the start of each query,
 * gives the queued colliders their set and box and then refits the trees. Remove() acts at once.
 * For a watched ray, a flag records that a box on it was added, changed or removed.
 */
#include "ColliderTree.h"

#include "Mesh.h"

namespace plom {

ColliderTree& ColliderTree::OfScene() {
  static ColliderTree tree;
  return tree;
}

void ColliderTree::Add(Collider& collider) {
  collider._isInTree = true;
  if (collider.HasPublicShapeFields()) _collidersWithPublicFields.push_back(&collider);
  MarkChanged(collider);
}

void ColliderTree::Remove(Collider& collider) {
  if (!std::exchange(collider._isInTree, false)) return;
  if (collider.HasPublicShapeFields()) std::erase(_collidersWithPublicFields, &collider);
  // Sets the entry to null instead of erasing it, because the other queued colliders store their
  // own positions in this list.
  if (collider._indexInChangedColliders != Collider::NO_INDEX)
    _changedColliders[std::exchange(collider._indexInChangedColliders, Collider::NO_INDEX)] = nullptr;
  if (!collider._colliderSet) return;
  // Must come before the removal, because it reads the collider's box from the set.
  RecordIfOnWatchedRay(collider);
  collider._colliderSet->Remove(collider);
  RemoveEmptySets();
}

// Must be called directly after the removal of colliders: a set points to its movable root, which may be destroyed
// next.
void ColliderTree::RemoveEmptySets() {
  std::erase_if(_colliderSets, [](const auto& colliderSet) { return colliderSet->IsEmpty(); });
}

void ColliderTree::MarkChanged(Collider& collider) {
  if (!collider._isInTree || collider._indexInChangedColliders != Collider::NO_INDEX) return;
  collider._indexInChangedColliders = _changedColliders.size();
  _changedColliders.push_back(&collider);
}

void ColliderTree::WatchRay(const Ray& ray, std::uint32_t layerMask) {
  // Handles waiting changes before the flag is cleared. Otherwise the next Update() would count
  // them as changes made after the watch began.
  Update();
  for (const auto& colliderSet : _colliderSets) colliderSet->WatchRay(ray);
  _watchedLayerMask = layerMask;
  _hasChangeOnWatchedRay = false;
}

bool ColliderTree::HasChangeOnWatchedRay() {
  Update();
  return _hasChangeOnWatchedRay || std::ranges::any_of(_colliderSets, [](const auto& colliderSet) {
           return colliderSet->HasRootMovedSinceWatch();
         });
}

void ColliderTree::RecordIfOnWatchedRay(const Collider& collider) {
  if (_hasChangeOnWatchedRay || !(_watchedLayerMask >> collider.Object().Layer() & 1)) return;
  _hasChangeOnWatchedRay = collider._colliderSet->IsOnWatchedRay(collider._colliderSet->BoundsOf(collider));
}

void ColliderTree::Update() {
  const auto markIfShapeChanged = [this](Collider& collider) {
    if (collider.DetectShapeChange()) MarkChanged(collider);
  };
  // While the count stays the same, it is enough to poll the colliders with public fields.
  // Otherwise the mesh of any collider may have changed.
  if (std::exchange(_handledMeshChangeCount, Mesh::WatchedMeshChangeCount()) != Mesh::WatchedMeshChangeCount())
    for (const auto& colliderSet : _colliderSets) colliderSet->ForEachCollider(markIfShapeChanged);
  else
    for (Collider* collider : _collidersWithPublicFields) markIfShapeChanged(*collider);
  if (_changedColliders.empty()) return;
  for (Collider* collider : _changedColliders) {
    if (!collider) continue;
    collider->_indexInChangedColliders = Collider::NO_INDEX;
    UpdateSetAndBounds(*collider);
  }
  _changedColliders.clear();
  RemoveEmptySets();
  for (const auto& colliderSet : _colliderSets) colliderSet->Refit();
}

void ColliderTree::UpdateSetAndBounds(Collider& collider) {
  collider.DetectShapeChange();  // only stores the current shape for the next comparison
  const SceneObject& object = collider.Object();
  ColliderSet& colliderSet = FindOrAddSet(object.MovableRoot());
  // Tests the old box here and the new box at the end, so that leaving the ray counts as well as
  // entering it. The old set still exists, because Update() erases empty sets only after its loop.
  if (collider._colliderSet) RecordIfOnWatchedRay(collider);
  if (collider._colliderSet != &colliderSet) {
    if (collider._colliderSet) collider._colliderSet->Remove(collider);
    colliderSet.Add(collider);
  }
  colliderSet.SetBounds(collider, collider.TransformedBounds(object.LocalToMovableRoot()));
  RecordIfOnWatchedRay(collider);
}

ColliderSet& ColliderTree::FindOrAddSet(const SceneObject* movableRoot) {
  const auto foundSet =
      std::ranges::find(_colliderSets, movableRoot, [](const auto& colliderSet) { return colliderSet->MovableRoot(); });
  return foundSet != _colliderSets.end() ? **foundSet
                                         : *_colliderSets.emplace_back(std::make_unique<ColliderSet>(movableRoot));
}

}  // namespace plom
