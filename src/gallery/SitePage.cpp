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

// Where the walk of site.scenario begins: metres above the ground, degrees from north.
constexpr float CAMERA_HEIGHT = 1.5f, FIRST_HEADING = 80;

// Signs in to a demo organisation of its own and loads the scene where the walk starts.
class SitePage : public Component {
 public:
  void OnFirstFrame() override {
    static DemoServer server;
    AppSettings::Instance().ReplaceBackendServer(server.Url());
    BuildScene().Object().SetParent(&Object());
    StartRoutine(Load());
  }

 private:
  Routine Load() {
    const std::string server = AppSettings::Instance().BackendServerUrl;
    const SessionPtr session = SessionProperties();
    const auto signingIn = AsTask(
        IdentityApiClient(server, session).SignInSuperDeviceByDeviceId(DeviceType::Android, "gallery", "Gallery"));
    co_yield signingIn.Run();
    session->SetProperty("IdentityData", signingIn.Result());
    const auto opening = AsTask(CompaniesApiClient(server, session).GetCompany("acme", "north"));
    co_yield opening.Run();
    const CompanyPtr company = opening.Result();
    session->SetProperty("ActiveCompany", company);
    session->SetProperty("ActiveCompanyId", company->Id);
    session->SetProperty("ActiveTeamSlug", company->TeamSlug);
    session->SetProperty("ActiveTeamName", company->TeamName);

    const GeoCoordinate site(company->DefaultLatitude, company->DefaultLongitude);
    auto& location = SingletonOf<UserLocationManager>();
    location.SetUserHeight(CAMERA_HEIGHT);
    auto& scene = SingletonOf<SceneManager>();
    scene.SetLandscapeMode(true);
    scene.SetSurfaceGridMode(SurfaceGridMode::Radius);
    const SceneObject& eye = Camera::Main()->Object();
    const SceneLoadRequest request{company->Slug,
                                   company->TeamSlug,
                                   site,
                                   FIRST_HEADING,
                                   eye.Position(),
                                   eye.Euler(),
                                   SingletonOf<SceneLayersManager>().GetSceneLayersOptions()};
    co_yield scene.LoadSceneAfterProcessesStop(request);
  }
};

}  // namespace

void BuildSitePage(SceneObject& root) {
  static const bool hasLog = (LogManager::SetFactory(std::make_shared<CustomLogFactory>()), true);
  (void)hasLog;
  SceneObject::Create("DynamicObjects", &root);
  SceneObject::Create("Session", &root)->Add<ExecutionContext>();
  SceneObject::Create("Location", &root)->Add<UserLocationManager>();
  SceneObject::Create("Site", &root)->Add<SitePage>();
}

}  // namespace plom
