// One toast. A short-lived one removes itself.
#pragma once

#include "Component.h"
#include "INotificationManager.h"
#include "Widgets.h"

namespace plom {

class NotificationController : public Component {
 public:
  static constexpr int MESSAGE_LIFETIME = 5;  // seconds of its user's time, from its first frame

  Ref<TextGraphic> NotificationText;
  NotificationType Type{};
  bool IsPermanent = false;

  void OnFirstFrame() override;

 private:
  std::shared_ptr<void> _reading;  // while it counts the seconds
};

// The toast templates.
void BuildInfoToast(SceneObject& root);
void BuildSuccessToast(SceneObject& root);
void BuildWarningToast(SceneObject& root);
void BuildErrorToast(SceneObject& root);

}  // namespace plom
