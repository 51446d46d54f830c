#include "PersistentWarning.h"

#include "INotificationManager.h"
#include "Scene.h"

namespace plom {

// When the application ends, the notification manager may already be destroyed.
void PersistentWarning::Show(const std::string& text) {
  auto* notifications = text == _text ? nullptr : FindComponent<INotificationManager>();
  if (!notifications) return;
  if (!_text.empty()) notifications->HideNotification(_id);
  _text = text;
  if (!text.empty()) _id = notifications->ShowNotificationPermanent(NotificationType::Warning, text);
}

}  // namespace plom
