// A handle to a scene object or component. It becomes empty when its target is destroyed.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <type_traits>

namespace plom {

// Base class of everything that a Ref can point to. Only for the main thread.
class Referable {
 public:
  Referable(const Referable&) = delete;
  Referable& operator=(const Referable&) = delete;

 protected:
  Referable();
  virtual ~Referable();

  // Makes all handles to this object empty. The object itself may exist until the end of the frame.
  void InvalidateReferences();

 private:
  template <class T>
  friend class Ref;
  static bool IsGenerationCurrent(std::uint32_t slotIndex, std::uint32_t generation);

  std::uint32_t _slotIndex;
  std::uint32_t _generation;
};

// Thrown when an empty Ref is dereferenced.
class MissingReference : public std::logic_error {
 public:
  MissingReference() : std::logic_error("The object has been destroyed or was never set.") {}
};

// T may be a component, a scene object, or an interface that a component implements.
template <class T>
class Ref {
 public:
  Ref() = default;
  Ref(std::nullptr_t) {}
  Ref(T* target) {
    if (!target) return;
    const Referable* referable;
    if constexpr (std::is_base_of_v<Referable, T>)
      referable = target;
    else
      referable = dynamic_cast<const Referable*>(target);
    if (!referable) throw std::logic_error("Only scene objects and components can be referred to.");
    if (!Referable::IsGenerationCurrent(referable->_slotIndex, referable->_generation)) return;
    _target = target;
    _slotIndex = referable->_slotIndex;
    _generation = referable->_generation;
  }
  template <class U>
  requires std::is_convertible_v<U*, T*> Ref(const Ref<U>& other)
      : _target(other._target), _slotIndex(other._slotIndex), _generation(other._generation) {}

  // Returns the target, or null. Do not store this pointer: the target may be destroyed.
  T* Get() const { return _target && Referable::IsGenerationCurrent(_slotIndex, _generation) ? _target : nullptr; }

  T* operator->() const { return &**this; }
  T& operator*() const {
    if (T* target = Get()) return *target;
    throw MissingReference();
  }
  explicit operator bool() const { return Get() != nullptr; }

  friend bool operator==(const Ref& a, const Ref& b) { return a.Get() == b.Get(); }
  friend bool operator==(const Ref& a, const T* b) { return a.Get() == b; }
  friend bool operator==(const Ref& a, std::nullptr_t) { return a.Get() == nullptr; }

 private:
  template <class U>
  friend class Ref;
  T* _target = nullptr;
  std::uint32_t _slotIndex = 0;
  std::uint32_t _generation = 0;
};

}  // namespace plom
