// Stores the messages to the user.
#pragma once

#include "INotificationManager.h"
#include "SceneObject.h"

namespace plom {

struct TestNotificationManager : Component, INotificationManager {
  std::vector<std::string> Texts;
  void ShowNotification(NotificationType, const std::string& text) override { Texts.push_back(text); }
  Guid ShowNotificationPermanent(NotificationType, const std::string& text) override {
    Texts.push_back(text);
    return {};
  }
  Guid ShowCustomNotificationPermanent(const Ref<SceneObject>&, const std::string&) override { return {}; }
  void HideNotification(const Guid&) override {}
  std::string LastText() const { return Texts.empty() ? "" : Texts.back(); }
};

}  // namespace plom
