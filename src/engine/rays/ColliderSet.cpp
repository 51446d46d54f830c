#include "ColliderSet.h"

#include "LocalFrame.h"

namespace plom {
namespace {
constexpr std::size_t FEW = 64;  // are asked one by one
}  // namespace

void ColliderSet::Add(Collider& collider) {
  collider._home = this;
  collider._place = _colliders.size();
  _colliders.push_back(&collider);
  _bounds.emplace_back();
}

void ColliderSet::Remove(Collider& collider) {
  const std::size_t place = std::exchange(collider._place, Collider::NOWHERE);
  collider._home = nullptr;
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

void ColliderSet::Move(const Collider& collider, const Bounds& bounds) {
  const std::size_t place = collider._place;
  _bounds[place] = bounds;
  if (place >= GroupedCount()) return;
  const auto next = std::upper_bound(_groups.begin(), _groups.end(), place,
                                     [](std::size_t wanted, const Group& group) { return wanted < group.First; });
  Group& group = *std::prev(next);
  group.Moved.push_back(static_cast<std::uint32_t>(place - group.First));
}

void ColliderSet::Refit() {
  for (Group& group : _groups) Refit(group);
  TakeIntoTrees();
}

void ColliderSet::Refit(Group& group) {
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

void ColliderSet::TakeIntoTrees() {
  constexpr double SPOILT = 2;
  const auto spoilt = std::find_if(_groups.begin(), _groups.end(),
                                   [](const Group& group) { return group.Surface > SPOILT * group.SurfaceWhenBuilt; });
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

void ColliderSet::BuildFrom(std::size_t first) {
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

std::optional<BoxRay> ColliderSet::Led(const Ray& ray) const {
  if (!_carrier) return BoxRay(ray.Origin, ray.Direction);
  const LocalFrame frame(*_carrier);
  if (frame.HasZeroScale()) return {};
  return BoxRay(frame.Point(ray.Origin), frame.Direction(ray.Direction));
}

std::optional<Bounds> ColliderSet::Led(const Bounds& area) const {
  if (!_carrier) return area;
  const LocalFrame frame(*_carrier);
  if (frame.HasZeroScale()) return {};
  const Vector3 half = area.Size() / 2.0f;
  Vector3 reach(0);
  for (const Vector3& side : {RIGHT, UP, FORWARD}) reach += glm::abs(frame.Direction(side * half));
  return Bounds::FromCentre(frame.Point(area.Centre()), reach * 2.0f);
}

void ColliderSet::Watch(const Ray& ray) {
  _watched = Led(ray);
  _placementWhenWatched = _carrier ? _carrier->PlacementVersion() : 0;
}

bool ColliderSet::IsWatched(const Bounds& bounds) const {
  constexpr float ANYWHERE = std::numeric_limits<float>::max();
  float entry;
  return !_watched || _watched->Meets(bounds, ANYWHERE, entry);
}

bool ColliderSet::HasMovedUnderWatch() const {
  return _carrier && _carrier->PlacementVersion() != _placementWhenWatched;
}

}  // namespace plom
