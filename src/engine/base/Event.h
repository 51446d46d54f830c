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
  // Also prevents new subscriptions.
  void EndSubscriptions() { _lifetimeToken = {std::shared_ptr<char>(), &_endedLifetime}; }

 private:
  template <class...>
  friend class Event;
  // Returns a pointer that expires when the subscriptions end.
  std::weak_ptr<char> LifetimeToken() {
    if (!_lifetimeToken) _lifetimeToken = std::make_shared<char>();
    return _lifetimeToken;
  }

  // After EndSubscriptions(), _lifetimeToken points to _endedLifetime without owning it, so that LifetimeToken()
  // returns an expired pointer.
  inline static char _endedLifetime = 0;
  std::shared_ptr<char> _lifetimeToken;  // null before the first subscription
};

// A subscription ends when the last copy of this token is released.
using Subscription = std::shared_ptr<void>;

// Invoke() calls the listeners in order of registration. If a listener throws, Invoke() passes the exception on and
// does not call the remaining listeners. During Invoke(), listeners may be added and removed: added listeners are first
// called by the next Invoke(), and removed listeners are not called any more.
template <class... Arguments>
class Event {
 public:
  using Listener = std::function<void(Arguments...)>;

  // The listener is called until it is removed or its owner is destroyed.
  void AddListener(Subscriber* owner, Listener listener) {
    Add(owner->LifetimeToken(), owner, {}, std::move(listener));
  }

  template <class Owner>
  void AddListener(Owner* owner, void (Owner::*method)(Arguments...)) {
    Subscriber* const subscriber = owner;
    Add(subscriber->LifetimeToken(), subscriber, CreateMethodKey(method),
        [owner, method](Arguments... arguments) { (owner->*method)(arguments...); });
  }

  // The listener is called until the returned token is released.
  [[nodiscard]] Subscription Subscribe(Listener listener) {
    auto token = std::make_shared<char>();
    Add(token, nullptr, {}, std::move(listener));
    return token;
  }

  // Removes all registrations of this method of the owner.
  template <class Owner>
  void RemoveListener(Owner* owner, void (Owner::*method)(Arguments...)) {
    Remove([subscriber = static_cast<Subscriber*>(owner),
            key = CreateMethodKey(method)](const Registration& registration) {
      return registration.Owner == subscriber && registration.ListenerMethodKey == key;
    });
  }

  void RemoveListeners(Subscriber* owner) {
    Remove([owner](const Registration& registration) { return registration.Owner == owner; });
  }
  void RemoveAllListeners() {
    Remove([](const Registration&) { return true; });
  }

  void Invoke(Arguments... arguments) const {
    const auto registrations = _registrations;  // stays unchanged: listeners are added and removed in a copy
    if (!registrations) return;
    for (const auto& registration : *registrations)
      if (!registration->IsRemoved && !registration->LifetimeToken.expired()) registration->Callback(arguments...);
  }

  bool HasListeners() const {
    return _registrations && std::any_of(_registrations->begin(), _registrations->end(), [](const auto& registration) {
             return !registration->LifetimeToken.expired();
           });
  }

 private:
  using MethodKey = std::array<unsigned char, sizeof(void (Subscriber::*)())>;
  struct Registration {
    std::weak_ptr<void> LifetimeToken;
    const Subscriber* Owner;
    MethodKey ListenerMethodKey;
    Listener Callback;
    bool IsRemoved = false;
  };
  using Registrations = std::vector<std::shared_ptr<Registration>>;

  template <class Method>
  static MethodKey CreateMethodKey(Method method) {
    MethodKey key;
    static_assert(sizeof(method) == sizeof(key));
    std::memcpy(key.data(), &method, sizeof(method));
    return key;
  }

  // Returns the list of registrations, so that the caller can change it. If Invoke() is using the list, first replaces
  // _registrations by a copy.
  Registrations& MakeRegistrationsWritable() {
    if (!_registrations) _registrations = std::make_shared<Registrations>();
    if (_registrations.use_count() > 1) _registrations = std::make_shared<Registrations>(*_registrations);
    return *_registrations;
  }

  void Add(std::weak_ptr<void> lifetimeToken, const Subscriber* owner, const MethodKey& method, Listener listener) {
    Registrations& registrations = MakeRegistrationsWritable();
    if (registrations.size() == registrations.capacity())
      std::erase_if(registrations, [](const auto& registration) { return registration->LifetimeToken.expired(); });
    registrations.push_back(
        std::make_shared<Registration>(std::move(lifetimeToken), owner, method, std::move(listener)));
  }

  template <class Predicate>
  void Remove(Predicate matches) {
    if (!_registrations) return;
    std::erase_if(MakeRegistrationsWritable(), [&](const auto& registration) {
      if (matches(*registration)) registration->IsRemoved = true;
      return registration->IsRemoved;
    });
  }

  std::shared_ptr<Registrations> _registrations;  // null before the first listener
};

}  // namespace plom
