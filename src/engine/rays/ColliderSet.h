// The colliders below one movable root, or all that have none. Their bounding boxes are in trees, in the local space of
// that root. So the trees stay valid when it moves.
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
  void Move(const Collider& collider, const Bounds& bounds);
  void Refit();  // call it after all calls of Add and Move

  // Stores a ray for the next two functions. They report if a box is on it, and if the movable root has moved.
  void WatchRay(const Ray& ray);
  bool IsOnWatchedRay(const Bounds& bounds) const;
  bool HasRootMovedSinceWatch() const;
  const Bounds& BoundsOf(const Collider& collider) const { return _bounds[collider._indexInSet]; }

  template <class Visit>
  void ForEach(Visit&& visit) const {
    for (Collider* collider : _colliders)
      if (collider) visit(*collider);
  }

  // Calls visit(collider) for the colliders whose bounding box the ray hits. It may lower `limit` to skip farther ones.
  template <class Visit>
  void VisitAlongRay(const Ray& ray, const float& limit, Visit&& visit) const {
    const std::optional<BoxRay> localRay = ToLocal(ray);
    if (!localRay) return;
    const auto visitIfHit = [&](std::size_t index) {
      float entry;
      if (_colliders[index] && localRay->Hits(_bounds[index], limit, entry)) visit(*_colliders[index]);
    };
    for (const Group& group : _groups)
      group.Tree.VisitAlongRay(*localRay, limit, [&](std::size_t index) { visitIfHit(group.First + index); });
    for (std::size_t index = CountInTrees(); index < _colliders.size(); ++index) visitIfHit(index);
  }

  // Calls visit(collider) for the colliders whose bounding box overlaps the area.
  template <class Visit>
  void VisitInArea(const Bounds& worldArea, Visit&& visit) const {
    const std::optional<Bounds> area = ToLocal(worldArea);
    if (!area) return;
    const auto visitIfInArea = [&](std::size_t index) {
      if (_colliders[index] && _bounds[index].Intersects(*area)) visit(*_colliders[index]);
      return false;
    };
    for (const Group& group : _groups)
      group.Tree.VisitUntil([&](const Bounds& box) { return box.Intersects(*area); },
                            [&](std::size_t index) { return visitIfInArea(group.First + index); });
    for (std::size_t index = CountInTrees(); index < _colliders.size(); ++index) visitIfInArea(index);
  }

 private:
  // Colliders that follow each other in the lists below and share a tree.
  struct Group {
    std::size_t First = 0;
    std::size_t Count = 0;
    BoxTree Tree;
    double Cost = 0;
    double CostWhenBuilt = 0;
    std::vector<std::uint32_t> MovedIndices;  // since the last Refit
  };

  std::size_t CountInTrees() const { return _groups.empty() ? 0 : _groups.back().First + _groups.back().Count; }
  // Transform from the world to the movable root's space. Return std::nullopt if its scale is 0.
  std::optional<BoxRay> ToLocal(const Ray& ray) const;
  std::optional<Bounds> ToLocal(const Bounds& area) const;
  void Refit(Group& group);
  void RebuildTrees();
  void BuildTreeFrom(std::size_t first);

  const SceneObject* _movableRoot;
  // Each group is at least twice as large as the next one. So there are few groups, and a new collider seldom causes
  // the rebuild of a large tree. In the groups, removed colliders are null. The newest colliders are at the end, in no
  // group.
  std::vector<Collider*> _colliders;
  std::vector<Bounds> _bounds;
  std::vector<Group> _groups;
  std::size_t _removedCount = 0;
  std::optional<BoxRay> _watchedRay;
  std::uint64_t _watchedRootVersion = 0;
};

}  // namespace plom
