// Base class of tests that need the scene's managers and the demo organisation's server. It draws no picture.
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

// Writes the files of a demo site for a single test: the street, and the organisation's records. recordsText must start
// with the layers and their team, and continue with the objects.
struct SiteFiles {
  SiteFiles(const std::string& streetText, const std::string& recordsText) {
    Folder.Write("test.scenario", streetText);
    SiteFile = Folder.Write("test.site", "street test.scenario\ncompany acme \"Acme Utilities\"\n" + recordsText +
                                             "\nidentity demo acme/north\n");
  }
  const TemporaryFolder Folder;
  std::filesystem::path SiteFile;
};

class SceneTest : public PlomTest {
 protected:
  static constexpr float USER_HEIGHT = 1.5f;  // metres from the ground to the phone

  // Uses the demo site unless another site file is given.
  explicit SceneTest(const std::filesystem::path& siteFile = {},
                     double maxClockPauseSeconds = TestRig::MAX_CLOCK_PAUSE_SECONDS)
      : PlomTest(maxClockPauseSeconds), Server({.SitePath = siteFile}) {
    AppSettings::Instance().ReplaceBackendServer(Server.Url());
    LocationManager = &SceneObject::Create("Location")->Add<UserLocationManager>();
    LocationManager->SetUserHeight(USER_HEIGHT);
    CameraObject = SceneObject::Create("Camera");
    CameraObject->SetTag("MainCamera");
    CameraObject->Add<Camera>();
    CurrentPhone().Ar = std::make_shared<TestAr>();
    SceneObject::Create("Tracking")->Add<TrackingWatch>();

    const auto signInTask = Run(IdentityApiClient(Server.Url(), SessionProperties())
                                    .SignInSuperDeviceByDeviceId(DeviceType::Android, "id", "Phone"));
    Session->SetProperty("IdentityData", signInTask.Result());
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

  SceneLoadRequest LoadRequestAtSite() const {
    return {
        Company->Slug, Company->TeamSlug, Site, 0, {}, {}, SingletonOf<SceneLayersManager>().GetSceneLayersOptions()};
  }
  bool Load() { return Run<bool>(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite())).Result(); }
  std::size_t PlacemarkCount() const { return Placemarks->GetAllPlacemasks().size(); }
  int RequestCount(std::string_view path) const {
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
  Ref<UserLocationManager> LocationManager;
  Ref<SceneObject> CameraObject;
  CompanyPtr Company;
  GeoCoordinate Site;
  Ref<SceneManager> Scene;
  Ref<PlacemarksManager> Placemarks;
};

}  // namespace plom
