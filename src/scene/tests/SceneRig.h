// The scene's managers on the demo organisation's site, without a picture.
#pragma once

#include <gmock/gmock.h>

#include "AppSettings.h"
#include "Camera.h"
#include "DemoServer.h"
#include "ExecutionContext.h"
#include "Graphics.h"
#include "Http.h"
#include "IdentityApiClient.h"
#include "LogManager.h"
#include "Phone.h"
#include "Scene.h"
#include "SceneBuilder.h"
#include "SceneExtensions.h"
#include "System.h"
#include "TemporaryFolder.h"
#include "TestRig.h"
#include "UserLocationManager.h"

namespace plom {

struct SceneTestSystem : ISystem {
  const TemporaryFolder Folder;
  std::string DeviceName() const override { return "Phone"; }
  std::string DeviceModel() const override { return "Model 7"; }
  std::string DeviceId() const override { return "device-1"; }
  std::string OperatingSystem() const override { return "Test OS 1"; }
  std::string ApplicationVersion() const override { return "1.2.3"; }
  std::string Language() const override { return "en"; }
  std::filesystem::path DataFolder() const override { return Folder.Path; }
  bool IsNetworkReachable() const override { return true; }
  void OpenBrowser(const std::string&) override {}
  void KeepScreenOn(bool) override {}
  void Vibrate(double) override {}
  void Quit() override {}
};

class SceneTest : public ::testing::Test {
 protected:
  static constexpr float USER_HEIGHT = 1.5f;  // metres

  SceneTest() : Rig(20) {
    static const bool hasLog = (LogManager::SetFactory(std::make_shared<CustomLogFactory>()), true);
    (void)hasLog;
    AppSettings::Instance().MoveToServer(Server.Url());
    SetCurrentPhone({.System = std::make_shared<SceneTestSystem>()});
    SceneObject::Create("DynamicObjects");
    Session = &SceneObject::Create("Session")->Add<ExecutionContext>();
    Location = &SceneObject::Create("Location")->Add<UserLocationManager>();
    Location->SetUserHeight(USER_HEIGHT);
    Eye = SceneObject::Create("Eye");
    Eye->SetTag("MainCamera");
    Eye->Add<Camera>();

    const auto identity = Run<IdentityPtr>(IdentityApiClient(Server.Url(), SessionProperties())
                                               .SignInSuperDeviceByDeviceId(DeviceType::Android, "id", "Phone"));
    Session->SetProperty("IdentityData", identity.Result());
    Company =
        Run<CompanyPtr>(CompaniesApiClient(Server.Url(), SessionProperties()).GetCompany("acme", "north")).Result();
    Session->SetProperty("ActiveCompany", Company);
    Session->SetProperty("ActiveCompanyId", Company->Id);
    Session->SetProperty("ActiveTeamSlug", Company->TeamSlug);
    Site = GeoCoordinate(Company->DefaultLatitude, Company->DefaultLongitude);
    Location->UpdateOriginLocation(Site);
    Scene = &BuildScene();
    Placemarks = &SingletonOf<PlacemarksManager>();
    Rig.RunFrames();
  }
  ~SceneTest() override { StopHttp(); }

  // On an object of its own, as the scene stops its own routines.
  template <class T = void>
  Task<T> Run(Routine routine) {
    Task<T> task(std::move(routine));
    RunCoroutine(task, *Location);
    EXPECT_TRUE(Rig.RunUntil([&] { return task.IsCompleted(); }));
    return task;
  }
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
  TestRig Rig;
  Ref<ExecutionContext> Session;
  Ref<UserLocationManager> Location;
  Ref<SceneObject> Eye;
  CompanyPtr Company;
  GeoCoordinate Site;
  Ref<SceneManager> Scene;
  Ref<PlacemarksManager> Placemarks;
};

}  // namespace plom
