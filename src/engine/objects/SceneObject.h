// An object of the scene, with a placement, components and children.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "Component.h"
#include "Placement.h"
#include "Ref.h"

namespace plom {

// Layers have numbers from 0 to 31 and names. A mask has one bit for each layer.
int LayerByName(std::string_view name);  // gives a new name the next free number
inline constexpr std::uint32_t ALL_LAYERS = ~0u;
// The layer of objects that are not part of the application, such as the street around the simulated phone. By default,
// cameras do not draw this layer.
inline constexpr int BACKDROP_LAYER = 31;
inline std::uint32_t LayerMask(std::string_view name) { return 1u << LayerByName(name); }

enum class Keep { WorldPlacement, LocalPlacement };

class SceneObject final : public Referable {
 public:
  // Creates an object. If a parent is given, the new object is placed at the origin of the parent.
  static Ref<SceneObject> Create(std::string name, SceneObject* parent = nullptr);

  const std::string& Name() const { return _name; }
  void SetName(std::string name) { _name = std::move(name); }
  const std::string& Tag() const { return _tag; }
  void SetTag(std::string tag) { _tag = std::move(tag); }
  int Layer() const { return _layer; }
  void SetLayer(int layer);

  // Deactivation also stops the routines of this object and of all objects below it. Activation does not restart the
  // routines. Timers continue. If a routine must run while a screen is hidden, start it on a parent of the screen.
  void SetActive(bool active);
  bool IsActiveSelf() const { return _isActive; }     // as set by SetActive()
  bool IsActive() const { return _isActiveInScene; }  // this object and all its parents are active
  bool IsBeingDestroyed() const { return _isDestroyed; }

  // Adds a component after the existing ones. If the object is active, OnCreated and OnEnabled run inside this call.
  template <class T, class... Arguments>
  T& Add(Arguments&&... arguments);
  template <class T>
  T* Get() const;  // returns the first component with this type or interface, or null
  template <class T>
  T& GetOrAdd() {
    T* found = Get<T>();
    return found ? *found : Add<T>();
  }
  template <class T>
  std::vector<T*> GetAll() const;
  // Searches this object, then everything below it, depth first. By default, skips each object whose IsActiveSelf() is
  // false, and everything below such an object.
  template <class T>
  T* GetInChildren(bool includeInactive = false) const;
  template <class T>
  std::vector<T*> GetAllInChildren(bool includeInactive = false) const;
  template <class T>
  T* GetInParents() const;  // searches this object first

  // Parent, siblings and children.
  SceneObject* Parent() const { return _parent; }
  void SetParent(SceneObject* parent, Keep keep = Keep::WorldPlacement);
  const std::vector<SceneObject*>& Children() const { return _children; }  // also children that are being destroyed
  std::size_t ChildCount() const { return _children.size(); }
  SceneObject* Child(std::size_t index) const { return _children.at(index); }
  int SiblingIndex() const;
  void SetSiblingIndex(int index);
  void SetAsFirstSibling() { SetSiblingIndex(0); }
  void SetAsLastSibling();
  // FindChild finds a direct child by its exact name. FindByPath finds any object below this one, by a path such as
  // "Child/Grandchild".
  SceneObject* FindChild(std::string_view name) const;
  SceneObject* FindByPath(std::string_view path) const;
  std::string Path() const;                        // "/Root/Child"
  bool IsChildOf(const SceneObject& other) const;  // at any depth; also true for the object itself

