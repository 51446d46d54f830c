// Shows messages ("toasts") as children of its object, with the newest one last.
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

  // Until the token is destroyed, hides all current and new messages, except permanent warnings: these may report that
  // the scene is in the wrong place.
  [[nodiscard]] std::shared_ptr<void> ShowOnlyPersistentWarnings();

  // The functions that build messages, for each type except Custom. Each message needs a NotificationController.
  std::map<NotificationType, Template> Templates;

 private:
  struct Entry {
    NotificationType Type;
    std::string Message;
    double CreatedSeconds;  // monotonic
    Guid Id;                // empty if the message is not permanent
  };

  const Entry* Find(NotificationType type, const std::string& message) const;
  Ref<SceneObject> MakeToast(NotificationType type, const std::string& text, bool isPermanent);
  Guid Register(NotificationType type, const std::string& message, const Ref<SceneObject>& toast);
  void UpdateVisibility(SceneObject& toast) const;

  std::vector<Entry> _entries;
  std::map<Guid, Ref<SceneObject>> _permanentToasts;
  bool _showsOnlyPersistentWarnings = false;
};

// Builds the part of a canvas where messages may appear, with its NotificationManager.
void BuildNotificationArea(SceneObject& root);

}  // namespace plom
