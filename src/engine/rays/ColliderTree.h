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
  void MarkChanged(Collider& collider);  // after a change of its shape, placement or layer

  // Records from now on whether colliders on the layers of the mask are added, removed or changed along the ray.
  void WatchRay(const Ray& ray, std::uint32_t layerMask);
  bool HasChangeOnWatchedRay();

  // Calls visit(collider) for the colliders whose bounding box the ray hits. To skip farther colliders, visit may lower
  // the variable that `limit` refers to.
  template <class Visit>
  void VisitAlongRay(const Ray& ray, const float& limit, Visit&& visit) {
    Update();
    for (const auto& colliderSet : _colliderSets) colliderSet->VisitAlongRay(ray, limit, visit);
  }

  // Calls visit(collider) for the colliders whose bounding box overlaps the area.
  template <class Visit>
  void VisitInArea(const Bounds& area, Visit&& visit) {
    Update();
    for (const auto& colliderSet : _colliderSets) colliderSet->VisitInArea(area, visit);
  }

 private:
  void Update();
  void UpdateSetAndBounds(Collider& collider);
  ColliderSet& FindOrAddSet(const SceneObject* movableRoot);
  void RemoveEmptySets();
  // Sets _hasChangeOnWatchedRay if the collider is on the watched ray and layers.
  void RecordIfOnWatchedRay(const Collider& collider);

  // One set for the colliders below each movable root, and one set for all other colliders.
  std::vector<std::unique_ptr<ColliderSet>> _colliderSets;
  std::vector<Collider*> _changedColliders;  // removed colliders are null
  std::vector<Collider*> _collidersWithPublicFields;
  std::uint64_t _handledMeshChangeCount = 0;  // Mesh::WatchedMeshChangeCount() at the last Update()
  std::uint32_t _watchedLayerMask = 0;
  bool _hasChangeOnWatchedRay = true;
};

}  // namespace plom
