// One short message on the screen, a "toast". Unless the toast is permanent, it destroys itself after 5 s.
#pragma once

#include "Component.h"
#include "INotificationManager.h"
#include "Widgets.h"

namespace plom {

class NotificationController : public Component {
 public:
  static constexpr int MESSAGE_LIFETIME = 5;  // seconds in the foreground, from the first frame

  Ref<TextGraphic> NotificationText;
  NotificationType Type{};
  bool IsPermanent = false;

  void OnFirstFrame() override;

 private:
  std::shared_ptr<void> _everySecondTimer;
};

// Build a toast of each type: a dark panel with a text, and a symbol on a coloured disc.
void BuildInfoToast(SceneObject& root);
void BuildSuccessToast(SceneObject& root);
void BuildWarningToast(SceneObject& root);
void BuildErrorToast(SceneObject& root);

}  // namespace plom
