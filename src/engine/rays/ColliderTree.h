// All enabled colliders of the scene, in trees. Each query first updates the trees.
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
  void MarkChanged(Collider& collider);  // its shape or placement

  // From now on, records whether colliders on these layers are added, removed or changed along the ray.
  void WatchRay(const Ray& ray, std::uint32_t layerMask);
  bool HasWatchedRayChanged();

  // Calls visit(collider) for the colliders whose bounding box the ray hits. It may lower `limit` to skip farther ones.
  template <class Visit>
  void VisitAlongRay(const Ray& ray, const float& limit, Visit&& visit) {
    Update();
    for (const auto& set : _sets) set->VisitAlongRay(ray, limit, visit);
  }

  // Calls visit(collider) for the colliders whose bounding box overlaps the area.
  template <class Visit>
  void VisitInArea(const Bounds& area, Visit&& visit) {
    Update();
    for (const auto& set : _sets) set->VisitInArea(area, visit);
  }

 private:
  void Update();
  void UpdateSetOf(Collider& collider);
  ColliderSet& SetFor(const SceneObject* movableRoot);
  void RemoveEmptySets();
  void CheckWatchedRay(const Collider& collider);

  std::vector<std::unique_ptr<ColliderSet>> _sets;  // one for each movable root, and one for all other colliders
  std::vector<Collider*> _changedColliders;         // null for those that were removed
  std::vector<Collider*> _collidersWithPublicFields;
  std::uint64_t _handledMeshChanges = 0;
  std::uint32_t _watchedLayers = 0;
  bool _hasWatchedRayChanged = true;
};

}  // namespace plom
