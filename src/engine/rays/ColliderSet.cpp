#include "ColliderSet.h"

#include "LocalFrame.h"

namespace plom {
namespace {
constexpr std::size_t SMALL_COUNT = 64;  // up to this many colliders need no tree
}  // namespace

void ColliderSet::Add(Collider& collider) {
  collider._colliderSet = this;
  collider._indexInSet = _colliders.size();
  _colliders.push_back(&collider);
  _bounds.emplace_back();
}

void ColliderSet::Remove(Collider& collider) {
  const std::size_t index = std::exchange(collider._indexInSet, Collider::NO_INDEX);
  collider._colliderSet = nullptr;
  if (index < CountInTrees()) {
    _colliders[index] = nullptr;
    ++_removedCount;
    return;
  }
  _colliders[index] = _colliders.back();
  _bounds[index] = _bounds.back();
  if (_colliders[index] != &collider) _colliders[index]->_indexInSet = index;
  _colliders.pop_back();
  _bounds.pop_back();
}

void ColliderSet::Move(const Collider& collider, const Bounds& bounds) {
  const std::size_t index = collider._indexInSet;
  _bounds[index] = bounds;
  if (index >= CountInTrees()) return;
  const auto next = std::upper_bound(_groups.begin(), _groups.end(), index,
                                     [](std::size_t value, const Group& group) { return value < group.First; });
  Group& group = *std::prev(next);
  group.MovedIndices.push_back(static_cast<std::uint32_t>(index - group.First));
}

void ColliderSet::Refit() {
  for (Group& group : _groups) Refit(group);
  RebuildTrees();
}

void ColliderSet::Refit(Group& group) {
  const std::vector<std::uint32_t> movedIndices = std::exchange(group.MovedIndices, {});
  const Bounds* boxes = _bounds.data() + group.First;
  constexpr std::size_t FULL_REFIT_DIVISOR = 16;  // a complete refit is faster if more than 1 of 16 has moved
  if (movedIndices.size() > group.Count / FULL_REFIT_DIVISOR) {
    group.Tree.Refit(boxes);
    group.Cost = group.Tree.Cost();
  } else {
    for (const std::uint32_t index : movedIndices) group.Cost += group.Tree.Refit(boxes, index);
  }
}

void ColliderSet::RebuildTrees() {
  constexpr double MAX_COST_GROWTH = 2;
  const auto costlyGroup = std::find_if(_groups.begin(), _groups.end(), [](const Group& group) {
    return group.Cost > MAX_COST_GROWTH * group.CostWhenBuilt;
  });
  std::size_t first = costlyGroup != _groups.end() ? costlyGroup->First : CountInTrees();
  if (_removedCount > SMALL_COUNT + _colliders.size() / 2) first = 0;
  if (_colliders.size() - first <= SMALL_COUNT && first == CountInTrees()) return;
  while (!_groups.empty() &&
         (_groups.back().First >= first || _groups.back().Count < 2 * (_colliders.size() - first))) {
    first = std::min(first, _groups.back().First);
    _groups.pop_back();
  }
  BuildTreeFrom(first);
}

void ColliderSet::BuildTreeFrom(std::size_t first) {
  std::vector<Collider*> colliders;
  std::vector<Bounds> bounds;
  for (std::size_t index = first; index < _colliders.size(); ++index) {
    if (!_colliders[index]) {
      --_removedCount;
      continue;
    }
    colliders.push_back(_colliders[index]);
    bounds.push_back(_bounds[index]);
  }
  _colliders.resize(first);
  _bounds.resize(first);
  Group group{.First = first, .Count = colliders.size()};
  for (const std::uint32_t index : group.Tree.Build(bounds)) {
    colliders[index]->_indexInSet = _colliders.size();
    _colliders.push_back(colliders[index]);
    _bounds.push_back(bounds[index]);
  }
  group.Cost = group.CostWhenBuilt = group.Tree.Cost();
  if (group.Count > 0) _groups.push_back(std::move(group));
}

std::optional<BoxRay> ColliderSet::ToLocal(const Ray& ray) const {
  if (!_movableRoot) return BoxRay(ray.Origin, ray.Direction);
  const LocalFrame frame(*_movableRoot);
  if (frame.HasZeroScale()) return {};
  return BoxRay(frame.Point(ray.Origin), frame.Direction(ray.Direction));
}

std::optional<Bounds> ColliderSet::ToLocal(const Bounds& area) const {
  if (!_movableRoot) return area;
  const LocalFrame frame(*_movableRoot);
  if (frame.HasZeroScale()) return {};
  const Vector3 half = area.Size() / 2.0f;
  Vector3 halfExtent(0);
  for (const Vector3& side : {RIGHT, UP, FORWARD}) halfExtent += glm::abs(frame.Direction(side * half));
  return Bounds::FromCentre(frame.Point(area.Centre()), halfExtent * 2.0f);
}

void ColliderSet::WatchRay(const Ray& ray) {
  _watchedRay = ToLocal(ray);
  _watchedRootVersion = _movableRoot ? _movableRoot->PlacementVersion() : 0;
}

bool ColliderSet::IsOnWatchedRay(const Bounds& bounds) const {
  constexpr float NO_LIMIT = std::numeric_limits<float>::max();
  float entry;
  return !_watchedRay || _watchedRay->Hits(bounds, NO_LIMIT, entry);
}

bool ColliderSet::HasRootMovedSinceWatch() const {
  return _movableRoot && _movableRoot->PlacementVersion() != _watchedRootVersion;
}

}  // namespace plom
