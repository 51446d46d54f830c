// Short messages in front of the screen.
#pragma once

#include <string>

#include "Describe.h"
#include "Guid.h"
#include "SceneObject.h"

namespace plom {

enum class NotificationType : std::uint8_t { Info, Success, Warning, Error, Custom };
PLOM_DESCRIBE_ENUM(NotificationType, Info, Success, Warning, Error, Custom)

// Shows short messages to the user. Their texts must be localised already.
class INotificationManager {
 public:
  virtual ~INotificationManager() = default;

  // Shows a message for 5 s, unless the same message of the same type was shown in the last 5 s.
  virtual void ShowNotification(NotificationType type, const std::string& text) = 0;
  // Shows a message until HideNotification() is called. If the same message is still in the list of recent ones, only
  // returns its id, which is empty for a message that was not permanent.
  virtual Guid ShowNotificationPermanent(NotificationType type, const std::string& text) = 0;
  // Shows this object as a message. If there is already an object with this name, that one stays, and the new object is
  // not used.
  virtual Guid ShowCustomNotificationPermanent(const Ref<SceneObject>& object, const std::string& name) = 0;
  virtual void HideNotification(const Guid& id) = 0;  // does nothing if the id is unknown
};

}  // namespace plom
