// The colliders that take part in the scene, in trees that follow them when a ray or a box asks.
#pragma once

#include <vector>

#include "BoxTree.h"
#include "Camera.h"
#include "Collider.h"

namespace plom {

class ColliderTree {
 public:
  static ColliderTree& OfScene();
  void Add(Collider& collider);
  void Remove(Collider& collider);
  void NoteChange(Collider& collider);  // of its shape or place

  // From now on, notes whether colliders on these layers come, go or change along the ray.
  void Watch(const Ray& ray, std::uint32_t layerMask);
  bool HasWatchedChanged();

  // Calls visit(collider) for those near the ray. The visits may lower the limit.
  template <class Visit>
  void Along(const Ray& ray, const float& limit, Visit&& visit) {
    Update();
    const BoxRay boxRay(ray.Origin, ray.Direction);
    const auto consider = [&](std::size_t place) {
      float entry;
      if (_colliders[place] && boxRay.Meets(_bounds[place], limit, entry)) visit(*_colliders[place]);
    };
    for (const Group& group : _groups)
      group.Tree.Along(boxRay, limit, [&](std::size_t place) { consider(group.First + place); });
    for (std::size_t place = GroupedCount(); place < _colliders.size(); ++place) consider(place);
  }

  // Calls visit(collider) for those near the area.
  template <class Visit>
  void Within(const Bounds& area, Visit&& visit) {
    Update();
    const auto consider = [&](std::size_t place) {
      if (_colliders[place] && _bounds[place].Intersects(area)) visit(*_colliders[place]);
      return false;
    };
    for (const Group& group : _groups)
      group.Tree.Find([&](const Bounds& box) { return box.Intersects(area); },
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
  void Update();
  void Follow(const Collider& collider);
  void CompareWithWatched(const Collider& collider, const Bounds& bounds);
  void Refit(Group& group);
  void TakeIntoTrees();
  void BuildFrom(std::size_t first);

  // Each group is at least twice as large as the next, so that few of them hold many, and one that comes costs little.
  // Where one has left there is a hole; behind the groups stand the newest.
  std::vector<Collider*> _colliders;
  std::vector<Bounds> _bounds;
  std::vector<Group> _groups;
  std::size_t _holes = 0;
  std::vector<Collider*> _changed;  // with holes, too
  std::vector<Collider*> _plain;
  std::uint64_t _seenMeshChanges = 0;
  struct Watched {
    BoxRay Way;
    std::uint32_t LayerMask;
    bool HasChanged;
  };
  std::optional<Watched> _watched;
};

}  // namespace plom
