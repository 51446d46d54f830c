// Short messages in front of the screen.
#pragma once

#include <string>

#include "Describe.h"
#include "Guid.h"
#include "SceneObject.h"

namespace plom {

enum class NotificationType : std::uint8_t { Info, Success, Warning, Error, Custom };
PLOM_DESCRIBE_ENUM(NotificationType, Info, Success, Warning, Error, Custom)

// Shows short messages to the user. Their texts must be localised already. A list of recent messages prevents
// duplicates. ShowNotification() removes all messages from this list that are older than 5 s.
class INotificationManager {
 public:
  virtual ~INotificationManager() = default;

  // Shows a message for 5 s, unless the same message of the same type was shown in the last 5 s.
  virtual void ShowNotification(NotificationType type, const std::string& text) = 0;
  // Shows a message until HideNotification() is called with the returned id. If the same message is in the list of
  // recent ones, shows nothing, and returns the id of that message. This id is empty if the message was shown by
  // ShowNotification().
  virtual Guid ShowNotificationPermanent(NotificationType type, const std::string& text) = 0;
  // Shows this object as a message until HideNotification() is called with the returned id. If the list of recent
  // messages contains this name, does not use the object, and returns the id of the object with this name.
  virtual Guid ShowCustomNotificationPermanent(const Ref<SceneObject>& object, const std::string& name) = 0;
  virtual void HideNotification(const Guid& id) = 0;  // does nothing if the id is unknown
};

}  // namespace plom
