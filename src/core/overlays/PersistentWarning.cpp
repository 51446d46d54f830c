#include "PersistentWarning.h"

#include "INotificationManager.h"
#include "Scene.h"

namespace plom {

// Does nothing if the text has not changed, or if there is no notification manager, for example at the program's end.
void PersistentWarning::Show(const std::string& text) {
  auto* notificationManager = text == _text ? nullptr : FindComponent<INotificationManager>();
  if (!notificationManager) return;
  if (!_text.empty()) notificationManager->HideNotification(_notificationId);
  _text = text;
  if (!text.empty()) _notificationId = notificationManager->ShowNotificationPermanent(NotificationType::Warning, text);
}

}  // namespace plom
