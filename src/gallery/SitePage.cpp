/*
 * Brings up the demo site in two stages. BuildSitePage creates the session, location and site
 * objects at once; the site object then points the settings at the demo server, builds the scene
 * in its first frame and starts a routine. The routine signs in, fetches the company and requests
 * the scene, and each step uses what the previous one stored in the shared session properties.
 */
#include "SitePage.h"

#include "AppSettings.h"
#include "Camera.h"
#include "CompaniesApiClient.h"
#include "DemoServer.h"
#include "ExecutionContext.h"
#include "IdentityApiClient.h"
#include "LogManager.h"
#include "Scene.h"
#include "SceneBuilder.h"
#include "SceneExtensions.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

// The camera at the start of site.scenario: height above the ground, and heading from north.
constexpr float CAMERA_HEIGHT_METRES = 1.5f, CAMERA_HEADING_DEGREES = 80;

// Starts a demo organisation, signs in to it, and loads the scene at the start of site.scenario.
class SitePage : public Component {
 public:
  void OnFirstFrame() override {
    // Static, so that one server serves the page however often it is opened.
    static DemoServer demoServer;
    // Must come before the routine starts, because the routine reads the server's address from the
    // settings.
    AppSettings::Instance().ReplaceBackendServer(demoServer.Url());
    BuildScene().Object().SetParent(&Object());
    StartRoutine(SignInAndLoadScene());
  }

 private:
  Routine SignInAndLoadScene() {
    const std::string serverUrl = AppSettings::Instance().BackendServerUrl;
    const SessionPtr sessionProperties = SessionProperties();
    const auto signInTask = AsTask(IdentityApiClient(serverUrl, sessionProperties)
                                       .SignInSuperDeviceByDeviceId(DeviceType::Android, "gallery", "Gallery"));
    // The routine pauses here until the sign-in task has run; its result is read only afterwards.
    co_yield signInTask.Run();
    // The identity must be in the session before the company request, which is given the same
    // session properties.
    sessionProperties->SetProperty("IdentityData", signInTask.Result());
    const auto companyTask = AsTask(CompaniesApiClient(serverUrl, sessionProperties).GetCompany("acme", "north"));
    co_yield companyTask.Run();
    const CompanyPtr company = companyTask.Result();
    sessionProperties->SetProperty("ActiveCompany", company);
    sessionProperties->SetProperty("ActiveCompanyId", company->Id);
    sessionProperties->SetProperty("ActiveTeamSlug", company->TeamSlug);
    sessionProperties->SetProperty("ActiveTeamName", company->TeamName);

    const GeoCoordinate siteCoordinate(company->DefaultLatitude, company->DefaultLongitude);
    auto& locationManager = SingletonOf<UserLocationManager>();
    locationManager.SetUserHeight(CAMERA_HEIGHT_METRES);
    auto& scene = SingletonOf<SceneManager>();
    scene.SetLandscapeMode(true);
    scene.SetSurfaceGridMode(SurfaceGridMode::Radius);
    const SceneObject& camera = Camera::Main()->Object();
    // Pairs the company's default coordinate and the start heading with the camera's pose at this
    // moment, after both requests.
    const SceneLoadRequest sceneLoadRequest{company->Slug,
                                            company->TeamSlug,
                                            siteCoordinate,
                                            CAMERA_HEADING_DEGREES,
                                            camera.Position(),
                                            camera.Euler(),
                                            SingletonOf<SceneLayersManager>().GetSceneLayersOptions()};
    co_yield scene.LoadSceneAfterProcessesStop(sceneLoadRequest);
  }
};

}  // namespace

void BuildSitePage(SceneObject& root) {
  // The comma expression gives the static a value to hold, so the log factory is set only once,
  // even if the page is built again.
  static const bool isLogFactorySet = (LogManager::SetFactory(std::make_shared<CustomLogFactory>()), true);
  (void)isLogFactorySet;
  // These objects come before the site object, whose routine uses the session and the location
  // manager.
  SceneObject::Create("DynamicObjects", &root);
  SceneObject::Create("Session", &root)->Add<ExecutionContext>();
  SceneObject::Create("Location", &root)->Add<UserLocationManager>();
  SceneObject::Create("Site", &root)->Add<SitePage>();
}

}  // namespace plom
