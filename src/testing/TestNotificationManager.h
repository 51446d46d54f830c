// Stores the messages to the user.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "INotificationManager.h"
#include "SceneObject.h"

namespace plom {

struct TestNotificationManager : Component, INotificationManager {
  std::vector<std::string> Texts;
  std::vector<NotificationType> Types;
  std::map<Guid, std::string> PermanentTexts;  // those that are not hidden yet

  void ShowNotification(NotificationType type, const std::string& text) override {
    Types.push_back(type);
    Texts.push_back(text);
  }
  Guid ShowNotificationPermanent(NotificationType, const std::string& text) override {
    const Guid id = Guid::New();
    PermanentTexts[id] = text;
    return id;
  }
  Guid ShowCustomNotificationPermanent(const Ref<SceneObject>&, const std::string&) override { return {}; }
  void HideNotification(const Guid& id) override { PermanentTexts.erase(id); }
  std::string LastText() const { return Texts.empty() ? "" : Texts.back(); }
};

}  // namespace plom
