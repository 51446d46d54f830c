// Publishes messages inside the process. Listeners subscribe to a message type. Only for the main thread.
#pragma once

#include <memory>
#include <typeindex>
#include <unordered_map>

#include "Event.h"

namespace plom {

// Keeps one Event per message type, creates it on first use, and forwards publishing, subscribing
// and unsubscribing to it. The events are stored as shared_ptr<void>, so that a single map can
// hold events with different template arguments.
class MessageHub {
 public:
  template <class Message>
  void Publish(const Message& message) {
    EventForMessageType<Message>().Invoke(message);
  }
  template <class Message>
  void Subscribe(Subscriber* owner, std::function<void(const Message&)> listener) {
    EventForMessageType<Message>().AddListener(owner, std::move(listener));
  }
  template <class Message>
  void Unsubscribe(Subscriber* owner) {
    EventForMessageType<Message>().RemoveListeners(owner);
  }

 private:
  template <class Message>
  Event<const Message&>& EventForMessageType() {
    auto& event = _eventsByMessageType[typeid(Message)];
    if (!event) event = std::make_shared<Event<const Message&>>();
    // The cast fits because the key is the typeid of the same Message that the event was created
    // with.
    return *std::static_pointer_cast<Event<const Message&>>(event);
  }

  std::unordered_map<std::type_index, std::shared_ptr<void>> _eventsByMessageType;
};

}  // namespace plom
