#include "PersistentWarning.h"

#include "INotificationManager.h"
#include "Scene.h"

namespace plom {

// Does nothing if the text is the same, or if the notification manager is destroyed, as when the application ends.
void PersistentWarning::Show(const std::string& text) {
  auto* notifications = text == _text ? nullptr : FindComponent<INotificationManager>();
  if (!notifications) return;
  if (!_text.empty()) notifications->HideNotification(_id);
  _text = text;
  if (!text.empty()) _id = notifications->ShowNotificationPermanent(NotificationType::Warning, text);
}

}  // namespace plom
