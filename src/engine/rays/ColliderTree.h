// The colliders that take part in the scene, in a tree that follows them when a ray or a box asks.
#pragma once

#include <vector>

#include "BoxTree.h"
#include "Camera.h"
#include "Collider.h"
#include "Mesh.h"

namespace plom {

class ColliderTree {
 public:
  static ColliderTree& OfScene();
  void Add(Collider& collider);
  void Remove(Collider& collider);

  // Calls visit(collider) for those near the ray. The visits may lower the limit.
  template <class Visit>
  void Along(const Ray& ray, const float& limit, Visit&& visit) {
    Update();
    const BoxRay boxRay(ray.Origin, ray.Direction);
    const auto consider = [&](std::size_t place) {
      float entry;
      if (_colliders[place] && boxRay.Meets(_bounds[place], limit, entry)) visit(*_colliders[place]);
    };
    _tree.Along(boxRay, limit, consider);
    for (std::size_t place = _inTree; place < _colliders.size(); ++place) consider(place);
  }

  // Calls visit(collider) for those near the area.
  template <class Visit>
  void Within(const Bounds& area, Visit&& visit) {
    Update();
    const auto consider = [&](std::size_t place) {
      if (_colliders[place] && _bounds[place].Intersects(area)) visit(*_colliders[place]);
      return false;
    };
    _tree.Find([&](const Bounds& box) { return box.Intersects(area); }, consider);
    for (std::size_t place = _inTree; place < _colliders.size(); ++place) consider(place);
  }

 private:
  void Update();
  void Build();
  // Everything that can change the bounds of a mesh's collider has raised one of these.
  static std::uint64_t Changes() { return SceneObject::WatchedMoves() + Mesh::Changes(); }

  // By their places in the tree, with holes where one has left; behind them those that have come since it was built.
  std::vector<Collider*> _colliders;
  std::vector<Bounds> _bounds;
  std::size_t _inTree = 0;
  std::size_t _holes = 0;
  BoxTree _tree;
  double _surfaceWhenBuilt = 0;
  std::vector<Collider*> _plain;  // asked before each ray; the others only after changes
  std::uint64_t _seenChanges = 0;
};

}  // namespace plom
