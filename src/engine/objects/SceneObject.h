// A node of the scene: a name, a place, components and children.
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

// Layers are numbered 0 to 31 and have names; a mask holds one bit for each.
int LayerByName(std::string_view name);  // declares the name on first use
inline constexpr std::uint32_t ALL_LAYERS = ~0u;
// Seen only by cameras that ask for it: what stands behind the scene, such as the simulated phone's street.
inline constexpr int BACKDROP_LAYER = 31;
inline std::uint32_t LayerMask(std::string_view name) { return 1u << LayerByName(name); }

enum class Keep { WorldPlacement, LocalPlacement };

class SceneObject final : public Referable {
 public:
  // At the top of the scene, or below a parent at its local zero.
  static Ref<SceneObject> Create(std::string name, SceneObject* parent = nullptr);

  const std::string& Name() const { return _name; }
  void SetName(std::string name) { _name = std::move(name); }
  const std::string& Tag() const { return _tag; }
  void SetTag(std::string tag) { _tag = std::move(tag); }
  int Layer() const { return _layer; }
  void SetLayer(int layer);

  // Deactivating ends the subtree's routines for good; timers go on. What outlives a hidden screen is hosted above it.
  void SetActive(bool active);
  bool IsActiveSelf() const { return _isActive; }     // its own flag
  bool IsActive() const { return _isActiveInScene; }  // it and all above it
  bool IsBeingDestroyed() const { return _isDoomed; }

  // Components, in the order they were added. The hooks of an active object run inside the adding call.
  template <class T, class... Arguments>
  T& Add(Arguments&&... arguments);
  template <class T>
  T* Get() const;  // the first one of that type or interface, or none
  template <class T>
  T& GetOrAdd() {
    T* found = Get<T>();
    return found ? *found : Add<T>();
  }
  template <class T>
  std::vector<T*> GetAll() const;
  // Depth first, this object first. Inactive objects are passed over unless asked for.
  template <class T>
  T* GetInChildren(bool includeInactive = false) const;
  template <class T>
  std::vector<T*> GetAllInChildren(bool includeInactive = false) const;
  template <class T>
  T* GetInParents() const;  // this object first

  // The tree.
  SceneObject* Parent() const { return _parent; }
  void SetParent(SceneObject* parent, Keep keep = Keep::WorldPlacement);
  const std::vector<SceneObject*>& Children() const { return _children; }  // a destroyed one stays until the frame ends
  std::size_t ChildCount() const { return _children.size(); }
  SceneObject* Child(std::size_t index) const { return _children.at(index); }
  int SiblingIndex() const;
  void SetSiblingIndex(int index);
  void SetAsFirstSibling() { SetSiblingIndex(0); }
  void SetAsLastSibling();
  // A direct child by exact name; and by a path with "/" between names.
  SceneObject* FindChild(std::string_view name) const;
  SceneObject* FindByPath(std::string_view path) const;
  std::string Path() const;                        // "/Root/Child"
  bool IsChildOf(const SceneObject& other) const;  // itself included

  // The placement. A change is visible to children, bounds and ray casts in the same call.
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
  float Heading() const { return HeadingOf(Rotation()); }                               // as of a phone
  Vector3 HorizontalForward() const { return FromEuler({0, Heading(), 0}) * FORWARD; }  // level, along the heading
  Vector3 LocalEuler() const { return ToEuler(_localRotation); }
  void SetLocalEuler(const Vector3& degrees) { SetLocalRotation(FromEuler(degrees)); }
  Vector3 LocalScale() const { return _localScale; }
  void SetLocalScale(const Vector3& scale);
  Vector3 Forward() const { return Rotation() * FORWARD; }
  Vector3 Right() const { return DirectionToWorld(RIGHT); }
  Vector3 Up() const { return Rotation() * UP; }
  Matrix4 LocalToWorld() const;
  Matrix4 LocalMatrix() const;  // to the parent
  Vector3 ToWorld(const Vector3& localPoint) const;
  Vector3 ToLocal(const Vector3& worldPoint) const;
  Vector3 DirectionToWorld(const Vector3& localDirection) const {
    return TurnedToWorld(_localRotation * localDirection);
  }
  Vector3 DirectionToLocal(const Vector3& worldDirection) const {
    return glm::conjugate(_localRotation) * TurnedToLocal(worldDirection);
  }
  void Translate(const Vector3& worldOffset) { SetPosition(Position() + worldOffset); }
  void RotateAround(const Vector3& worldPoint, const Vector3& axis, float degrees);
  void LookAt(const Vector3& worldPoint, const Vector3& up = UP);
  // Differs after each change of the world placement, its own or a parent's: for caches.
  std::uint64_t PlacementVersion() const {
    const SceneObject* carrier = MovableRoot();  // a stale object hears of no further change
    return carrier ? std::max(_placementVersion, carrier->PlacementVersion()) : _placementVersion;
  }
  // From now on it carries all that stands below: moving it costs nothing, however much that is, and nobody there is
  // told. For the few objects that are moved again and again with thousands of others.
  void SetAsMovableRoot();
  // The nearest such object above, or none; and the place in its space, or else in the world.
  const SceneObject* MovableRoot() const {
    LocalToMovableRoot();
    return _carrier;
  }
  const Matrix4& LocalToMovableRoot() const;
  // Differs after each change anywhere below: objects, components, order, activity, placement, and what calls
  // SubtreeChanged.
  std::uint32_t SubtreeVersion() const { return _subtreeVersion; }
  void SubtreeChanged();

