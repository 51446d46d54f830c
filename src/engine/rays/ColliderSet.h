// The colliders below one movable root, or all colliders without a movable root. Trees contain their bounding boxes in
// the local space of the root, so the trees stay valid when the root moves.
#pragma once

#include <optional>
#include <vector>

#include "BoxTree.h"
#include "Camera.h"
#include "Collider.h"

namespace plom {

class ColliderSet {
 public:
  explicit ColliderSet(const SceneObject* movableRoot) : _movableRoot(movableRoot) {}
  const SceneObject* MovableRoot() const { return _movableRoot; }
  bool IsEmpty() const { return _colliders.size() == _removedCount; }

  void Add(Collider& collider);
  void Remove(Collider& collider);
  void SetBounds(const Collider& collider, const Bounds& bounds);
  void Refit();  // updates the trees after calls of Add() and SetBounds()

  // Stores a ray. IsOnWatchedRay() returns whether this ray hits a box, or true if no ray is stored.
  // HasRootMovedSinceWatch() returns whether the movable root has moved since the call of WatchRay().
  void WatchRay(const Ray& ray);
  bool IsOnWatchedRay(const Bounds& bounds) const;
  bool HasRootMovedSinceWatch() const;
  const Bounds& BoundsOf(const Collider& collider) const { return _bounds[collider._indexInSet]; }

  template <class Visit>
  void ForEachCollider(Visit&& visit) const {
    for (Collider* collider : _colliders)
      if (collider) visit(*collider);
  }

  // Calls visit(collider) for the colliders whose bounding box the ray hits. To skip farther colliders, visit may lower
  // the variable that `limit` refers to.
  template <class Visit>
  void VisitAlongRay(const Ray& ray, const float& limit, Visit&& visit) const {
    const std::optional<BoxRay> localRay = ToRootSpace(ray);
    if (!localRay) return;
    const auto visitIfHit = [&](std::size_t colliderIndex) {
      float entryDistance;
      if (_colliders[colliderIndex] && localRay->Hits(_bounds[colliderIndex], limit, entryDistance))
        visit(*_colliders[colliderIndex]);
    };
    for (const Group& group : _groups)
      group.Tree.VisitAlongRay(*localRay, limit,
                               [&](std::size_t indexInTree) { visitIfHit(group.FirstColliderIndex + indexInTree); });
    for (std::size_t colliderIndex = FirstIndexWithoutTree(); colliderIndex < _colliders.size(); ++colliderIndex)
      visitIfHit(colliderIndex);
  }

  // Calls visit(collider) for the colliders whose bounding box overlaps the area.
  template <class Visit>
  void VisitInArea(const Bounds& worldArea, Visit&& visit) const {
    const std::optional<Bounds> localArea = ToRootSpace(worldArea);
    if (!localArea) return;
    const auto visitIfInArea = [&](std::size_t colliderIndex) {
      if (_colliders[colliderIndex] && _bounds[colliderIndex].Intersects(*localArea)) visit(*_colliders[colliderIndex]);
      return false;
    };
    for (const Group& group : _groups)
      group.Tree.VisitUntilTrue(
          [&](const Bounds& box) { return box.Intersects(*localArea); },
          [&](std::size_t indexInTree) { return visitIfInArea(group.FirstColliderIndex + indexInTree); });
    for (std::size_t colliderIndex = FirstIndexWithoutTree(); colliderIndex < _colliders.size(); ++colliderIndex)
      visitIfInArea(colliderIndex);
  }

 private:
  // A part of _colliders for which there is a tree.
  struct Group {
    std::size_t FirstColliderIndex = 0;
    std::size_t ColliderCount = 0;
    BoxTree Tree;
    double QueryCost = 0;  // Tree.QueryCost()
    double QueryCostWhenBuilt = 0;
    std::vector<std::uint32_t> MovedColliderIndices;  // moved since the last Refit(); counted from FirstColliderIndex
  };

  std::size_t FirstIndexWithoutTree() const {
    return _groups.empty() ? 0 : _groups.back().FirstColliderIndex + _groups.back().ColliderCount;
  }
  // Return the ray or box in the local space of the movable root, or std::nullopt if the root has a scale of 0.
  std::optional<BoxRay> ToRootSpace(const Ray& ray) const;
  std::optional<Bounds> ToRootSpace(const Bounds& worldArea) const;
  void Refit(Group& group);
  void RebuildTreesIfNeeded();
  void BuildTreeFromIndex(std::size_t firstIndex);

  const SceneObject* _movableRoot;
  // _bounds has the bounding box of each collider. The groups follow each other, and each group is at least twice as
  // large as the next group. So there are few groups, and a new collider seldom causes the rebuild of a large tree.
  // Removed colliders in groups are null. The newest colliders are at the end and belong to no group.
  std::vector<Collider*> _colliders;
  std::vector<Bounds> _bounds;
  std::vector<Group> _groups;
  std::size_t _removedCount = 0;
  std::optional<BoxRay> _watchedRay;
  std::uint64_t _watchedRootVersion = 0;
};

}  // namespace plom