  // Position, rotation and scale. Changes take effect immediately, also for children, bounds and ray casts.
  Vector3 Position() const;
  void SetPosition(const Vector3& position);
  Vector3 LocalPosition() const { return _localPosition; }
  void SetLocalPosition(const Vector3& position);
  Quaternion Rotation() const;
  void SetRotation(const Quaternion& rotation);
  Quaternion LocalRotation() const { return _localRotation; }
  void SetLocalRotation(const Quaternion& rotation);
  Vector3 Euler() const { return ToEuler(Rotation()); }
  void SetEuler(const Vector3& degrees) { SetRotation(FromEuler(degrees)); }
  float Heading() const { return HeadingOf(Rotation()); }                               // see HeadingOf()
  Vector3 HorizontalForward() const { return FromEuler({0, Heading(), 0}) * FORWARD; }  // in the direction of Heading()
  Vector3 LocalEuler() const { return ToEuler(_localRotation); }
  void SetLocalEuler(const Vector3& degrees) { SetLocalRotation(FromEuler(degrees)); }
  Vector3 LocalScale() const { return _localScale; }
  void SetLocalScale(const Vector3& scale);
  Vector3 Forward() const { return Rotation() * FORWARD; }
  Vector3 Right() const { return DirectionToWorld(RIGHT); }
  Vector3 Up() const { return Rotation() * UP; }
  Matrix4 LocalToWorld() const;
  Matrix4 LocalMatrix() const;  // from local space to the parent's
  Vector3 ToWorld(const Vector3& localPoint) const;
  Vector3 ToLocal(const Vector3& worldPoint) const;
  Vector3 DirectionToWorld(const Vector3& localDirection) const {
    return ParentDirectionToWorld(_localRotation * localDirection);
  }
  Vector3 DirectionToLocal(const Vector3& worldDirection) const {
    return glm::conjugate(_localRotation) * WorldDirectionToParent(worldDirection);
  }
  void Translate(const Vector3& worldOffset) { SetPosition(Position() + worldOffset); }
  void RotateAround(const Vector3& worldPoint, const Vector3& axis, float degrees);
  void LookAt(const Vector3& worldPoint, const Vector3& up = UP);
  // Returns a number that changes whenever the object or a parent is moved, rotated or scaled. Caches compare it.
  std::uint64_t PlacementVersion() const {
    // MovableRoot() also updates this object's matrix. Without this update, the next move of a parent would not change
    // _placementVersion.
    const SceneObject* movableRoot = MovableRoot();
    return movableRoot ? std::max(_placementVersion, movableRoot->PlacementVersion()) : _placementVersion;
  }
  // Makes it fast to move this object together with thousands of objects below it: their matrices are relative to this
  // object and stay valid. In return, this object's moves do not call their OnBoundsChanged(). Use SetAsMovableRoot()
  // only for the few objects that move often.
  void SetAsMovableRoot();
  // Returns the nearest parent that is a movable root, or null. LocalToMovableRoot() returns the matrix from local
  // space to the space of that parent, or to world space if there is no such parent.
  const SceneObject* MovableRoot() const {
    LocalToMovableRoot();
    return _movableRoot;
  }
  const Matrix4& LocalToMovableRoot() const;
  // Returns a number that changes after each change in this object or below it: objects, components, order, activity,
  // placement, and calls of MarkSubtreeChanged().
  std::uint32_t SubtreeVersion() const { return _subtreeVersion; }
  void MarkSubtreeChanged();

 private:
  friend class Component;
  friend class World;
  friend class CopyMap;

  explicit SceneObject(std::string name) : _name(std::move(name)) {}
  ~SceneObject() override;
  void AddComponentWithHooks(Component* component);
  void AddComponentWithoutHooks(Component* component);
  void MarkPlacementChanged();
  void NotifyBoundsChanged();
  bool HasMirroredParent() const;
  Vector3 ParentDirectionToWorld(Vector3 direction) const;
  Vector3 WorldDirectionToParent(const Vector3& direction) const;
  // Searches skip objects and components that are being destroyed. If a search starts at an object that is being
  // destroyed itself, it skips nothing, because the last hooks of that object may need its components and children.
  template <class Part>
  bool IsFoundBySearch(const Part& part) const {
    return !part._isDestroyed || _isDestroyed;
  }
  template <class T, class Visit>
  bool VisitSubtree(bool includeInactive, Visit& visit) const;

