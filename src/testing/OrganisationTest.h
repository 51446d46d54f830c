// Base class for tests that send requests to an organisation. Starts the demo server, signs in, and switches all layers
// on.
#pragma once

#include "AppSettings.h"
#include "CompaniesApiClient.h"
#include "DemoServer.h"
#include "ISceneLayersManager.h"
#include "IdentityApiClient.h"
#include "PlomTest.h"

namespace plom {

struct TestLayers : Component, ISceneLayersManager {
  std::optional<SceneLayersOptions> Options;

  const SceneLayersOptions& GetSceneLayersOptions() override { return *Options; }
  std::string GetLayerNameById(const Guid&) const override { return {}; }
  void SetActiveLayersForGroup(LayersGroup group, std::vector<Guid> activeLayers) override {
    const auto activeLayersBefore = Options->ActiveSceneLayers(group);
    Options->SetGroup(group, Options->SceneLayers(group), activeLayers);
    const auto removeIds = [](std::vector<Guid> ids, const std::vector<Guid>& removed) {
      std::erase_if(ids, [&](const Guid& id) { return std::ranges::count(removed, id) > 0; });
      return ids;
    };
    OnActiveSceneLayersChanged.Invoke(group, *Options, removeIds(activeLayers, activeLayersBefore),
                                      removeIds(activeLayersBefore, activeLayers));
  }
  void SetSceneLayerOptions(const Guid&, const std::string&, std::vector<Guid>, std::vector<Guid>,
                            LayersGroup) override {}
};

// Adds a demo organisation to the test class Base, which must have a session and a host for routines, like PlomTest.
template <class Base>
class WithOrganisation : public Base {
 protected:
  explicit WithOrganisation(auto... baseArguments) : Base(baseArguments...) {
    AppSettings::Instance().ReplaceBackendServer(Server.Url());
    const IdentityApiClient identityClient(Server.Url(), SessionProperties());
    this->Session->SetProperty(
        "IdentityData",
        this->Run(identityClient.SignInSuperDeviceByDeviceId(DeviceType::Android, "id", "Phone")).Result());
    if (!FindComponent<ISceneLayersManager>()) Layers = &this->RoutineHost->Object().template Add<TestLayers>();
    ActivateTeam("north");
  }
  ~WithOrganisation() override { StopHttp(); }

  // Loads the company with this team, and makes both active in the session.
  void ActivateTeam(const std::string& team) {
    Company = this->Run(CompaniesApiClient(Server.Url(), SessionProperties()).GetCompany("acme", team)).Result();
    this->Session->SetProperty("DeviceCompanies", std::vector<CompanyPtr>{Company});
    this->Session->SetProperty("ActiveCompany", Company);
    this->Session->SetProperty("ActiveCompanyId", Company->Id);
    this->Session->SetProperty("ActiveTeamSlug", Company->TeamSlug);
    Site = GeoCoordinate(Company->DefaultLatitude, Company->DefaultLongitude);
    if (!Layers) return;
    std::vector<Guid> layers;
    for (const SceneLayerViewModel& layer : Company->Layers) layers.push_back(layer.Id);
    Layers->Options.emplace(Company->Id, Company->TeamSlug);
    Layers->Options->SetGroup(LayersGroup::All, layers, layers);
  }
  // Returns the number of requests whose address contains the text.
  int RequestCount(std::string_view text) const {
    const auto requests = Server.Requests();
    return static_cast<int>(std::ranges::count_if(
        requests, [&](const auto& request) { return request.Target.find(text) != std::string::npos; }));
  }

  DemoServer Server;
  Ref<TestLayers> Layers;  // null if the test's scene has its own layers manager
  CompanyPtr Company;
  GeoCoordinate Site;
};

using OrganisationTest = WithOrganisation<PlomTest>;

}  // namespace plom
