// Something that others can listen to. Main thread only.
#pragma once

#include <functional>
#include <memory>
#include <vector>

namespace plom {

// Whoever listens with its own methods: its subscriptions end with it. Every component is one.
class Subscriber {
 public:
  Subscriber() : _alive(std::make_shared<char>()) {}
  Subscriber(const Subscriber&) : Subscriber() {}
  Subscriber& operator=(const Subscriber&) { return *this; }

 protected:
  ~Subscriber() = default;
  void EndSubscriptions() { _alive.reset(); }  // for good, when its memory outlives it

 private:
  template <class...>
  friend class Event;
  std::shared_ptr<char> _alive;
};

// Keeps a subscription of a plain object; it ends when the last copy goes.
using Subscription = std::shared_ptr<void>;

// Listeners are called in order of registration. They may come and go while the event is raised: one added meanwhile is
// not called, one removed meanwhile neither. A listener that throws ends the raising and the exception reaches the
// raiser.
template <class... Arguments>
class Event {
 public:
  using Listener = std::function<void(Arguments...)>;

  // Until the owner is destroyed.
  void AddListener(Subscriber* owner, Listener listener) { Add(owner->_alive, owner, {}, std::move(listener)); }

  template <class Owner>
  void AddListener(Owner* owner, void (Owner::*method)(Arguments...)) {
    Add(static_cast<Subscriber*>(owner)->_alive, static_cast<Subscriber*>(owner), MethodKey(method),
        [owner, method](Arguments... arguments) { (owner->*method)(arguments...); });
  }

  // Until the token is gone.
  [[nodiscard]] Subscription Subscribe(Listener listener) {
    auto token = std::make_shared<char>();
    Add(token, nullptr, {}, std::move(listener));
    return token;
  }

  // Removes every registration of that method.
  template <class Owner>
  void RemoveListener(Owner* owner, void (Owner::*method)(Arguments...)) {
    Remove([subscriber = static_cast<Subscriber*>(owner), key = MethodKey(method)](const Entry& entry) {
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
    const auto entries = _entries;  // the list of this moment; entries themselves are shared
    for (const auto& entry : *entries)
      if (!entry->Removed && !entry->Alive.expired()) entry->Call(arguments...);
  }

  bool HasListeners() const {
    return std::any_of(_entries->begin(), _entries->end(), [](const auto& entry) { return !entry->Alive.expired(); });
  }

 private:
  struct Entry {
    std::weak_ptr<void> Alive;
    const Subscriber* Owner;
    std::vector<unsigned char> Method;
    Listener Call;
    bool Removed = false;
  };
  using Entries = std::vector<std::shared_ptr<Entry>>;

  template <class Method>
  static std::vector<unsigned char> MethodKey(Method method) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(&method);
    return {bytes, bytes + sizeof(method)};
  }

  // The list, for changing it: whoever is raising the event keeps the list of that moment.
  Entries& Changeable() {
    if (_entries.use_count() > 1) _entries = std::make_shared<Entries>(*_entries);
    return *_entries;
  }

  void Add(std::weak_ptr<void> alive, const Subscriber* owner, std::vector<unsigned char> method, Listener call) {
    Entries& entries = Changeable();
    if (entries.size() == entries.capacity())
      std::erase_if(entries, [](const auto& entry) { return entry->Alive.expired(); });
    entries.push_back(std::make_shared<Entry>(std::move(alive), owner, std::move(method), std::move(call)));
  }

  template <class Predicate>
  void Remove(Predicate matches) {
    std::erase_if(Changeable(), [&](const auto& entry) {
      if (matches(*entry)) entry->Removed = true;
      return entry->Removed;
    });
  }

  std::shared_ptr<Entries> _entries = std::make_shared<Entries>();
};

}  // namespace plom
