// The scene's managers on the demo organisation's site, without a picture.
#pragma once

#include "AppSettings.h"
#include "Camera.h"
#include "DemoServer.h"
#include "Http.h"
#include "IdentityApiClient.h"
#include "PlomTest.h"
#include "SceneBuilder.h"
#include "SceneExtensions.h"
#include "TestAr.h"
#include "TrackingWatch.h"
#include "UserLocationManager.h"

namespace plom {

// A street of the test's own, and what the organisation has on record there: layers, their team, then things.
struct SiteFiles {
  SiteFiles(const std::string& street, const std::string& records) {
    Folder.Write("test.scenario", street);
    Site = Folder.Write("test.site", "street test.scenario\ncompany acme \"Acme Utilities\"\n" + records +
                                         "\nidentity demo acme/north\n");
  }
  const TemporaryFolder Folder;
  std::filesystem::path Site;
};

class SceneTest : public PlomTest {
 protected:
  static constexpr float USER_HEIGHT = 1.5f;  // metres

  // On another site than the demo's, if a description is given.
  explicit SceneTest(const std::filesystem::path& site = {},
                     double maxClockPauseSeconds = TestRig::MAX_CLOCK_PAUSE_SECONDS)
      : PlomTest(maxClockPauseSeconds), Server({.Site = site}) {
    AppSettings::Instance().ReplaceBackendServer(Server.Url());
    Location = &SceneObject::Create("Location")->Add<UserLocationManager>();
    Location->SetUserHeight(USER_HEIGHT);
    Eye = SceneObject::Create("Eye");
    Eye->SetTag("MainCamera");
    Eye->Add<Camera>();
    CurrentPhone().Ar = std::make_shared<TestAr>();
    SceneObject::Create("Tracking")->Add<TrackingWatch>();

    const auto identity = Run(IdentityApiClient(Server.Url(), SessionProperties())
                                  .SignInSuperDeviceByDeviceId(DeviceType::Android, "id", "Phone"));
    Session->SetProperty("IdentityData", identity.Result());
    Company = Run(CompaniesApiClient(Server.Url(), SessionProperties()).GetCompany("acme", "north")).Result();
    Session->SetProperty("ActiveCompany", Company);
    Session->SetProperty("ActiveCompanyId", Company->Id);
    Session->SetProperty("ActiveTeamSlug", Company->TeamSlug);
    Site = GeoCoordinate(Company->DefaultLatitude, Company->DefaultLongitude);
    Scene = &BuildScene();
    Scene->SetOrigin(Site);
    Placemarks = &SingletonOf<PlacemarksManager>();
    Rig.RunFrames();
  }
  ~SceneTest() override { StopHttp(); }

  SceneLoadRequest AtSite() const {
    return {
        Company->Slug, Company->TeamSlug, Site, 0, {}, {}, SingletonOf<SceneLayersManager>().GetSceneLayersOptions()};
  }
  bool Load() { return Run<bool>(Scene->LoadSceneAfterProcessesStop(AtSite())).Result(); }
  std::size_t Count() const { return Placemarks->GetAllPlacemasks().size(); }
  int Requested(std::string_view path) const {
    const auto requests = Server.Requests();
    return static_cast<int>(std::ranges::count_if(
        requests, [&](const auto& request) { return request.Target.find(path) != std::string::npos; }));
  }
  PlacemarkRefPtr Find(std::string_view title) const {
    for (const PlacemarkRefPtr& placemark : Placemarks->GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->Title == title) return placemark;
    return nullptr;
  }

  DemoServer Server;
  Ref<UserLocationManager> Location;
  Ref<SceneObject> Eye;
  CompanyPtr Company;
  GeoCoordinate Site;
  Ref<SceneManager> Scene;
  Ref<PlacemarksManager> Placemarks;
};

}  // namespace plom
