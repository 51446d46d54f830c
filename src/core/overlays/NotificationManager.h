// Shows toasts as children of its own object, newest last.
#pragma once

#include <map>
#include <vector>

#include "Component.h"
#include "INotificationManager.h"

namespace plom {

class NotificationManager : public Component, public INotificationManager {
 public:
  NotificationManager();

  void ShowNotification(NotificationType type, const std::string& text) override;
  Guid ShowNotificationPermanent(NotificationType type, const std::string& text) override;
  Guid ShowCustomNotificationPermanent(const Ref<SceneObject>& object, const std::string& name) override;
  void HideNotification(const Guid& id) override;

  // While the token lives, no other message is seen, not even a new one. A lasting warning tells how true the scene is.
  [[nodiscard]] std::shared_ptr<void> ShowOnlyPersistentWarnings();

  // One for each type but Custom; each has a NotificationController.
  std::map<NotificationType, Template> Templates;

 private:
  struct Entry {
    NotificationType Type;
    std::string Message;
    double CreatedSeconds;  // monotonic
    Guid Id;                // empty for a short-lived one
  };

  const Entry* Find(NotificationType type, const std::string& message) const;
  Ref<SceneObject> MakeToast(NotificationType type, const std::string& text, bool isPermanent);
  Guid Register(NotificationType type, const std::string& message, const Ref<SceneObject>& toast);
  void ShowOrHide(SceneObject& toast) const;

  std::vector<Entry> _entries;
  std::map<Guid, Ref<SceneObject>> _permanent;
  bool _areWarningsAlone = false;
};

// The part of a canvas where toasts may stand, with its NotificationManager.
void BuildNotificationArea(SceneObject& root);

}  // namespace plom
