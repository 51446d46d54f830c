/*
 * Keeps colliders and their bounds in two parallel arrays: first the groups, each with its own
 * tree, then a tail without a tree. Add() appends to the tail, and SetBounds() notes which grouped
 * colliders have moved. Refit() then updates the trees and rebuilds those that have become slow,
 * together with a tail that has grown too long. If the set has a movable root, rays and areas are
 * converted to its space before they are compared with the bounds.
 */
#include "ColliderSet.h"

#include "LocalFrame.h"

namespace plom {
namespace {
constexpr std::size_t MAX_COLLIDERS_WITHOUT_TREE = 64;
}  // namespace

void ColliderSet::Add(Collider& collider) {
  collider._colliderSet = this;
  collider._indexInSet = _colliders.size();
  _colliders.push_back(&collider);
  // Only a placeholder that keeps both arrays the same length until SetBounds() is called.
  _bounds.emplace_back();
}

void ColliderSet::Remove(Collider& collider) {
  const std::size_t colliderIndex = std::exchange(collider._indexInSet, Collider::NO_INDEX);
  collider._colliderSet = nullptr;
  if (colliderIndex < FirstIndexWithoutTree()) {
    // Leaves a gap, because moving other colliders would invalidate the indices in the group's
    // tree. BuildTreeFromIndex() closes it later.
    _colliders[colliderIndex] = nullptr;
    ++_removedCount;
    return;
  }
  _colliders[colliderIndex] = _colliders.back();
  _bounds[colliderIndex] = _bounds.back();
  // If the removed collider was the last one, its index must stay NO_INDEX.
  if (_colliders[colliderIndex] != &collider) _colliders[colliderIndex]->_indexInSet = colliderIndex;
  _colliders.pop_back();
  _bounds.pop_back();
}

void ColliderSet::SetBounds(const Collider& collider, const Bounds& bounds) {
  const std::size_t colliderIndex = collider._indexInSet;
  _bounds[colliderIndex] = bounds;
  if (colliderIndex >= FirstIndexWithoutTree()) return;
  // Finds the first group that starts after the collider, so the group before it contains the
  // collider. With groups starting at 0, 200 and 300, index 250 belongs to the second one and is
  // stored as 50.
  const auto nextGroup =
      std::upper_bound(_groups.begin(), _groups.end(), colliderIndex,
                       [](std::size_t value, const Group& group) { return value < group.FirstColliderIndex; });
  Group& group = *std::prev(nextGroup);
  group.MovedColliderIndices.push_back(static_cast<std::uint32_t>(colliderIndex - group.FirstColliderIndex));
}

void ColliderSet::Refit() {
  for (Group& group : _groups) Refit(group);
  RebuildTreesIfNeeded();
}

void ColliderSet::Refit(Group& group) {
  const std::vector<std::uint32_t> movedIndices = std::exchange(group.MovedColliderIndices, {});
  const Bounds* boxes = _bounds.data() + group.FirstColliderIndex;
  constexpr std::size_t FULL_REFIT_DIVISOR = 16;  // a complete refit is faster if more than 1 of 16 colliders has moved
  // In groups of fewer than 16 colliders, the quotient is 0, so a single move causes a complete
  // refit.
  if (movedIndices.size() > group.ColliderCount / FULL_REFIT_DIVISOR) {
    group.Tree.Refit(boxes);
    group.QueryCost = group.Tree.QueryCost();
  } else {
    for (const std::uint32_t movedIndex : movedIndices) group.QueryCost += group.Tree.Refit(boxes, movedIndex);
  }
}

void ColliderSet::RebuildTreesIfNeeded() {
  constexpr double MAX_COST_FACTOR = 2;
  // Takes the first costly group. All groups behind it are rebuilt too, because a new tree covers
  // everything up to the end of the arrays.
  const auto costlyGroup = std::find_if(_groups.begin(), _groups.end(), [](const Group& group) {
    return group.QueryCost > MAX_COST_FACTOR * group.QueryCostWhenBuilt;
  });
  std::size_t firstRebuiltIndex =
      costlyGroup != _groups.end() ? costlyGroup->FirstColliderIndex : FirstIndexWithoutTree();
  // Rebuilds everything once gaps prevail: with 400 entries, when more than 264 have been removed.
  if (_removedCount > MAX_COLLIDERS_WITHOUT_TREE + _colliders.size() / 2) firstRebuiltIndex = 0;
  if (_colliders.size() - firstRebuiltIndex <= MAX_COLLIDERS_WITHOUT_TREE &&
      firstRebuiltIndex == FirstIndexWithoutTree())
    return;
  // Also merges groups less than twice as large as the part behind them. With groups of 400 and
  // 100 and a tail of 65, the second is merged (100 < 130) and the first stays (400 >= 330). Group
  // sizes thus at least halve from one to the next, which keeps their number small.
  while (!_groups.empty() && (_groups.back().FirstColliderIndex >= firstRebuiltIndex ||
                              _groups.back().ColliderCount < 2 * (_colliders.size() - firstRebuiltIndex))) {
    firstRebuiltIndex = std::min(firstRebuiltIndex, _groups.back().FirstColliderIndex);
    _groups.pop_back();
  }
  BuildTreeFromIndex(firstRebuiltIndex);
}

// Groups from firstIndex onwards must already be gone from _groups, because their colliders are
// reordered here.
void ColliderSet::BuildTreeFromIndex(std::size_t firstIndex) {
  std::vector<Collider*> groupColliders;
  std::vector<Bounds> groupBounds;
  for (std::size_t index = firstIndex; index < _colliders.size(); ++index) {
    if (!_colliders[index]) {
      --_removedCount;
      continue;
    }
    groupColliders.push_back(_colliders[index]);
    groupBounds.push_back(_bounds[index]);
  }
  _colliders.resize(firstIndex);
  _bounds.resize(firstIndex);
  Group group{.FirstColliderIndex = firstIndex, .ColliderCount = groupColliders.size()};
  // Appends the colliders in the order of the tree's new indices, so that a position in the tree
  // plus firstIndex is a position in both arrays.
  for (const std::uint32_t index : group.Tree.Build(groupBounds)) {
    groupColliders[index]->_indexInSet = _colliders.size();
    _colliders.push_back(groupColliders[index]);
    _bounds.push_back(groupBounds[index]);
  }
  group.QueryCost = group.QueryCostWhenBuilt = group.Tree.QueryCost();
  if (group.ColliderCount > 0) _groups.push_back(std::move(group));
}

std::optional<BoxRay> ColliderSet::ToRootSpace(const Ray& ray) const {
  if (!_movableRoot) return BoxRay(ray.Origin, ray.Direction);
  const LocalFrame rootFrame(*_movableRoot);
  if (rootFrame.HasZeroScale()) return {};
  return BoxRay(rootFrame.PointToLocal(ray.Origin), rootFrame.DirectionToLocal(ray.Direction));
}

std::optional<Bounds> ColliderSet::ToRootSpace(const Bounds& worldArea) const {
  if (!_movableRoot) return worldArea;
  const LocalFrame rootFrame(*_movableRoot);
  if (rootFrame.HasZeroScale()) return {};
  const Vector3 halfSize = worldArea.Size() / 2.0f;
  // Adds up the absolute extents of the three converted axes, so that the result encloses the
  // rotated area. A square with half size 1, rotated by 45 degrees, gets about 1.41 on both axes.
  Vector3 localHalfSize(0);
  for (const Vector3& axis : {RIGHT, UP, FORWARD})
    localHalfSize += glm::abs(rootFrame.DirectionToLocal(axis * halfSize));
  return Bounds::FromCentre(rootFrame.PointToLocal(worldArea.Centre()), localHalfSize * 2.0f);
}

// The stored ray is in root space, so it is only valid for this placement of the root. The version
// lets HasRootMovedSinceWatch() detect a later move.
void ColliderSet::WatchRay(const Ray& ray) {
  _watchedRay = ToRootSpace(ray);
  _watchedRootVersion = _movableRoot ? _movableRoot->PlacementVersion() : 0;
}

bool ColliderSet::IsOnWatchedRay(const Bounds& bounds) const {
  constexpr float NO_LIMIT = std::numeric_limits<float>::max();
  float entryDistance;
  // Without a stored ray, for example because the root had zero scale, all bounds count as being
  // on the ray.
  return !_watchedRay || _watchedRay->Hits(bounds, NO_LIMIT, entryDistance);
}

bool ColliderSet::HasRootMovedSinceWatch() const {
  return _movableRoot && _movableRoot->PlacementVersion() != _watchedRootVersion;
}

}  // namespace plom
