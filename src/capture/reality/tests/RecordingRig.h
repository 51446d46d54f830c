// Base class for tests of recordings: a phone that is signed in to a demo server.
#pragma once

#include "AppSettings.h"
#include "DemoServer.h"
#include "Files.h"
#include "IdentityApiClient.h"
#include "PlomTest.h"
#include "RealityCapturesUploadHistory.h"
#include "TestNotificationManager.h"

namespace plom {

// The constructor leaves a complete signed-in session, so a derived test such as UploadTest can
// create its services from SessionProperties() in its own constructor. The server address is
// replaced first, then the sign-in result is stored, and the team comes last.
class RecordingTest : public PlomTest {
 protected:
  RecordingTest() {
    AppSettings::Instance().ReplaceBackendServer(Server.Url());
    const IdentityApiClient client(Server.Url(), SessionProperties());
    const auto signInTask = Run(client.SignInSuperDeviceByDeviceId(DeviceType::Android, "d", "n"));
    Session->SetProperty("IdentityData", signInTask.Result());
    Notifications = &RoutineHost->Object().Add<TestNotificationManager>();
    SetActiveTeam("north");
  }
  // Stores a new company object instead of changing the current one, so code that still holds the
  // former pointer keeps seeing the former team.
  void SetActiveTeam(const std::string& teamSlug) {
    const auto company = std::make_shared<CompanyViewModel>();
    company->Slug = "acme";
    company->TeamSlug = teamSlug;
    company->RealityCaptureProvider = RealityCaptureProvider::Quorvprocess;
    Session->SetProperty("ActiveCompany", CompanyPtr(company));
  }

  const std::filesystem::path DataFolder = Phone.System->Folder.Path;
  DemoServer Server;
  Ref<TestNotificationManager> Notifications;
};

}  // namespace plom
