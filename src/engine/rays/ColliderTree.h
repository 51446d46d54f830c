// The colliders that take part in the scene, in trees that follow them when a ray or a box asks.
#pragma once

#include <memory>
#include <vector>

#include "ColliderSet.h"

namespace plom {

class ColliderTree {
 public:
  static ColliderTree& OfScene();
  void Add(Collider& collider);
  void Remove(Collider& collider);
  void MarkChanged(Collider& collider);  // of its shape or place

  // From now on, notes whether colliders on these layers come, go or change along the ray.
  void Watch(const Ray& ray, std::uint32_t layerMask);
  bool HasWatchedChanged();

  // Calls visit(collider) for those near the ray. The visits may lower the limit.
  template <class Visit>
  void Along(const Ray& ray, const float& limit, Visit&& visit) {
    Update();
    for (const auto& home : _homes) home->Along(ray, limit, visit);
  }

  // Calls visit(collider) for those near the area.
  template <class Visit>
  void Within(const Bounds& area, Visit&& visit) {
    Update();
    for (const auto& home : _homes) home->Within(area, visit);
  }

 private:
  void Update();
  void Follow(Collider& collider);
  ColliderSet& HomeOf(const SceneObject* carrier);
  void ForgetEmptyHomes();
  void CompareWithWatched(const Collider& collider);

  std::vector<std::unique_ptr<ColliderSet>> _homes;  // one for each object that carries some, and one for the rest
  std::vector<Collider*> _changed;                   // with holes
  std::vector<Collider*> _plain;
  std::uint64_t _seenMeshChanges = 0;
  std::uint32_t _watchedLayers = 0;
  bool _hasWatchedChanged = true;
};

}  // namespace plom
