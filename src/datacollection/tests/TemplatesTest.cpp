/*
 * Tests two sources of placemark templates: a file of recently used ones, with a separate list for
 * each team, and a cache that loads a team's templates from a server. The fixture puts the active
 * team into the session, and the storage objects it opens share one file and that session, so
 * switching the team switches the list they show. The last test runs the cache against a
 * DemoServer and counts the requests it receives, which shows when callers share a load or get a
 * stored result.
 */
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
  // Sets the company and the team slug together so that the session properties agree. It also
  // affects storage objects that are already open, which the first test relies on.
  void ActivateTeam(const std::string& teamSlug) {
    CompanyViewModel company;
    company.Slug = "acme";
    company.TeamSlug = teamSlug;
    Session->SetProperty("ActiveCompany", std::make_shared<const CompanyViewModel>(company));
    Session->SetProperty("ActiveCompanyId", company.Id);
    Session->SetProperty("ActiveTeamSlug", teamSlug);
  }
  // The folder and the file name are the same on each call, so a second storage object can get the
  // templates of the first one only through the file.
  RecentTemplatesStorage OpenStorage() { return {Phone.System->Folder.Path, "recent_templates.json", *Session}; }
  static TemplatePtr CreateTemplate(const std::string& name) {
    auto createdTemplate = std::make_shared<PlacemarkCreationTemplateViewModel>();
    createdTemplate->FeatureLayerName = name;
    createdTemplate->Template = std::make_shared<PlacemarkFullDataViewModel>();
    // The two coordinates differ so that a mix-up would show: the second argument is the
    // longitude, which the first test expects to be 2.
    createdTemplate->Template->Geometry = std::make_shared<PointGeometry>(1, 2);
    return createdTemplate;
  }
  static std::string TemplateNames(const RecentTemplatesStorage& templatesStorage) {
    std::vector<std::string> names;
    for (const TemplatePtr& storedTemplate : templatesStorage.GetDataFromStorage())
      names.push_back(storedTemplate->FeatureLayerName);
    return Join(names, " ");
  }
};

TEST_F(TemplatesTest, StoresLastTenTemplatesOfEachTeam) {
  auto templatesStorage = OpenStorage();
  EXPECT_TRUE(templatesStorage.IsStorageNullOrEmpty());
  // Eleven additions exceed the limit of ten by one, so "1", the oldest, drops out.
  for (int i = 1; i <= 11; ++i) EXPECT_TRUE(templatesStorage.AddToStorage(CreateTemplate(std::to_string(i))));
  // "3" is still in the list, so it is refused and also keeps its place: the order expected below
  // is still 11 down to 2.
  EXPECT_FALSE(templatesStorage.AddToStorage(CreateTemplate("3")));
  EXPECT_FALSE(templatesStorage.AddToStorage(nullptr));
  ActivateTeam("south");
  templatesStorage.AddToStorage(CreateTemplate("a"));
  const auto reopenedStorage = OpenStorage();
  EXPECT_EQ(TemplateNames(reopenedStorage), "a");
  ActivateTeam("north");
  // Only the session has changed since the last check. The storage object is the same one that has
  // just returned "a".
  EXPECT_EQ(TemplateNames(reopenedStorage), "11 10 9 8 7 6 5 4 3 2");
  // The cast to a reference throws std::bad_cast if the geometry comes back from the file as
  // another type.
  EXPECT_EQ(dynamic_cast<PointGeometry&>(*reopenedStorage.GetDataFromStorage()[0]->Template->Geometry).Longitude, 2);
}

TEST_F(TemplatesTest, ToleratesInvalidAndUnwritableFile) {
  const auto storageFile = Phone.System->Folder / "recent_templates.json";
  // The JSON ends in the middle of an object, so parsing it must fail.
  ReplaceFile(storageFile, "{\"acme_north\": [{");
  auto templatesStorage = OpenStorage();
  EXPECT_TRUE(templatesStorage.IsStorageNullOrEmpty());
  EXPECT_EQ(ReadFile(storageFile.string() + ".broken"), "{\"acme_north\": [{");
  // Creating the directory needs a free path, so this step also depends on the broken file having
  // been moved, not copied.
  std::filesystem::create_directory(storageFile);  // so that writing the file fails
  // The result says that the list has taken the template, not that the file has been written. The
  // template stays available in memory.
  EXPECT_TRUE(templatesStorage.AddToStorage(CreateTemplate("a")));
  EXPECT_EQ(TemplateNames(templatesStorage), "a");
}

TEST_F(TemplatesTest, LoadsTemplatesOnceAndRetriesAfterFailure) {
  DemoServer server;
  AppSettings::Instance().ReplaceBackendServer(server.Url());
  Session->SetProperty("IdentityData", Run(IdentityApiClient(server.Url(), SessionProperties())
                                               .SignInSuperDeviceByDeviceId(DeviceType::Android, "id", "Phone"))
                                           .Result());
  auto& templatesCache = RoutineHost->Object().Add<TemplatesCacheProvider>();
  SceneObject& menuObject = *SceneObject::Create("Menu");
  auto& newObjectButton = AddButton(menuObject, "New", "");
  auto& statusSpectator = menuObject.Add<DataCollectionStatusSpectator>();
  statusSpectator.DataCollectionButton = &newObjectButton.Object();
  statusSpectator.Initialize(&*Session, &templatesCache);

  // The fault applies once, so the first template request fails and later ones get a normal
  // answer.
  server.AddFault({.Path = "placemarktemplates", .Status = 500, .Times = 1});
  statusSpectator.UpdateStatus();
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("request failed") > 0; }));
  // Gives the failure a few frames to reach the spectator before the button is checked.
  Rig.RunFrames(3);
  EXPECT_FALSE(newObjectButton.IsInteractable());

  // This load runs on a Host of its own, so stopping it leaves the coroutine on RoutineHost
  // running.
  const auto stoppedLoad =
      RunCoroutine(AsTask(templatesCache.GetTemplatesForCompany("acme", "north")), menuObject.Add<Host>());
  const Task<TemplatesCacheProvider::Templates> firstLoadTask(templatesCache.GetTemplatesForCompany("acme", "north"));
  RunCoroutine(firstLoadTask, *RoutineHost);
  RoutineHandle(stoppedLoad).Stop();  // after this, the next request can start
  // Asks again after the failure. The request count below shows that this joins the load in
  // progress and sends no request of its own.
  statusSpectator.UpdateStatus();
  ASSERT_TRUE(Rig.RunUntil([&] { return firstLoadTask.IsCompleted() && newObjectButton.IsInteractable(); }));
  EXPECT_GT(firstLoadTask.Result().size(), 10u);
  constexpr std::size_t expectedRequestCount = 4;  // sign-in, failed load, stopped load, first load
  ASSERT_TRUE(Rig.RunUntil([&] { return server.Requests().size() == expectedRequestCount; }));
  // From here on the count must stay at four: a loaded team comes from the cache, and an empty
  // team slug gives an empty list without a request.
  EXPECT_EQ(Run(templatesCache.GetTemplatesForCompany("acme", "north")).Result(), firstLoadTask.Result());
  EXPECT_FALSE(templatesCache.IsTemplatesLoaded("acme", "south"));
  EXPECT_TRUE(Run(templatesCache.GetTemplatesForCompany("acme", "")).Result().empty());
  EXPECT_EQ(server.Requests().size(), expectedRequestCount);
  StopHttp();
}

}  // namespace
}  // namespace plom
