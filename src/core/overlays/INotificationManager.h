// Short messages over the screen.
#pragma once

#include <string>

#include "Describe.h"
#include "Guid.h"
#include "SceneObject.h"

namespace plom {

enum class NotificationType : std::uint8_t { Info, Success, Warning, Error, Custom };
PLOM_DESCRIBE_ENUM(NotificationType, Info, Success, Warning, Error, Custom)

// Texts are shown as they are: translate terms first.
class INotificationManager {
 public:
  virtual ~INotificationManager() = default;

  // Goes by itself after 5 s; not repeated while one of the same type and text is remembered.
  virtual void ShowNotification(NotificationType type, const std::string& text) = 0;
  // Stays until it is hidden. The same type and text again gives the id of the one that is remembered, which is the
  // empty id when that was a short one.
  virtual Guid ShowNotificationPermanent(NotificationType type, const std::string& text) = 0;
  // A finished object in place of a text. One already shown under that name stays; the new one is left alone.
  virtual Guid ShowCustomNotificationPermanent(const Ref<SceneObject>& object, const std::string& name) = 0;
  virtual void HideNotification(const Guid& id) = 0;  // an unknown id does nothing
};

}  // namespace plom
