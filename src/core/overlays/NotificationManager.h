// Shows messages ("toasts") as children of its scene object, with the newest message last.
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

  // Hides all messages, also new ones, until the returned token is destroyed. Permanent warnings stay visible, because
  // they may report that the scene is in the wrong place.
  [[nodiscard]] std::shared_ptr<void> ShowOnlyPersistentWarnings();

  // The functions that build the toasts of each type except Custom. Each toast must have a NotificationController.
  std::map<NotificationType, Template> ToastTemplates;

 private:
  struct RecentMessage {
    NotificationType Type;
    std::string Message;
    double CreatedAt;  // seconds of the monotonic clock
    Guid Id;           // empty if the message is not permanent
  };

  const RecentMessage* FindRecentMessage(NotificationType type, const std::string& message) const;
  Ref<SceneObject> MakeToast(NotificationType type, const std::string& text, bool isPermanent);
  Guid AddPermanentToast(NotificationType type, const std::string& message, const Ref<SceneObject>& toast);
  void UpdateToastVisibility(SceneObject& toast) const;

  std::vector<RecentMessage> _recentMessages;
  std::map<Guid, Ref<SceneObject>> _permanentToasts;
  bool _showsOnlyPersistentWarnings = false;
};

// Builds the part of a canvas where messages may appear, with its NotificationManager.
void BuildNotificationArea(SceneObject& root);

}  // namespace plom
