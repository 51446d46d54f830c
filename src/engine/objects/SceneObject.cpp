/*
 * Keeps a tree of objects with local positions, rotations and scales, and derives world values on
 * demand. Setters only mark matrices as stale and raise version numbers; LocalToMovableRoot
 * recomputes and caches a matrix when it is read. The cache reaches up to the nearest movable
 * root, so moving that root leaves the matrices below it valid. Creation and teardown go through
 * the current World. Copies are made in two passes: first the objects and components, then the
 * fields, which may refer to them.
 */
#include "SceneObject.h"

#include <array>

#include "World.h"

namespace plom {
namespace {

constexpr int NAMED_LAYER_COUNT = BACKDROP_LAYER;  // the last layer, BACKDROP_LAYER, has no name

std::vector<std::string>& LayerNames() {
  // A name's index is its layer number, so names are only appended. "Default" is layer 0, and the
  // first new name given to LayerByName becomes layer 1.
  static std::vector<std::string> layerNames{"Default"};
  return layerNames;
}

// An axis with scale 0 is flattened and has no inverse, so its coordinate becomes 0 instead of
// infinity or NaN.
Vector3 DivideOrZero(const Vector3& value, const Vector3& divisor) {
  const auto divide = [](float a, float b) { return b == 0 ? 0 : a / b; };
  return {divide(value.x, divisor.x), divide(value.y, divisor.y), divide(value.z, divisor.z)};
}

// A scale of (2, -3, 0) gives (1, -1, 1): zero counts as positive, so a flattened axis keeps its
// direction.
Vector3 SignsOf(const Vector3& scale) { return glm::mix(Vector3(1), Vector3(-1), glm::lessThan(scale, Vector3(0))); }

}  // namespace

int LayerByName(std::string_view name) {
  auto& layerNames = LayerNames();
  const auto foundName = std::find(layerNames.begin(), layerNames.end(), name);
  if (foundName != layerNames.end()) return static_cast<int>(foundName - layerNames.begin());
  if (layerNames.size() == NAMED_LAYER_COUNT)
    throw std::logic_error("There is a name for every layer already; no room for " + std::string(name) + ".");
  layerNames.emplace_back(name);
  return static_cast<int>(layerNames.size()) - 1;
}

SceneObject::~SceneObject() = default;

Ref<SceneObject> SceneObject::Create(std::string name, SceneObject* parent) {
  World& world = World::Current();
  SceneObject* object = world.CreateObject(std::move(name));
  world.AddToParent(object, parent);
  world.UpdateActiveState(object);
  return object;
}

void SceneObject::SetLayer(int layer) {
  if (_layer == layer) return;
  _layer = layer;
  if (_hasBoundsListeners) NotifyBoundsChanged();
}

void SceneObject::SetActive(bool active) {
  _isActive = active;
  World::Current().UpdateActiveState(this);
}

// component->_type has to be set before the call. An object has one placement listener: if several
// components have the hook, the last one added receives the calls.
void SceneObject::AddComponentWithoutHooks(Component* component) {
  component->_object = this;
  _components.push_back(component);
  if (component->_type->HasObjectPlacedHook) _placementListener = component;
  _hasBoundsListeners = _hasBoundsListeners || component->_type->HasBoundsChangedHook;
}

void SceneObject::AddComponentWithHooks(Component* component) {
  AddComponentWithoutHooks(component);
  // The object may have been moved before the component was added, so the component is told now.
  // Only x and y count here: an object at (0, 0, 5) causes no call.
  if (_placementListener == component && Vector2(_localPosition) != Vector2(0)) component->OnObjectPlaced();
  MarkSubtreeChanged();
  if (_isActiveInScene) World::Current().Activate(component);
}

void SceneObject::SetParent(SceneObject* parent, Keep keep) {
  if (parent == _parent) return;
  // IsChildOf also returns true for the object itself, so this rejects the object and everything
  // below it as parents. Either would close the tree to a loop.
  if (parent && parent->IsChildOf(*this)) throw std::invalid_argument(_name + " cannot be placed below itself.");
  const Matrix4 worldMatrix = LocalToWorld();
  const Quaternion worldRotation = Rotation();
  World& world = World::Current();
  world.RemoveFromParent(this);
  world.AddToParent(this, parent);
  if (keep == Keep::WorldPlacement) {
    SetRotation(worldRotation);
    SetLocalScale(Vector3(1));
    // With a local scale of 1, each column is an axis as the new parents stretch it. The old world
    // axis is projected onto it: for an old axis of (6, 0, 0) and a parent scale of 2, 6 * 2 / (2
    // * 2) gives 3, and 3 * 2 is 6 again. An axis that points the opposite way gets a negative
    // scale.
    const Matrix4 unscaledMatrix = LocalToWorld();
    Vector3 localScale;
    for (int axis = 0; axis < 3; ++axis) {
      const Vector3 unscaledAxis(unscaledMatrix[axis]);
      const float squaredLength = glm::dot(unscaledAxis, unscaledAxis);
      localScale[axis] = squaredLength > 0 ? glm::dot(Vector3(worldMatrix[axis]), unscaledAxis) / squaredLength : 0;
    }
    SetLocalScale(localScale);
    SetPosition(Vector3(worldMatrix[3]));
  }
  world.UpdateActiveState(this);
  if (_isDestroyed) world.DestroyLater(this);  // needed, because the old parent no longer destroys this object
}

int SceneObject::SiblingIndex() const {
  const auto& siblings = _parent ? _parent->_children : World::Current().Roots;
  const auto found = std::find(siblings.begin(), siblings.end(), this);
  return found == siblings.end() ? -1 : static_cast<int>(found - siblings.begin());
}

void SceneObject::SetSiblingIndex(int index) {
  if (SiblingIndex() < 0) return;  // not in the scene, for example because Copy() is still creating this object
  auto& siblings = _parent ? _parent->_children : World::Current().Roots;
  siblings.erase(std::remove(siblings.begin(), siblings.end(), this), siblings.end());
  // Clamped after the removal, so the index refers to the list without this object. With two
  // siblings left, index 5 becomes 2, the end. SetAsLastSibling relies on this.
  const auto clampedIndex = std::clamp<std::ptrdiff_t>(index, 0, static_cast<std::ptrdiff_t>(siblings.size()));
  siblings.insert(siblings.begin() + clampedIndex, this);
  MarkSubtreeChanged();
}

void SceneObject::SetAsLastSibling() { SetSiblingIndex(std::numeric_limits<int>::max()); }

SceneObject* SceneObject::FindChild(std::string_view name) const {
  for (SceneObject* child : _children)
    if (IsFoundBySearch(*child) && child->_name == name) return child;
  return nullptr;
}

SceneObject* SceneObject::FindByPath(std::string_view path) const {
  const auto slashIndex = path.find('/');
  // Follows the first matching child only, without trying a second one of the same name.
  SceneObject* child = FindChild(path.substr(0, slashIndex));
  return !child || slashIndex == std::string_view::npos ? child : child->FindByPath(path.substr(slashIndex + 1));
}

std::string SceneObject::Path() const { return (_parent ? _parent->Path() : std::string()) + "/" + _name; }

bool SceneObject::IsChildOf(const SceneObject& other) const {
  for (const SceneObject* object = this; object; object = object->_parent)
    if (object == &other) return true;
  return false;
}

void SceneObject::MarkSubtreeChanged() {
  for (SceneObject* object = this; object; object = object->_parent) ++object->_subtreeVersion;
}

// Marks the matrices of this object and of everything below it as stale. Skips children with a stale matrix, because
// the matrices below them are stale, too. Below a movable root, the matrices stay valid.
void SceneObject::MarkPlacementChanged() {
  _placementVersion = ++_placementChangeCount;
  if (_hasBoundsListeners) NotifyBoundsChanged();
  _isMatrixStale = true;
  if (_isMovableRoot) return;
  for (SceneObject* child : _children)
    if (!child->_isMatrixStale) child->MarkPlacementChanged();
}

void SceneObject::SetAsMovableRoot() {
  // Has to come before the flag is set: a movable root does not pass the mark on, so the children
  // would keep matrices that are relative to the old root.
  MarkPlacementChanged();
  _isMovableRoot = true;
}

void SceneObject::NotifyBoundsChanged() {
  for (Component* component : _components)
    if (component->_type->HasBoundsChangedHook) component->OnBoundsChanged();
}

Matrix4 SceneObject::LocalMatrix() const {
  const glm::mat3 rotation = glm::mat3_cast(_localRotation);
  return {Vector4(rotation[0] * _localScale.x, 0), Vector4(rotation[1] * _localScale.y, 0),
          Vector4(rotation[2] * _localScale.z, 0), Vector4(_localPosition, 1)};
}

const Matrix4& SceneObject::LocalToMovableRoot() const {
  if (_isMatrixStale) {
    const bool isParentMovableRoot = _parent && _parent->_isMovableRoot;
    // Refreshing the parent first keeps the rule that MarkPlacementChanged relies on: below a
    // stale matrix, down to the next movable root, there is no fresh one. It also updates the
    // parent's _movableRoot, which the next statement reads. Directly below a movable root, the
    // local matrix is already the result.
    _localToMovableRoot =
        _parent && !isParentMovableRoot ? _parent->LocalToMovableRoot() * LocalMatrix() : LocalMatrix();
    _movableRoot = _parent && !isParentMovableRoot ? _parent->_movableRoot : _parent;
    _isMatrixStale = false;
  }
  return _localToMovableRoot;
}

Matrix4 SceneObject::LocalToWorld() const {
  const Matrix4& matrix = LocalToMovableRoot();
  return _movableRoot ? _movableRoot->LocalToWorld() * matrix : matrix;
}

Vector3 SceneObject::Position() const { return ToWorld(Vector3(0)); }

void SceneObject::SetPosition(const Vector3& position) {
  SetLocalPosition(_parent ? _parent->ToLocal(position) : position);
}

void SceneObject::SetLocalPosition(const Vector3& position) {
  if (_localPosition != position) {
    _localPosition = position;
    MarkPlacementChanged();
    MarkSubtreeChanged();
  }
  // Called even if the position is the same, unlike the marks above.
  if (_placementListener) _placementListener->OnObjectPlaced();
}

// The object's own scale does not count. Two mirrored parents that cancel each other out still
// give true.
bool SceneObject::HasMirroredParent() const {
  for (const SceneObject* object = _parent; object; object = object->_parent)
    if (glm::any(glm::lessThan(object->_localScale, Vector3(0)))) return true;
  return false;
}

// Applies the rotations and mirrorings of all parents to a direction, but does not change its length.
Vector3 SceneObject::ParentDirectionToWorld(Vector3 direction) const {
  for (const SceneObject* object = _parent; object; object = object->_parent)
    direction = object->_localRotation * (direction * SignsOf(object->_localScale));
  return direction;
}

Vector3 SceneObject::WorldDirectionToParent(const Vector3& direction) const {
  if (!_parent) return direction;
  // Undoes ParentDirectionToWorld from the root down: first the rotation, then the signs, which
  // are their own inverse. The conjugate serves as the inverse because SetLocalRotation keeps
  // rotations at unit length.
  return glm::conjugate(_parent->_localRotation) * _parent->WorldDirectionToParent(direction) *
         SignsOf(_parent->_localScale);
}

// Below a mirrored parent, there may be no rotation that matches all three axes of the matrix. In this case, the result
// matches only forward and up.
Quaternion SceneObject::Rotation() const {
  if (HasMirroredParent()) return LookRotation(DirectionToWorld(FORWARD), DirectionToWorld(UP));
  return _parent ? _parent->Rotation() * _localRotation : _localRotation;
}

// Without mirroring, this solves parent * local = world: below a parent turned by 30 degrees, 90
// degrees about the same axis become 60 locally. Below a mirrored parent, forward and up are
// converted instead, matching how Rotation() reads them.
void SceneObject::SetRotation(const Quaternion& rotation) {
  if (HasMirroredParent())
    SetLocalRotation(LookRotation(WorldDirectionToParent(rotation * FORWARD), WorldDirectionToParent(rotation * UP)));
  else
    SetLocalRotation(_parent ? glm::inverse(_parent->Rotation()) * rotation : rotation);
}

void SceneObject::SetLocalRotation(const Quaternion& rotation) {
  const Quaternion unitRotation = glm::normalize(rotation);
  if (_localRotation == unitRotation) return;
  _localRotation = unitRotation;
  MarkPlacementChanged();
  MarkSubtreeChanged();
}

void SceneObject::SetLocalScale(const Vector3& scale) {
  if (_localScale == scale) return;
  _localScale = scale;
  MarkPlacementChanged();
  MarkSubtreeChanged();
}

Vector3 SceneObject::ToWorld(const Vector3& localPoint) const {
  const Vector3 transformedPoint(LocalToMovableRoot() * Vector4(localPoint, 1));
  return _movableRoot ? _movableRoot->ToWorld(transformedPoint) : transformedPoint;
}

// Transforms the point by one parent after another, since a matrix with a scale of zero has no inverse.
Vector3 SceneObject::ToLocal(const Vector3& worldPoint) const {
  // Position, rotation and scale are undone in the reverse order of LocalMatrix. An object at (1,
  // 0, 0) with scale 2 and no rotation maps x = 5 to (5 - 1) / 2 = 2.
  const Vector3 pointInParent = _parent ? _parent->ToLocal(worldPoint) : worldPoint;
  return DivideOrZero(glm::conjugate(_localRotation) * (pointInParent - _localPosition), _localScale);
}

void SceneObject::RotateAround(const Vector3& worldPoint, const Vector3& axis, float degrees) {
  const Quaternion addedRotation = AngleAxis(degrees, axis);
  // Turns the offset from the point, then the object itself. The added rotation stands on the left
  // because the axis is in world space. Half a turn about z around the origin moves (1, 0, 0) to
  // (-1, 0, 0).
  SetPosition(worldPoint + addedRotation * (Position() - worldPoint));
  SetRotation(addedRotation * Rotation());
}

void SceneObject::LookAt(const Vector3& worldPoint, const Vector3& up) {
  SetRotation(LookRotation(worldPoint - Position(), up));
}

void Destroy(const Ref<SceneObject>& object) {
  SceneObject* objectToDestroy = object.Get();
  if (!objectToDestroy) return;
  World::Current().DestroyLater(objectToDestroy);
  World::Current().MarkDestroyed(objectToDestroy);
}

void Destroy(const Ref<Component>& component) {
  Component* componentToDestroy = component.Get();
  if (!componentToDestroy) return;
  World::Current().DestroyLater(componentToDestroy);
  World::Current().MarkDestroyed(componentToDestroy);
}

void DestroyNow(const Ref<SceneObject>& object) {
  SceneObject* objectToDestroy = object.Get();
  if (!objectToDestroy) return;
  World::Current().MarkDestroyed(objectToDestroy);
  World::Current().TearDown(objectToDestroy);
  // Removed last, so the object keeps its place in the tree while it is torn down.
  World::Current().RemoveFromParent(objectToDestroy);
}

void DestroyNow(const Ref<Component>& component) {
  Component* componentToDestroy = component.Get();
  if (!componentToDestroy) return;
  World::Current().MarkDestroyed(componentToDestroy);
  World::Current().TearDown(componentToDestroy);
}

SceneObject* CopyMap::CopyObjects(const SceneObject& original, SceneObject* parent) {
  World& world = World::Current();
  SceneObject* copy = world.CreateObject(original._name, !parent);
  // Stored before the later steps that can throw, so that Copy() finds the incomplete object and
  // tears it down.
  _copiesByOriginal[&original] = copy;
  if (parent) world.AddToParent(copy, parent);
  copy->_tag = original._tag;
  copy->_layer = original._layer;
  copy->_isActive = original._isActive;
  copy->_localPosition = original._localPosition;
  copy->_localRotation = original._localRotation;
  copy->_localScale = original._localScale;
  copy->_isMovableRoot = original._isMovableRoot;
  for (const Component* component : original._components) {
    if (component->_isDestroyed) continue;
    if (!component->_type->Create) throw std::logic_error("A component of " + original.Path() + " cannot be copied.");
    Component* componentCopy = component->_type->Create();
    componentCopy->_type = component->_type;
    copy->AddComponentWithoutHooks(componentCopy);
    _copiesByOriginal[component] = componentCopy;
  }
  for (const SceneObject* child : original._children)
    if (!child->_isDestroyed) CopyObjects(*child, copy);
  return copy;
}

// This is a separate pass because a field may refer to an object that comes later in the tree, so
// the map has to be complete. Destroyed components and children have no entry and are skipped.
void CopyMap::CopyComponentFields(const SceneObject& original) const {
  for (const Component* component : original._components)
    if (const auto componentCopy = _copiesByOriginal.find(component); componentCopy != _copiesByOriginal.end())
      component->CopyTo(*static_cast<Component*>(componentCopy->second), *this);
  for (const SceneObject* child : original._children) CopyComponentFields(*child);
}

Ref<SceneObject> Copy(const SceneObject& original, SceneObject* parent) {
  World& world = World::Current();
  CopyMap copyMap;
  try {
    // Built without a parent, so a copy that is placed below its own original does not appear
    // among the children being copied.
    copyMap.CopyObjects(original, nullptr);
    copyMap.CopyComponentFields(original);
  } catch (...) {
    if (const auto incompleteCopy = copyMap._copiesByOriginal.find(&original);
        incompleteCopy != copyMap._copiesByOriginal.end())
      world.TearDown(static_cast<SceneObject*>(incompleteCopy->second));
    throw;
  }
  auto* copy = static_cast<SceneObject*>(copyMap._copiesByOriginal.at(&original));
  world.AddToParent(copy, parent);
  world.FinishBuilding(copy);
  return copy;
}

Ref<SceneObject> InstantiateWith(const std::function<void(SceneObject&)>& buildObject, std::string name,
                                 SceneObject* parent) {
  World& world = World::Current();
  SceneObject* object = world.CreateObject(std::move(name), true);
  // Attached before it is built, so buildObject can already use the parent. On an exception,
  // DestroyNow therefore has to take the object out of the tree again.
  world.AddToParent(object, parent);
  try {
    buildObject(*object);
  } catch (...) {
    DestroyNow(object);
    throw;
  }
  world.FinishBuilding(object);
  return object;
}

Ref<SceneObject> Instantiate(Template buildObject, std::string name, SceneObject* parent) {
  return InstantiateWith(buildObject, std::move(name), parent);
}

}  // namespace plom
