#include "ColliderTree.h"

namespace plom {

ColliderTree& ColliderTree::OfScene() {
  static ColliderTree tree;
  return tree;
}

void ColliderTree::Add(Collider& collider) {
  collider._place = _colliders.size();
  collider._placementVersion = 0;
  _colliders.push_back(&collider);
  _bounds.emplace_back();
  _seenChanges = 0;
  collider.Object().WatchMoves();
  if (collider.HasPlainFields()) _plain.push_back(&collider);
}

void ColliderTree::Remove(Collider& collider) {
  const std::size_t place = collider._place;
  if (place >= _colliders.size() || _colliders[place] != &collider) return;
  std::erase(_plain, &collider);
  if (place < _inTree) {
    _colliders[place] = nullptr;
    ++_holes;
    return;
  }
  _colliders[place] = _colliders.back();
  _bounds[place] = _bounds.back();
  _colliders[place]->_place = place;
  _colliders.pop_back();
  _bounds.pop_back();
}

void ColliderTree::Update() {
  bool hasMoved = false;
  const auto follow = [&](std::size_t place) {
    const Collider* collider = _colliders[place];
    if (!collider || !collider->HasChanged()) return;
    _bounds[place] = collider->WorldBounds();
    hasMoved = hasMoved || place < _inTree;
  };
  if (_seenChanges == Changes()) {
    for (const Collider* collider : _plain) follow(collider->_place);
  } else {
    for (std::size_t place = 0; place < _colliders.size(); ++place) follow(place);
    _seenChanges = Changes();
  }
  constexpr std::size_t FEW = 64;
  const std::size_t late = _colliders.size() - _inTree;
  if (late > FEW + _inTree / 8 || _holes > FEW + _inTree / 2) return Build();
  if (!hasMoved) return;
  _tree.Refit(_bounds);
  constexpr double SPOILT = 2;
  if (_tree.Surface() > SPOILT * _surfaceWhenBuilt) Build();
}

void ColliderTree::Build() {
  std::vector<Collider*> colliders;
  std::vector<Bounds> bounds;
  for (std::size_t place = 0; place < _colliders.size(); ++place) {
    if (!_colliders[place]) continue;
    colliders.push_back(_colliders[place]);
    bounds.push_back(_bounds[place]);
  }
  _colliders.clear();
  _bounds.clear();
  for (const std::uint32_t index : _tree.Build(bounds)) {
    colliders[index]->_place = _colliders.size();
    _colliders.push_back(colliders[index]);
    _bounds.push_back(bounds[index]);
  }
  _inTree = _colliders.size();
  _holes = 0;
  _surfaceWhenBuilt = _tree.Surface();
}

}  // namespace plom
