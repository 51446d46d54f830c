// Base class for tests of recordings: a phone that is signed in to a demo server.
#pragma once

#include "AppSettings.h"
#include "DemoServer.h"
#include "Files.h"
#include "INotificationManager.h"
#include "IdentityApiClient.h"
#include "PlomTest.h"
#include "RealityCapturesUploadHistory.h"

namespace plom {

struct ShownNotifications : Component, INotificationManager {
  void ShowNotification(NotificationType type, const std::string&) override { ShownTypes.push_back(type); }
  Guid ShowNotificationPermanent(NotificationType, const std::string&) override { return {}; }
  Guid ShowCustomNotificationPermanent(const Ref<SceneObject>&, const std::string&) override { return {}; }
  void HideNotification(const Guid&) override {}
  std::vector<NotificationType> ShownTypes;
};

class RecordingTest : public PlomTest {
 protected:
  RecordingTest() {
    AppSettings::Instance().ReplaceBackendServer(Server.Url());
    const IdentityApiClient client(Server.Url(), SessionProperties());
    const auto signInTask = Run(client.SignInSuperDeviceByDeviceId(DeviceType::Android, "d", "n"));
    Session->SetProperty("IdentityData", signInTask.Result());
    Notifications = &RoutineHost->Object().Add<ShownNotifications>();
    SetActiveTeam("north");
  }
  void SetActiveTeam(const std::string& teamSlug) {
    const auto company = std::make_shared<CompanyViewModel>();
    company->Slug = "acme";
    company->TeamSlug = teamSlug;
    company->RealityCaptureProvider = RealityCaptureProvider::Quorvprocess;
    Session->SetProperty("ActiveCompany", CompanyPtr(company));
  }

  const std::filesystem::path DataFolder = Phone.System->Folder.Path;
  DemoServer Server;
  Ref<ShownNotifications> Notifications;
};

}  // namespace plom
