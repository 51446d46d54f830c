#include "SceneObject.h"

#include <array>

#include "World.h"

namespace plom {
namespace {

constexpr int LAYERS = BACKDROP_LAYER;  // with names

std::vector<std::string>& LayerNames() {
  static std::vector<std::string> names{"Default"};
  return names;
}

Vector3 Divided(const Vector3& value, const Vector3& by) {
  const auto divide = [](float a, float b) { return b == 0 ? 0 : a / b; };
  return {divide(value.x, by.x), divide(value.y, by.y), divide(value.z, by.z)};
}

Vector3 Signs(const Vector3& scale) { return glm::mix(Vector3(1), Vector3(-1), glm::lessThan(scale, Vector3(0))); }

}  // namespace

int LayerByName(std::string_view name) {
  auto& names = LayerNames();
  const auto found = std::find(names.begin(), names.end(), name);
  if (found != names.end()) return static_cast<int>(found - names.begin());
  if (names.size() == LAYERS)
    throw std::logic_error("There is a name for every layer already; no room for " + std::string(name) + ".");
  names.emplace_back(name);
  return static_cast<int>(names.size()) - 1;
}

SceneObject::~SceneObject() = default;

Ref<SceneObject> SceneObject::Create(std::string name, SceneObject* parent) {
  World& world = World::Current();
  SceneObject* object = world.Make(std::move(name));
  world.Place(object, parent);
  world.UpdateActivity(object);
  return object;
}

void SceneObject::SetLayer(int layer) {
  if (_layer == layer) return;
  _layer = layer;
  if (_isWatched) BoundsChanged();
}

void SceneObject::SetActive(bool active) {
  _isActive = active;
  World::Current().UpdateActivity(this);
}

void SceneObject::Know(Component* component) {
  component->_object = this;
  _components.push_back(component);
  if (component->_type->PlacesObject) _placer = component;
  _isWatched = _isWatched || component->_type->WatchesBounds;
}

void SceneObject::Attach(Component* component) {
  Know(component);
  if (_placer == component && Vector2(_localPosition) != Vector2(0)) component->OnObjectPlaced();
  SubtreeChanged();
  if (_isActiveInScene) World::Current().Run(component);
}

void SceneObject::SetParent(SceneObject* parent, Keep keep) {
  if (parent == _parent) return;
  if (parent && parent->IsChildOf(*this)) throw std::invalid_argument(_name + " cannot be placed below itself.");
  const Matrix4 place = LocalToWorld();
  const Quaternion rotation = Rotation();
  World& world = World::Current();
  world.Remove(this);
  world.Place(this, parent);
  if (keep == Keep::WorldPlacement) {
    SetRotation(rotation);
    SetLocalScale(Vector3(1));
    const Matrix4 unscaled = LocalToWorld();
    Vector3 scale;
    for (int axis = 0; axis < 3; ++axis) {
      const Vector3 side(unscaled[axis]);
      const float square = glm::dot(side, side);
      scale[axis] = square > 0 ? glm::dot(Vector3(place[axis]), side) / square : 0;
    }
    SetLocalScale(scale);
    SetPosition(Vector3(place[3]));
  }
  world.UpdateActivity(this);
  if (_isDoomed) world.DestroyLater(this);  // its old parent does not take it along
}

int SceneObject::SiblingIndex() const {
  const auto& siblings = _parent ? _parent->_children : World::Current().Roots;
  const auto place = std::find(siblings.begin(), siblings.end(), this);
  return place == siblings.end() ? -1 : static_cast<int>(place - siblings.begin());
}

void SceneObject::SetSiblingIndex(int index) {
  if (SiblingIndex() < 0) return;  // a copy has none until it is whole
  auto& siblings = _parent ? _parent->_children : World::Current().Roots;
  siblings.erase(std::remove(siblings.begin(), siblings.end(), this), siblings.end());
  const auto place = std::clamp<std::ptrdiff_t>(index, 0, static_cast<std::ptrdiff_t>(siblings.size()));
  siblings.insert(siblings.begin() + place, this);
  SubtreeChanged();
}

void SceneObject::SetAsLastSibling() { SetSiblingIndex(std::numeric_limits<int>::max()); }

SceneObject* SceneObject::FindChild(std::string_view name) const {
  for (SceneObject* child : _children)
    if (Finds(*child) && child->_name == name) return child;
  return nullptr;
}

SceneObject* SceneObject::FindByPath(std::string_view path) const {
  const auto end = path.find('/');
  SceneObject* child = FindChild(path.substr(0, end));
  return !child || end == std::string_view::npos ? child : child->FindByPath(path.substr(end + 1));
}

std::string SceneObject::Path() const { return (_parent ? _parent->Path() : std::string()) + "/" + _name; }

bool SceneObject::IsChildOf(const SceneObject& other) const {
  for (const SceneObject* object = this; object; object = object->_parent)
    if (object == &other) return true;
  return false;
}

void SceneObject::SubtreeChanged() {
  for (SceneObject* object = this; object; object = object->_parent) ++object->_subtreeVersion;
}

// Children of an object whose matrix is stale have stale ones too, so the walk can stop there. Those that are carried
// keep theirs.
void SceneObject::PlacementChanged() {
  _placementVersion = ++_placementChanges;
  if (_isWatched) BoundsChanged();
  _isMatrixStale = true;
  if (_carriesAll) return;
  for (SceneObject* child : _children)
    if (!child->_isMatrixStale) child->PlacementChanged();
}

void SceneObject::SetAsMovableRoot() {
  PlacementChanged();
  _carriesAll = true;
}

void SceneObject::BoundsChanged() {
  for (Component* component : _components)
    if (component->_type->WatchesBounds) component->OnBoundsChanged();
}

Matrix4 SceneObject::LocalMatrix() const {
  const glm::mat3 turned = glm::mat3_cast(_localRotation);
  return {Vector4(turned[0] * _localScale.x, 0), Vector4(turned[1] * _localScale.y, 0),
          Vector4(turned[2] * _localScale.z, 0), Vector4(_localPosition, 1)};
}

const Matrix4& SceneObject::LocalToMovableRoot() const {
  if (_isMatrixStale) {
    const bool isCarriedByParent = _parent && _parent->_carriesAll;
    _localToCarrier = _parent && !isCarriedByParent ? _parent->LocalToMovableRoot() * LocalMatrix() : LocalMatrix();
    _carrier = _parent && !isCarriedByParent ? _parent->_carrier : _parent;
    _isMatrixStale = false;
  }
  return _localToCarrier;
}

Matrix4 SceneObject::LocalToWorld() const {
  const Matrix4& place = LocalToMovableRoot();
  return _carrier ? _carrier->LocalToWorld() * place : place;
}

Vector3 SceneObject::Position() const { return ToWorld(Vector3(0)); }

void SceneObject::SetPosition(const Vector3& position) {
  SetLocalPosition(_parent ? _parent->ToLocal(position) : position);
}

void SceneObject::SetLocalPosition(const Vector3& position) {
  if (_localPosition != position) {
    _localPosition = position;
    PlacementChanged();
    SubtreeChanged();
  }
  if (_placer) _placer->OnObjectPlaced();
}

bool SceneObject::IsBelowMirror() const {
  for (const SceneObject* object = _parent; object; object = object->_parent)
    if (glm::any(glm::lessThan(object->_localScale, Vector3(0)))) return true;
  return false;
}

// Through the turns and mirrors above, but not their sizes.
Vector3 SceneObject::TurnedToWorld(Vector3 direction) const {
  for (const SceneObject* object = _parent; object; object = object->_parent)
    direction = object->_localRotation * (direction * Signs(object->_localScale));
  return direction;
}

Vector3 SceneObject::TurnedToLocal(const Vector3& direction) const {
  if (!_parent) return direction;
  return glm::conjugate(_parent->_localRotation) * _parent->TurnedToLocal(direction) * Signs(_parent->_localScale);
}

// Below a mirror no rotation shows all three axes as they are drawn: forward and up count.
Quaternion SceneObject::Rotation() const {
  if (IsBelowMirror()) return LookRotation(DirectionToWorld(FORWARD), DirectionToWorld(UP));
  return _parent ? _parent->Rotation() * _localRotation : _localRotation;
}

void SceneObject::SetRotation(const Quaternion& rotation) {
  if (IsBelowMirror())
    SetLocalRotation(LookRotation(TurnedToLocal(rotation * FORWARD), TurnedToLocal(rotation * UP)));
  else
    SetLocalRotation(_parent ? glm::inverse(_parent->Rotation()) * rotation : rotation);
}

void SceneObject::SetLocalRotation(const Quaternion& rotation) {
  const Quaternion unit = glm::normalize(rotation);
  if (_localRotation == unit) return;
  _localRotation = unit;
  PlacementChanged();
  SubtreeChanged();
}

void SceneObject::SetLocalScale(const Vector3& scale) {
  if (_localScale == scale) return;
  _localScale = scale;
  PlacementChanged();
  SubtreeChanged();
}

Vector3 SceneObject::ToWorld(const Vector3& localPoint) const {
  const Vector3 place(LocalToMovableRoot() * Vector4(localPoint, 1));
  return _carrier ? _carrier->ToWorld(place) : place;
}

// Step by step, since a matrix with a scale of zero has no inverse.
Vector3 SceneObject::ToLocal(const Vector3& worldPoint) const {
  const Vector3 point = _parent ? _parent->ToLocal(worldPoint) : worldPoint;
  return Divided(glm::conjugate(_localRotation) * (point - _localPosition), _localScale);
}

void SceneObject::RotateAround(const Vector3& worldPoint, const Vector3& axis, float degrees) {
  const Quaternion turn = AngleAxis(degrees, axis);
  SetPosition(worldPoint + turn * (Position() - worldPoint));
  SetRotation(turn * Rotation());
}

void SceneObject::LookAt(const Vector3& worldPoint, const Vector3& up) {
  SetRotation(LookRotation(worldPoint - Position(), up));
}

void Destroy(const Ref<SceneObject>& object) {
  SceneObject* target = object.Get();
  if (!target) return;
  World::Current().DestroyLater(target);
  World::Current().MarkDestroyed(target);
}

void Destroy(const Ref<Component>& component) {
  Component* target = component.Get();
  if (!target) return;
  World::Current().DestroyLater(target);
  World::Current().MarkDestroyed(target);
}

void DestroyNow(const Ref<SceneObject>& object) {
  SceneObject* target = object.Get();
  if (!target) return;
  World::Current().MarkDestroyed(target);
  World::Current().End(target);
  World::Current().Remove(target);
}

void DestroyNow(const Ref<Component>& component) {
  Component* target = component.Get();
  if (!target) return;
  World::Current().MarkDestroyed(target);
  World::Current().End(target);
}

SceneObject* CopyMap::CopyObjects(const SceneObject& original, SceneObject* parent) {
  World& world = World::Current();
  SceneObject* copy = world.Make(original._name, !parent);
  _copies[&original] = copy;
  if (parent) world.Place(copy, parent);
  copy->_tag = original._tag;
  copy->_layer = original._layer;
  copy->_isActive = original._isActive;
  copy->_localPosition = original._localPosition;
  copy->_localRotation = original._localRotation;
  copy->_localScale = original._localScale;
  copy->_carriesAll = original._carriesAll;
  for (const Component* component : original._components) {
    if (component->_isDoomed) continue;
    if (!component->_type->Make) throw std::logic_error("A component of " + original.Path() + " cannot be copied.");
    Component* made = component->_type->Make();
    made->_type = component->_type;
    copy->Know(made);
    _copies[component] = made;
  }
  for (const SceneObject* child : original._children)
    if (!child->_isDoomed) CopyObjects(*child, copy);
  return copy;
}

void CopyMap::CopyFields(const SceneObject& original) const {
  for (const Component* component : original._components)
    if (const auto copy = _copies.find(component); copy != _copies.end())
      component->CopyTo(*static_cast<Component*>(copy->second), *this);
  for (const SceneObject* child : original._children) CopyFields(*child);
}

Ref<SceneObject> Copy(const SceneObject& original, SceneObject* parent) {
  World& world = World::Current();
  CopyMap map;
  try {
    map.CopyObjects(original, nullptr);
    map.CopyFields(original);
  } catch (...) {
    if (const auto half = map._copies.find(&original); half != map._copies.end())
      world.End(static_cast<SceneObject*>(half->second));
    throw;
  }
  auto* copy = static_cast<SceneObject*>(map._copies.at(&original));
  world.Place(copy, parent);
  world.Finish(copy);
  return copy;
}

Ref<SceneObject> InstantiateWith(const std::function<void(SceneObject&)>& build, std::string name,
                                 SceneObject* parent) {
  World& world = World::Current();
  SceneObject* object = world.Make(std::move(name), true);
  world.Place(object, parent);
  try {
    build(*object);
  } catch (...) {
    DestroyNow(object);
    throw;
  }
  world.Finish(object);
  return object;
}

Ref<SceneObject> Instantiate(Template build, std::string name, SceneObject* parent) {
  return InstantiateWith(build, std::move(name), parent);
}

}  // namespace plom
