#include "ColliderTree.h"

#include <numeric>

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
}

void ColliderTree::Remove(Collider& collider) {
  const std::size_t place = collider._place;
  if (place >= _colliders.size() || _colliders[place] != &collider) return;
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

bool ColliderTree::Follow(std::size_t place) {
  const Collider* collider = _colliders[place];
  if (!collider || !collider->HasChanged()) return false;
  _bounds[place] = collider->WorldBounds();
  return true;
}

void ColliderTree::Update() {
  bool hasMoved = false;
  for (const std::uint32_t place : _byAddress) hasMoved = Follow(place) || hasMoved;
  for (std::size_t place = _inTree; place < _colliders.size(); ++place) Follow(place);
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
  _byAddress.resize(_inTree);
  std::iota(_byAddress.begin(), _byAddress.end(), 0);
  std::sort(_byAddress.begin(), _byAddress.end(),
            [&](std::uint32_t a, std::uint32_t b) { return std::less<>()(_colliders[a], _colliders[b]); });
  _surfaceWhenBuilt = _tree.Surface();
}

}  // namespace plom
