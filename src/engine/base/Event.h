// An event that calls its listeners. Only for the main thread. It allocates no memory before its first listener, as
// most events never have one.
#pragma once

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <memory>
#include <vector>

namespace plom {

// Base class of objects that listen to events. Their subscriptions end when they are destroyed. All components have
// this base class.
class Subscriber {
 public:
  Subscriber() = default;
  Subscriber(const Subscriber&) {}
  Subscriber& operator=(const Subscriber&) { return *this; }

 protected:
  ~Subscriber() = default;
  void EndSubscriptions() { _lifetime = {std::shared_ptr<char>(), &_endedMarker}; }  // also prevents new subscriptions

 private:
  template <class...>
  friend class Event;
  // Subscriptions stay active while this pointer is valid.
  std::weak_ptr<char> Lifetime() {
    if (!_lifetime) _lifetime = std::make_shared<char>();
    return _lifetime;
  }

  inline static char _endedMarker = 0;  // _lifetime points here, without owning it, after EndSubscriptions()
  std::shared_ptr<char> _lifetime;      // null before the first subscription
};

// A subscription ends when the last copy of this token is released.
using Subscription = std::shared_ptr<void>;

// Calls its listeners in order of registration. They may add and remove listeners: Invoke() calls neither those added
// since its start nor removed ones. An exception of a listener ends Invoke() and reaches its caller.
template <class... Arguments>
class Event {
 public:
  using Listener = std::function<void(Arguments...)>;

  // The listener is called until the owner is destroyed.
  void AddListener(Subscriber* owner, Listener listener) { Add(owner->Lifetime(), owner, {}, std::move(listener)); }

  template <class Owner>
  void AddListener(Owner* owner, void (Owner::*method)(Arguments...)) {
    Subscriber* const subscriber = owner;
    Add(subscriber->Lifetime(), subscriber, KeyOf(method),
        [owner, method](Arguments... arguments) { (owner->*method)(arguments...); });
  }

  // The listener is called until the returned token is released.
  [[nodiscard]] Subscription Subscribe(Listener listener) {
    auto token = std::make_shared<char>();
    Add(token, nullptr, {}, std::move(listener));
    return token;
  }

  // Removes all registrations of this method.
  template <class Owner>
  void RemoveListener(Owner* owner, void (Owner::*method)(Arguments...)) {
    Remove([subscriber = static_cast<Subscriber*>(owner), key = KeyOf(method)](const Entry& entry) {
      return entry.Owner == subscriber && entry.Method == key;
    });
  }

  void RemoveListeners(Subscriber* owner) {
    Remove([owner](const Entry& entry) { return entry.Owner == owner; });
  }
  void RemoveAllListeners() {
    Remove([](const Entry&) { return true; });
  }

  void Invoke(Arguments... arguments) const {
    const auto entries = _entries;  // if a listener adds or removes listeners, only a copy of this list changes
    if (!entries) return;
    for (const auto& entry : *entries)
      if (!entry->Removed && !entry->Lifetime.expired()) entry->Call(arguments...);
  }

  bool HasListeners() const {
    return _entries && std::any_of(_entries->begin(), _entries->end(),
                                   [](const auto& entry) { return !entry->Lifetime.expired(); });
  }

 private:
  using MethodKey = std::array<unsigned char, sizeof(void (Subscriber::*)())>;
  struct Entry {
    std::weak_ptr<void> Lifetime;
    const Subscriber* Owner;
    MethodKey Method;
    Listener Call;
    bool Removed = false;
  };
  using Entries = std::vector<std::shared_ptr<Entry>>;

  template <class Method>
  static MethodKey KeyOf(Method method) {
    MethodKey key;
    static_assert(sizeof(method) == sizeof(key));
    std::memcpy(key.data(), &method, sizeof(method));
    return key;
  }

  // Returns the list for a change. If Invoke() is using it, the change is made in a copy.
  Entries& WritableEntries() {
    if (!_entries) _entries = std::make_shared<Entries>();
    if (_entries.use_count() > 1) _entries = std::make_shared<Entries>(*_entries);
    return *_entries;
  }

  void Add(std::weak_ptr<void> alive, const Subscriber* owner, const MethodKey& method, Listener call) {
    Entries& entries = WritableEntries();
    if (entries.size() == entries.capacity())
      std::erase_if(entries, [](const auto& entry) { return entry->Lifetime.expired(); });
    entries.push_back(std::make_shared<Entry>(std::move(alive), owner, method, std::move(call)));
  }

  template <class Predicate>
  void Remove(Predicate matches) {
    if (!_entries) return;
    std::erase_if(WritableEntries(), [&](const auto& entry) {
      if (matches(*entry)) entry->Removed = true;
      return entry->Removed;
    });
  }

  std::shared_ptr<Entries> _entries;  // null before the first listener
};

}  // namespace plom
