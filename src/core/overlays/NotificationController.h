// One toast. A short-lived one removes itself.
#pragma once

#include "Component.h"
#include "Widgets.h"

namespace plom {

class NotificationController : public Component {
 public:
  static constexpr float MESSAGE_LIFETIME = 5.0f;  // seconds from its first frame

  Ref<TextGraphic> NotificationText;
  bool IsPermanent = false;

  void OnFirstFrame() override;
};

// The toast templates.
void BuildInfoToast(SceneObject& root);
void BuildSuccessToast(SceneObject& root);
void BuildWarningToast(SceneObject& root);
void BuildErrorToast(SceneObject& root);

}  // namespace plom
