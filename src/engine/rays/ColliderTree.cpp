#include "ColliderTree.h"

#include "Mesh.h"

namespace plom {
namespace {
constexpr std::size_t FEW = 64;  // are asked one by one
}  // namespace

ColliderTree& ColliderTree::OfScene() {
  static ColliderTree tree;
  return tree;
}

void ColliderTree::Add(Collider& collider) {
  collider._place = _colliders.size();
  _colliders.push_back(&collider);
  _bounds.emplace_back();
  if (collider.HasPlainFields()) _plain.push_back(&collider);
  NoteChange(collider);
}

void ColliderTree::Remove(Collider& collider) {
  const std::size_t place = std::exchange(collider._place, Collider::NOWHERE);
  if (place == Collider::NOWHERE) return;
  CompareWithWatched(collider, _bounds[place]);
  if (collider.HasPlainFields()) std::erase(_plain, &collider);
  if (collider._change != Collider::NOWHERE) _changed[std::exchange(collider._change, Collider::NOWHERE)] = nullptr;
  if (place < GroupedCount()) {
    _colliders[place] = nullptr;
    ++_holes;
    return;
  }
  _colliders[place] = _colliders.back();
  _bounds[place] = _bounds.back();
  if (_colliders[place] != &collider) _colliders[place]->_place = place;
  _colliders.pop_back();
  _bounds.pop_back();
}

void ColliderTree::NoteChange(Collider& collider) {
  if (collider._place == Collider::NOWHERE || collider._change != Collider::NOWHERE) return;
  collider._change = _changed.size();
  _changed.push_back(&collider);
}

void ColliderTree::Watch(const Ray& ray, std::uint32_t layerMask) {
  Update();
  _watched = Watched{BoxRay(ray.Origin, ray.Direction), layerMask, false};
}

bool ColliderTree::HasWatchedChanged() {
  Update();
  return !_watched || _watched->HasChanged;
}

void ColliderTree::CompareWithWatched(const Collider& collider, const Bounds& bounds) {
  constexpr float ANYWHERE = std::numeric_limits<float>::max();
  float entry;
  if (!_watched || _watched->HasChanged || !(_watched->LayerMask >> collider.Object().Layer() & 1)) return;
  _watched->HasChanged = _watched->Way.Meets(bounds, ANYWHERE, entry);
}

void ColliderTree::Update() {
  const std::uint64_t before = std::exchange(_seenMeshChanges, Mesh::WatchedChanges());
  const bool hasChangedMesh = _seenMeshChanges != before;
  for (Collider* collider : hasChangedMesh ? _colliders : _plain)
    if (collider && collider->HasNewShape()) NoteChange(*collider);
  if (_changed.empty()) return;
  for (Collider* collider : _changed) {
    if (!collider) continue;
    collider->_change = Collider::NOWHERE;
    Follow(*collider);
  }
  _changed.clear();
  for (Group& group : _groups) Refit(group);
  TakeIntoTrees();
}

void ColliderTree::Follow(const Collider& collider) {
  collider.HasNewShape();  // it is known from now on
  const std::size_t place = collider._place;
  CompareWithWatched(collider, _bounds[place]);
  _bounds[place] = collider.WorldBounds();
  CompareWithWatched(collider, _bounds[place]);
  if (place >= GroupedCount()) return;
  const auto next = std::upper_bound(_groups.begin(), _groups.end(), place,
                                     [](std::size_t wanted, const Group& group) { return wanted < group.First; });
  Group& group = *std::prev(next);
  group.Moved.push_back(static_cast<std::uint32_t>(place - group.First));
}

void ColliderTree::Refit(Group& group) {
  const std::vector<std::uint32_t> moved = std::exchange(group.Moved, {});
  const Bounds* boxes = _bounds.data() + group.First;
  constexpr std::size_t MANY = 16;  // one in so many
  if (moved.size() > group.Count / MANY) {
    group.Tree.Refit(boxes);
    group.Surface = group.Tree.Surface();
  } else {
    for (const std::uint32_t place : moved) group.Surface += group.Tree.Refit(boxes, place);
  }
}

void ColliderTree::TakeIntoTrees() {
  constexpr double SPOILT = 2;
  const auto spoilt = std::find_if(_groups.begin(), _groups.end(), [](const Group& group) {
    return group.Surface > SPOILT * group.SurfaceWhenBuilt;
  });
  std::size_t first = spoilt != _groups.end() ? spoilt->First : GroupedCount();
  if (_holes > FEW + _colliders.size() / 2) first = 0;
  if (_colliders.size() - first <= FEW && first == GroupedCount()) return;
  while (!_groups.empty() &&
         (_groups.back().First >= first || _groups.back().Count < 2 * (_colliders.size() - first))) {
    first = std::min(first, _groups.back().First);
    _groups.pop_back();
  }
  BuildFrom(first);
}

void ColliderTree::BuildFrom(std::size_t first) {
  std::vector<Collider*> colliders;
  std::vector<Bounds> bounds;
  for (std::size_t place = first; place < _colliders.size(); ++place) {
    if (!_colliders[place]) {
      --_holes;
      continue;
    }
    colliders.push_back(_colliders[place]);
    bounds.push_back(_bounds[place]);
  }
  _colliders.resize(first);
  _bounds.resize(first);
  Group group{.First = first, .Count = colliders.size()};
  for (const std::uint32_t index : group.Tree.Build(bounds)) {
    colliders[index]->_place = _colliders.size();
    _colliders.push_back(colliders[index]);
    _bounds.push_back(bounds[index]);
  }
  group.Surface = group.SurfaceWhenBuilt = group.Tree.Surface();
  if (group.Count > 0) _groups.push_back(std::move(group));
}

}  // namespace plom
