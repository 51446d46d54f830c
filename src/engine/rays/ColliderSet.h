// The colliders that one object carries, or those that none does, in trees of their boxes in its space: they stay as
// they are when it moves.
#pragma once

#include <optional>
#include <vector>

#include "BoxTree.h"
#include "Camera.h"
#include "Collider.h"

namespace plom {

class ColliderSet {
 public:
  explicit ColliderSet(const SceneObject* carrier) : _carrier(carrier) {}
  const SceneObject* MovableRoot() const { return _carrier; }
  bool IsEmpty() const { return _colliders.size() == _holes; }

  void Add(Collider& collider);
  void Remove(Collider& collider);
  void Move(const Collider& collider, const Bounds& bounds);
  void Refit();  // after moves

  // From now on, tells whether a box of this space lies on the ray.
  void Watch(const Ray& ray);
  bool IsWatched(const Bounds& bounds) const;
  bool HasMovedUnderWatch() const;
  const Bounds& BoundsOf(const Collider& collider) const { return _bounds[collider._place]; }

  template <class Visit>
  void ForEach(Visit&& visit) const {
    for (Collider* collider : _colliders)
      if (collider) visit(*collider);
  }

  // Calls visit(collider) for those near the ray. The visits may lower the limit.
  template <class Visit>
  void Along(const Ray& ray, const float& limit, Visit&& visit) const {
    const std::optional<BoxRay> way = Led(ray);
    if (!way) return;
    const auto consider = [&](std::size_t place) {
      float entry;
      if (_colliders[place] && way->Meets(_bounds[place], limit, entry)) visit(*_colliders[place]);
    };
    for (const Group& group : _groups)
      group.Tree.Along(*way, limit, [&](std::size_t place) { consider(group.First + place); });
    for (std::size_t place = GroupedCount(); place < _colliders.size(); ++place) consider(place);
  }

  // Calls visit(collider) for those near the area.
  template <class Visit>
  void Within(const Bounds& worldArea, Visit&& visit) const {
    const std::optional<Bounds> area = Led(worldArea);
    if (!area) return;
    const auto consider = [&](std::size_t place) {
      if (_colliders[place] && _bounds[place].Intersects(*area)) visit(*_colliders[place]);
      return false;
    };
    for (const Group& group : _groups)
      group.Tree.Find([&](const Bounds& box) { return box.Intersects(*area); },
                      [&](std::size_t place) { return consider(group.First + place); });
    for (std::size_t place = GroupedCount(); place < _colliders.size(); ++place) consider(place);
  }

 private:
  // Neighbours in the lists below that share a tree.
  struct Group {
    std::size_t First = 0;
    std::size_t Count = 0;
    BoxTree Tree;
    double Surface = 0;
    double SurfaceWhenBuilt = 0;
    std::vector<std::uint32_t> Moved;  // since the last look
  };

  std::size_t GroupedCount() const { return _groups.empty() ? 0 : _groups.back().First + _groups.back().Count; }
  // From the world into this space; none where a scale of 0 leaves no way.
  std::optional<BoxRay> Led(const Ray& ray) const;
  std::optional<Bounds> Led(const Bounds& area) const;
  void Refit(Group& group);
  void TakeIntoTrees();
  void BuildFrom(std::size_t first);

  const SceneObject* _carrier;
  // Each group is at least twice as large as the next, so that few of them hold many, and one that comes costs little.
  // Where one has left there is a hole; behind the groups stand the newest.
  std::vector<Collider*> _colliders;
  std::vector<Bounds> _bounds;
  std::vector<Group> _groups;
  std::size_t _holes = 0;
  std::optional<BoxRay> _watched;
  std::uint64_t _placementWhenWatched = 0;
};

}  // namespace plom
