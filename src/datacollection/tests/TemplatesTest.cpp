#include "AppSettings.h"
#include "DataCollectionStatusSpectator.h"
#include "DemoServer.h"
#include "Files.h"
#include "Http.h"
#include "IdentityApiClient.h"
#include "PlomTest.h"
#include "RecentTemplatesStorage.h"
#include "WidgetTemplates.h"

namespace plom {
namespace {

class TemplatesTest : public PlomTest {
 protected:
  TemplatesTest() { ActivateTeam("north"); }
  void ActivateTeam(const std::string& team) {
    CompanyViewModel company;
    company.Slug = "acme";
    company.TeamSlug = team;
    Session->SetProperty("ActiveCompany", std::make_shared<const CompanyViewModel>(company));
    Session->SetProperty("ActiveCompanyId", company.Id);
    Session->SetProperty("ActiveTeamSlug", team);
  }
  RecentTemplatesStorage OpenStorage() { return {Phone.System->Folder.Path, "recent_templates.json", *Session}; }
  static TemplatePtr Template(const std::string& name) {
    auto entry = std::make_shared<PlacemarkCreationTemplateViewModel>();
    entry->FeatureLayerName = name;
    entry->Template = std::make_shared<PlacemarkFullDataViewModel>();
    entry->Template->Geometry = std::make_shared<PointGeometry>(1, 2);
    return entry;
  }
  static std::string TemplateNames(const RecentTemplatesStorage& storage) {
    std::vector<std::string> names;
    for (const TemplatePtr& entry : storage.GetDataFromStorage()) names.push_back(entry->FeatureLayerName);
    return Join(names, " ");
  }
};

TEST_F(TemplatesTest, StoresLastTenTemplatesOfEachTeam) {
  auto storage = OpenStorage();
  EXPECT_TRUE(storage.IsStorageNullOrEmpty());
  for (int i = 1; i <= 11; ++i) EXPECT_TRUE(storage.AddToStorage(Template(std::to_string(i))));
  EXPECT_FALSE(storage.AddToStorage(Template("3")));
  EXPECT_FALSE(storage.AddToStorage(nullptr));
  ActivateTeam("south");
  storage.AddToStorage(Template("a"));
  const auto reopenedStorage = OpenStorage();
  EXPECT_EQ(TemplateNames(reopenedStorage), "a");
  ActivateTeam("north");
  EXPECT_EQ(TemplateNames(reopenedStorage), "11 10 9 8 7 6 5 4 3 2");
  EXPECT_EQ(dynamic_cast<PointGeometry&>(*reopenedStorage.GetDataFromStorage()[0]->Template->Geometry).Longitude, 2);
}

TEST_F(TemplatesTest, ToleratesInvalidAndUnwritableFile) {
  const auto file = Phone.System->Folder / "recent_templates.json";
  ReplaceFile(file, "{\"acme_north\": [{");
  auto storage = OpenStorage();
  EXPECT_TRUE(storage.IsStorageNullOrEmpty());
  EXPECT_EQ(ReadFile(file.string() + ".broken"), "{\"acme_north\": [{");
  std::filesystem::create_directory(file);  // so that writing the file fails
  EXPECT_TRUE(storage.AddToStorage(Template("a")));
  EXPECT_EQ(TemplateNames(storage), "a");
}

TEST_F(TemplatesTest, LoadsTemplatesOnceAndRetriesAfterFailure) {
  DemoServer server;
  AppSettings::Instance().ReplaceBackendServer(server.Url());
  Session->SetProperty("IdentityData", Run(IdentityApiClient(server.Url(), SessionProperties())
                                               .SignInSuperDeviceByDeviceId(DeviceType::Android, "id", "Phone"))
                                           .Result());
  auto& cache = RoutineHost->Object().Add<TemplatesCacheProvider>();
  SceneObject& menu = *SceneObject::Create("Menu");
  auto& button = AddButton(menu, "New", "");
  auto& statusSpectator = menu.Add<DataCollectionStatusSpectator>();
  statusSpectator.DataCollectionButton = &button.Object();
  statusSpectator.Initialize(&*Session, &cache);

  server.AddFault({.Path = "placemarktemplates", .Status = 500, .Times = 1});
  statusSpectator.UpdateStatus();
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("request failed") > 0; }));
  Rig.RunFrames(3);
  EXPECT_FALSE(button.IsInteractable());

  const auto stoppedLoad = RunCoroutine(AsTask(cache.GetTemplatesForCompany("acme", "north")), menu.Add<Host>());
  const Task<TemplatesCacheProvider::Templates> firstLoad(cache.GetTemplatesForCompany("acme", "north"));
  RunCoroutine(firstLoad, *RoutineHost);
  RoutineHandle(stoppedLoad).Stop();  // after this, the next request can start
  statusSpectator.UpdateStatus();
  ASSERT_TRUE(Rig.RunUntil([&] { return firstLoad.IsCompleted() && button.IsInteractable(); }));
  EXPECT_GT(firstLoad.Result().size(), 10u);
  constexpr std::size_t expectedRequestCount = 4;  // sign-in, failed load, stopped load, first load
  ASSERT_TRUE(Rig.RunUntil([&] { return server.Requests().size() == expectedRequestCount; }));
  EXPECT_EQ(Run(cache.GetTemplatesForCompany("acme", "north")).Result(), firstLoad.Result());
  EXPECT_FALSE(cache.IsTemplatesLoaded("acme", "south"));
  EXPECT_TRUE(Run(cache.GetTemplatesForCompany("acme", "")).Result().empty());
  EXPECT_EQ(server.Requests().size(), expectedRequestCount);
  StopHttp();
}

}  // namespace
}  // namespace plom
