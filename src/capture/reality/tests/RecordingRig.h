// A phone that is signed in to a demo organisation, with recordings to send.
#pragma once

#include "AppSettings.h"
#include "DemoServer.h"
#include "Files.h"
#include "INotificationManager.h"
#include "IdentityApiClient.h"
#include "PlomTest.h"
#include "RealityCapturesUploadHistory.h"

namespace plom {

struct Toasts : Component, INotificationManager {
  void ShowNotification(NotificationType type, const std::string&) override { Shown.push_back(type); }
  Guid ShowNotificationPermanent(NotificationType, const std::string&) override { return {}; }
  Guid ShowCustomNotificationPermanent(const Ref<SceneObject>&, const std::string&) override { return {}; }
  void HideNotification(const Guid&) override {}
  std::vector<NotificationType> Shown;
};

class RecordingTest : public PlomTest {
 protected:
  RecordingTest() {
    AppSettings::Instance().ReplaceBackendServer(Server.Url());
    const IdentityApiClient client(Server.Url(), SessionProperties());
    const auto signedIn = Run(client.SignInSuperDeviceByDeviceId(DeviceType::Android, "d", "n"));
    Session->SetProperty("IdentityData", signedIn.Result());
    ToastLog = &Owner->Object().Add<Toasts>();
    Choose("north");
  }
  void Choose(const std::string& team) {
    const auto company = std::make_shared<CompanyViewModel>();
    company->Slug = "acme";
    company->TeamSlug = team;
    company->RealityCaptureProvider = RealityCaptureProvider::Quorvprocess;
    Session->SetProperty("ActiveCompany", CompanyPtr(company));
  }

  const std::filesystem::path Data = Phone.System->Folder.Path;
  DemoServer Server;
  Ref<Toasts> ToastLog;
};

}  // namespace plom
