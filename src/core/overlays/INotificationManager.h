// Short messages to the user, in front of all screens.
#pragma once

#include <string>

#include "Describe.h"
#include "Guid.h"
#include "SceneObject.h"

namespace plom {

enum class NotificationType : std::uint8_t { Info, Success, Warning, Error, Custom };
PLOM_DESCRIBE_ENUM(NotificationType, Info, Success, Warning, Error, Custom)

// The texts of the messages must be localised already. A list of recent messages prevents duplicates.
// ShowNotification() removes all messages from this list that are older than 5 s.
class INotificationManager {
 public:
  virtual ~INotificationManager() = default;

  // Shows a message for 5 s, unless the same message of the same type was shown in the last 5 s.
  virtual void ShowNotification(NotificationType type, const std::string& text) = 0;
  // Shows a message until HideNotification() is called with the returned id. If the list of recent messages contains
  // the same message, shows nothing new, and returns the id of the listed message. Messages of ShowNotification() have
  // an empty id.
  virtual Guid ShowNotificationPermanent(NotificationType type, const std::string& text) = 0;
  // Shows this object as a message until HideNotification() is called with the returned id. If the list of recent
  // messages contains an object with this name, ignores the new object, and returns the id of the listed one.
  virtual Guid ShowCustomNotificationPermanent(const Ref<SceneObject>& object, const std::string& name) = 0;
  virtual void HideNotification(const Guid& id) = 0;  // does nothing if the id is unknown
};

}  // namespace plom
