// Base class for tests of screens that need a complete scene. The camera is at the demo organisation's site, and the
// test sets the receiver's fixes. In src/CMakeLists.txt, the test's folder must use scene, demoserver and POSITIONING.
#pragma once

#include "AppSettings.h"
#include "ApplicationOptionsFileStore.h"
#include "ApplicationOptionsManager.h"
#include "Camera.h"
#include "DemoServer.h"
#include "DisplayOrientation.h"
#include "GpsUtils.h"
#include "Http.h"
#include "INotificationManager.h"
#include "IdentityApiClient.h"
#include "PhoneLocator.h"
#include "PlacemarkApiFacade.h"
#include "PlomTest.h"
#include "SceneBuilder.h"
#include "TestAr.h"
#include "TestNotificationManager.h"
#include "TestReceiver.h"
#include "TrackingWatch.h"
#include "UserLocationManager.h"

namespace plom {

class DemoSceneTest : public PlomTest {
 protected:
  static constexpr float USER_HEIGHT = 1.5f;  // metres from the ground to the phone

  DemoSceneTest() {
    AppSettings::Instance().ReplaceBackendServer(Server.Url());
    SceneObject& serviceObject = RoutineHost->Object();
    Notifications = &serviceObject.Add<TestNotificationManager>();
    Receiver = &serviceObject.Add<TestReceiver>();
    serviceObject.Add<PhoneLocator>();
    serviceObject.Add<DisplayOrientation>();
    LocationManager = &serviceObject.Add<UserLocationManager>();
    LocationManager->SetUserHeight(USER_HEIGHT);
    CurrentPhone().Ar = Ar;
    CameraObject = SceneObject::Create("Camera");
    CameraObject->SetTag("MainCamera");
    CameraObject->Add<Camera>();
    serviceObject.Add<TrackingWatch>();

    const SessionPtr sessionProperties = SessionProperties();
    Session->SetProperty("IdentityData", Run(IdentityApiClient(Server.Url(), sessionProperties)
                                                 .SignInSuperDeviceByDeviceId(DeviceType::Android, "id", "Phone"))
                                             .Result());
    const CompanyPtr company =
        Run(CompaniesApiClient(Server.Url(), sessionProperties).GetCompany("acme", "north")).Result();
    Session->SetProperty("ActiveCompany", company);
    Session->SetProperty("ActiveCompanyId", company->Id);
    Session->SetProperty("ActiveTeamSlug", company->TeamSlug);
    Session->SetProperty("DeviceCompanies", std::vector<CompanyPtr>{company});
    Site = GeoCoordinate(company->DefaultLatitude, company->DefaultLongitude);
    PlacemarkApi = &serviceObject.Add<PlacemarkApiFacade>(Server.Url(), sessionProperties);
    Options = std::make_shared<ApplicationOptionsManager>(
        std::make_shared<ApplicationOptionsFileStore>(Phone.System->Folder.Path, "options.json"));
    Run(Options->LoadOptions());

    Scene = &BuildScene();
    Scene->SetOrigin(Site);
    Rig.RunFrames();
    const auto layers = SingletonOf<SceneLayersManager>().GetSceneLayersOptions();
    EXPECT_TRUE(
        Run(Scene->LoadSceneAfterProcessesStop({company->Slug, company->TeamSlug, Site, 0, {}, {}, layers})).Result());
  }
  ~DemoSceneTest() override { StopHttp(); }

  // Sets the receiver's fix to a position in metres east and north of the site. The height is above the ellipsoid.
  void SetFix(double east, double north, double height, double accuracy = 0.02) {
    const Geodetic receiverLocation = GpsUtils::EnuToGeodetic({east, north, 0}, Site.Latitude, Site.Longitude, 0);
    GnssMetaInfo fixInformation;
    fixInformation.IsValid = fixInformation.IsTrusted = true;
    fixInformation.HorizontalAccuracy = accuracy;
    Receiver->Fix = GnssData(receiverLocation.Latitude, receiverLocation.Longitude, height, fixInformation);
  }
  // Returns the horizontal distance between two locations in metres.
  static double DistanceBetween(const GeoCoordinate& a, const GeoCoordinate& b) {
    return GeoCoordinate::Distance(a.IgnoreAltitude(), b.IgnoreAltitude());
  }
  PlacemarkRefPtr FindPlacemark(std::string_view title) const {
    for (const PlacemarkRefPtr& placemark : SingletonOf<IPlacemarksManager>().GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->Title == title) return placemark;
    return nullptr;
  }
  // Returns the number of requests whose address contains the text.
  int RequestCount(std::string_view text) const {
    const auto requests = Server.Requests();
    return static_cast<int>(std::ranges::count_if(
        requests, [&](const auto& request) { return request.Target.find(text) != std::string::npos; }));
  }

  DemoServer Server;
  const std::shared_ptr<TestAr> Ar = std::make_shared<TestAr>();
  Ref<TestNotificationManager> Notifications;
  Ref<TestReceiver> Receiver;
  Ref<UserLocationManager> LocationManager;
  Ref<SceneObject> CameraObject;
  Ref<PlacemarkApiFacade> PlacemarkApi;
  Ref<SceneManager> Scene;
  std::shared_ptr<ApplicationOptionsManager> Options;
  GeoCoordinate Site;
};

}  // namespace plom