  std::string _name;
  std::string _tag = "Untagged";
  int _layer = 0;
  bool _isActive = true;          // as set by SetActive()
  bool _isActiveInScene = false;  // this object and all its parents are active
  bool _isBeingBuilt = false;     // inactive until its complete subtree has been built
  bool _isDestroyed = false;
  bool _isTornDown = false;
  SceneObject* _parent = nullptr;
  std::vector<SceneObject*> _children;
  std::vector<Component*> _components;
  Component* _placementListener = nullptr;  // the component with OnObjectPlaced()
  bool _hasBoundsListeners = false;         // a component has OnBoundsChanged()
  Vector3 _localPosition{0};
  Quaternion _localRotation{1, 0, 0, 0};
  Vector3 _localScale{1};
  inline static std::uint64_t _placementChangeCount = 0;  // of all objects
  std::uint64_t _placementVersion = 0;
  std::uint32_t _subtreeVersion = 1;
  bool _isMovableRoot = false;
  mutable bool _isMatrixStale = true;
  mutable const SceneObject* _movableRoot = nullptr;
  mutable Matrix4 _localToMovableRoot{1};
};

// Destroys an object with its children, or a component, at the end of the frame. Handles become empty at once. Frame
// hooks are still called in the rest of the frame, but routines, timers and listeners have stopped.
void Destroy(const Ref<SceneObject>& object);
void Destroy(const Ref<Component>& component);
// Destroys an object or a component at once. Only its memory stays valid until the end of the frame.
void DestroyNow(const Ref<SceneObject>& object);
void DestroyNow(const Ref<Component>& component);

// Copies an object and everything below it, then calls OnCreated and OnEnabled on the copy. The copy has the same local
// placement below its new parent.
Ref<SceneObject> Copy(const SceneObject& original, SceneObject* parent = nullptr);

// Maps the objects and components of a copied subtree to their copies.
class CopyMap {
 public:
  // Returns the copy of an object or component in the copied subtree, and any other reference unchanged.
  template <class T>
  Ref<T> Find(const Ref<T>& original) const {
    const auto found = _copiesByOriginal.find(dynamic_cast<const Referable*>(original.Get()));
    return found == _copiesByOriginal.end() ? original : Ref<T>(dynamic_cast<T*>(found->second));
  }

 private:
  friend Ref<SceneObject> Copy(const SceneObject& original, SceneObject* parent);
  SceneObject* CopyObjects(const SceneObject& original, SceneObject* parent);
  void CopyComponentFields(const SceneObject& original) const;
  std::unordered_map<const Referable*, Referable*> _copiesByOriginal;
};

// A template is a function that adds components and children to a new object. Instantiate() first builds the complete
// subtree, then calls OnCreated and OnEnabled.
using Template = void (*)(SceneObject& root);
Ref<SceneObject> Instantiate(Template buildObject, std::string name, SceneObject* parent = nullptr);
// Like Instantiate(), but for a function object, such as a lambda with captures.
Ref<SceneObject> InstantiateWith(const std::function<void(SceneObject&)>& buildObject, std::string name,
                                 SceneObject* parent = nullptr);

template <class T, class... Arguments>
T& SceneObject::Add(Arguments&&... arguments) {
  auto* component = new T(std::forward<Arguments>(arguments)...);
  static_cast<Component*>(component)->_type = Component::TypeOf<T>();
  AddComponentWithHooks(component);
  return *component;
}

template <class T>
T* SceneObject::Get() const {
  for (Component* component : _components)
    if (IsFoundBySearch(*component))
      if (T* found = component->As<T>()) return found;
  return nullptr;
}

template <class T>
std::vector<T*> SceneObject::GetAll() const {
  std::vector<T*> found;
  for (Component* component : _components)
    if (IsFoundBySearch(*component))
      if (T* typedComponent = component->As<T>()) found.push_back(typedComponent);
  return found;
}

// Calls visit for the components of type T on this object and below it, until visit returns true. Returns false if no
// call of visit returns true.
template <class T, class Visit>
bool SceneObject::VisitSubtree(bool includeInactive, Visit& visit) const {
  if (!includeInactive && !_isActive) return false;
  for (Component* component : _components)
    if (IsFoundBySearch(*component))
      if (T* typedComponent = component->As<T>(); typedComponent && visit(typedComponent)) return true;
  for (const SceneObject* child : _children)
    if (IsFoundBySearch(*child) && child->VisitSubtree<T>(includeInactive, visit)) return true;
  return false;
}

template <class T>
T* SceneObject::GetInChildren(bool includeInactive) const {
  T* found = nullptr;
  auto collectComponent = [&](T* component) { return (found = component) != nullptr; };
  VisitSubtree<T>(includeInactive, collectComponent);
  return found;
}

template <class T>
std::vector<T*> SceneObject::GetAllInChildren(bool includeInactive) const {
  std::vector<T*> found;
  auto collectComponent = [&](T* component) {
    found.push_back(component);
    return false;
  };
  VisitSubtree<T>(includeInactive, collectComponent);
  return found;
}

template <class T>
T* SceneObject::GetInParents() const {
  for (const SceneObject* object = this; object; object = object->_parent)
    if (T* found = object->Get<T>()) return found;
  return nullptr;
}

}  // namespace plom