 private:
  friend class Component;
  friend class World;
  friend class CopyMap;

  explicit SceneObject(std::string name) : _name(std::move(name)) {}
  ~SceneObject() override;
  void Attach(Component* component);
  void Know(Component* component);
  void PlacementChanged();
  void BoundsChanged();
  bool IsBelowMirror() const;
  Vector3 TurnedToWorld(Vector3 direction) const;
  Vector3 TurnedToLocal(const Vector3& direction) const;
  // Searches pass by what is being destroyed, but for those that start there: the last hooks still find their own.
  template <class Part>
  bool Finds(const Part& part) const {
    return !part._isDoomed || _isDoomed;
  }
  template <class T, class Visit>
  bool VisitSubtree(bool includeInactive, Visit& visit) const;

  std::string _name;
  std::string _tag = "Untagged";
  int _layer = 0;
  bool _isActive = true;          // its own flag
  bool _isActiveInScene = false;  // and that of all above it
  bool _isBeingBuilt = false;     // kept out of the scene until its whole tree stands
  bool _isDoomed = false;
  bool _hasEnded = false;
  SceneObject* _parent = nullptr;
  std::vector<SceneObject*> _children;
  std::vector<Component*> _components;
  Component* _placer = nullptr;  // hears of each place that is given by hand
  bool _isWatched = false;       // a component wants to know of each movement
  Vector3 _localPosition{0};
  Quaternion _localRotation{1, 0, 0, 0};
  Vector3 _localScale{1};
  inline static std::uint64_t _placementChanges = 0;  // of all objects
  std::uint64_t _placementVersion = 0;
  std::uint32_t _subtreeVersion = 1;
  bool _carriesAll = false;
  mutable bool _isMatrixStale = true;
  mutable const SceneObject* _carrier = nullptr;
  mutable Matrix4 _localToCarrier{1};
};

// At the end of the frame, with children. Until then only its frame hooks go on, and handles read as none already.
void Destroy(const Ref<SceneObject>& object);
void Destroy(const Ref<Component>& component);
// At once; the memory stays valid until the frame ends.
void DestroyNow(const Ref<SceneObject>& object);
void DestroyNow(const Ref<Component>& component);

// Copies a live subtree; the created and enabled hooks run on the copy. It keeps the local placement below the new
// parent.
Ref<SceneObject> Copy(const SceneObject& original, SceneObject* parent = nullptr);

// Leads from the original's parts to the copy's.
class CopyMap {
 public:
  // The copy of what lies in the copied subtree, and the same target for anything else.
  template <class T>
  Ref<T> Find(const Ref<T>& original) const {
    const auto found = _copies.find(dynamic_cast<const Referable*>(original.Get()));
    return found == _copies.end() ? original : Ref<T>(dynamic_cast<T*>(found->second));
  }

 private:
  friend Ref<SceneObject> Copy(const SceneObject& original, SceneObject* parent);
  SceneObject* CopyObjects(const SceneObject& original, SceneObject* parent);
  void CopyFields(const SceneObject& original) const;
  std::unordered_map<const Referable*, Referable*> _copies;
};

// A template is a function that builds a subtree below an object that is not active yet. Instantiating builds the whole
// tree first, then runs the creation hooks.
using Template = void (*)(SceneObject& root);
Ref<SceneObject> Instantiate(Template build, std::string name, SceneObject* parent = nullptr);
// The same for a function that keeps values.
Ref<SceneObject> InstantiateWith(const std::function<void(SceneObject&)>& build, std::string name,
                                 SceneObject* parent = nullptr);

template <class T, class... Arguments>
T& SceneObject::Add(Arguments&&... arguments) {
  auto* component = new T(std::forward<Arguments>(arguments)...);
  static_cast<Component*>(component)->_type = Component::TypeOf<T>();
  Attach(component);
  return *component;
}

template <class T>
T* SceneObject::Get() const {
  for (Component* component : _components)
    if (Finds(*component))
      if (T* found = component->As<T>()) return found;
  return nullptr;
}

template <class T>
std::vector<T*> SceneObject::GetAll() const {
  std::vector<T*> found;
  for (Component* component : _components)
    if (Finds(*component))
      if (T* typed = component->As<T>()) found.push_back(typed);
  return found;
}

// Stops when visit returns true.
template <class T, class Visit>
bool SceneObject::VisitSubtree(bool includeInactive, Visit& visit) const {
  if (!includeInactive && !_isActive) return false;
  for (Component* component : _components)
    if (Finds(*component))
      if (T* typed = component->As<T>(); typed && visit(typed)) return true;
  for (const SceneObject* child : _children)
    if (Finds(*child) && child->VisitSubtree<T>(includeInactive, visit)) return true;
  return false;
}

template <class T>
T* SceneObject::GetInChildren(bool includeInactive) const {
  T* found = nullptr;
  auto keep = [&](T* component) { return (found = component) != nullptr; };
  VisitSubtree<T>(includeInactive, keep);
  return found;
}

template <class T>
std::vector<T*> SceneObject::GetAllInChildren(bool includeInactive) const {
  std::vector<T*> found;
  auto keep = [&](T* component) {
    found.push_back(component);
    return false;
  };
  VisitSubtree<T>(includeInactive, keep);
  return found;
}

template <class T>
T* SceneObject::GetInParents() const {
  for (const SceneObject* object = this; object; object = object->_parent)
    if (T* found = object->Get<T>()) return found;
  return nullptr;
}

}  // namespace plom
