// Something that others can listen to. Main thread only. Most events never have a listener, and allocate nothing.
#pragma once

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <memory>
#include <vector>

namespace plom {

// Whoever listens with its own methods: its subscriptions end with it. Every component is one.
class Subscriber {
 public:
  Subscriber() = default;
  Subscriber(const Subscriber&) {}
  Subscriber& operator=(const Subscriber&) { return *this; }

 protected:
  ~Subscriber() = default;
  void EndSubscriptions() { _alive = {std::shared_ptr<char>(), &_ended}; }  // for good, when its memory outlives it

 private:
  template <class...>
  friend class Event;
  // As long as this lives, so do its subscriptions.
  std::weak_ptr<char> Life() {
    if (!_alive) _alive = std::make_shared<char>();
    return _alive;
  }

  inline static char _ended = 0;  // who points here owns nothing, and never will again
  std::shared_ptr<char> _alive;   // none before the first subscription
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
  void AddListener(Subscriber* owner, Listener listener) { Add(owner->Life(), owner, {}, std::move(listener)); }

  template <class Owner>
  void AddListener(Owner* owner, void (Owner::*method)(Arguments...)) {
    Subscriber* const subscriber = owner;
    Add(subscriber->Life(), subscriber, KeyOf(method),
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
    const auto entries = _entries;  // the list of this moment; entries themselves are shared
    if (!entries) return;
    for (const auto& entry : *entries)
      if (!entry->Removed && !entry->Alive.expired()) entry->Call(arguments...);
  }

  bool HasListeners() const {
    return _entries &&
           std::any_of(_entries->begin(), _entries->end(), [](const auto& entry) { return !entry->Alive.expired(); });
  }

 private:
  using MethodKey = std::array<unsigned char, sizeof(void (Subscriber::*)())>;
  struct Entry {
    std::weak_ptr<void> Alive;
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

  // The list, for changing it: whoever is raising the event keeps the list of that moment.
  Entries& Changeable() {
    if (!_entries) _entries = std::make_shared<Entries>();
    if (_entries.use_count() > 1) _entries = std::make_shared<Entries>(*_entries);
    return *_entries;
  }

  void Add(std::weak_ptr<void> alive, const Subscriber* owner, const MethodKey& method, Listener call) {
    Entries& entries = Changeable();
    if (entries.size() == entries.capacity())
      std::erase_if(entries, [](const auto& entry) { return entry->Alive.expired(); });
    entries.push_back(std::make_shared<Entry>(std::move(alive), owner, method, std::move(call)));
  }

  template <class Predicate>
  void Remove(Predicate matches) {
    if (!_entries) return;
    std::erase_if(Changeable(), [&](const auto& entry) {
      if (matches(*entry)) entry->Removed = true;
      return entry->Removed;
    });
  }

  std::shared_ptr<Entries> _entries;  // none before the first listener
};

}  // namespace plom
