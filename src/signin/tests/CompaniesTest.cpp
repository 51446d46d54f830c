#include "CompanySelectionMenuFactory.h"
#include "SessionRig.h"

namespace plom {
namespace {

CompanyPtr MakeCompany(const std::string& slug, const std::string& teamSlug, int layerCount = 1) {
  auto company = std::make_shared<CompanyViewModel>();
  company->Id = Guid::New();
  company->Slug = slug;
  company->Name = slug + " works";
  company->TeamSlug = teamSlug;
  company->TeamName = "Team " + teamSlug;
  company->Layers.resize(static_cast<std::size_t>(layerCount));
  return company;
}

TEST_F(SessionTest, ActivatesCompanyMissingFromList) {
  auto& companiesManager = SingletonOf<CompaniesManager>();
  Server.AddFault({.Path = "acme?", .Status = 500, .Times = 1});
  SignInAs("companies");
  ASSERT_EQ(companiesManager.DeviceCompanies().size(), 5u);
  EXPECT_EQ(companiesManager.DeviceCompanies().front()->Slug, "borough");
  EXPECT_TRUE(Run(companiesManager.UpdateActiveCompany("nobody", "north", UnlockCheck::Later)).IsFaulted());
  EXPECT_EQ(ActiveTeam(), "");
  Run(companiesManager.UpdateActiveCompany("acme", "north", UnlockCheck::Later));
  EXPECT_EQ(ActiveTeam(), "acme/north");
  EXPECT_EQ(companiesManager.DeviceCompanies().size(), 6u);
}

TEST_F(SessionTest, ReloadsMissingCompanyUnlessRefused) {
  auto& companiesManager = SingletonOf<CompaniesManager>();
  const auto listedSlugs = [&] {
    std::string slugs;
    for (const CompanyPtr& company : companiesManager.DeviceCompanies()) slugs += company->Slug + " ";
    return slugs;
  };
  constexpr const char* SLUGS_WITHOUT_BOROUGH = "acme canal delta eastside ferry ";
  constexpr const char* ALL_SLUGS = "acme borough canal delta eastside ferry ";
  const struct {
    DemoServer::Fault Fault;
    const char* ExpectedSlugs;
  } cases[]{{{.Status = 503}, ALL_SLUGS},
            {{.Status = 429}, ALL_SLUGS},
            {{.Status = 204}, ALL_SLUGS},  // a response without a company
            {{.Status = 200}, ALL_SLUGS},  // a successful response with other content
            {{.IsResponseGarbled = true}, ALL_SLUGS},
            {{.Status = 403}, SLUGS_WITHOUT_BOROUGH}};
  for (const auto& [fault, expectedSlugs] : cases) {
    SCOPED_TRACE(fault.Status);
    DemoServer::Fault boroughFault = fault;
    boroughFault.Path = "borough?";
    boroughFault.Times = 2;
    Server.AddFault(boroughFault);
    SignInAs("companies");
    EXPECT_EQ(listedSlugs(), SLUGS_WITHOUT_BOROUGH);
    Rig->RunUntil([&] { return listedSlugs() == ALL_SLUGS; }, 40);
    EXPECT_EQ(listedSlugs(), expectedSlugs);
    Server.ClearFaults();
  }
}

TEST_F(SessionTest, LoadsCompanyWhileOthersAlwaysFail) {
  for (const char* requestPath : {"acme?", "borough?", "canal?", "delta?", "eastside?"})
    Server.AddFault({.Path = requestPath, .Status = 500});
  Server.AddFault({.Path = "ferry?", .Status = 500, .Times = 2});
  SignInAs("companies");
  EXPECT_TRUE(Rig->RunUntil([] { return SingletonOf<CompaniesManager>().DeviceCompanies().size() == 1; }));
  const int requestCountAtFirstCompany = RequestCount("/api/companies/");
  Rig->Wait(3600, 1);
  EXPECT_LT(RequestCount("/api/companies/"), requestCountAtFirstCompany + 80);
  SingletonOf<IdentityManager>().SignOut();
  constexpr int MAX_RUNNING_REQUESTS = 4;  // when the user signs out
  const int requestCountAtSignOut = RequestCount("/api/companies/");
  Rig->Wait(60);
  EXPECT_LE(RequestCount("/api/companies/"), requestCountAtSignOut + MAX_RUNNING_REQUESTS);
}

TEST_F(SessionTest, ListsDuplicateTeamOnce) {
  SignInAs("twice");
  EXPECT_EQ(SingletonOf<CompaniesManager>().DeviceCompanies().size(), 2u);
  Run(SingletonOf<CompaniesManager>().UpdateActiveCompany("acme", "north", UnlockCheck::Later));
  EXPECT_EQ(ActiveTeam(), "acme/north");
}

TEST_F(SessionTest, ActivationUpdatesOptionsInCompanyList) {
  auto& companiesManager = SingletonOf<CompaniesManager>();
  const CompanyPtr listedCompany = MakeCompany("a", "t");
  Session->SetProperty("DeviceCompanies", std::vector{listedCompany});
  auto fetchedCompany = std::make_shared<CompanyViewModel>(*listedCompany);
  fetchedCompany->ApplicationOptions->IsLocalAuthenticationEnabled = true;
  companiesManager.UpdateActiveCompany(fetchedCompany);
  EXPECT_TRUE(companiesManager.DeviceCompanies().front()->ApplicationOptions->IsLocalAuthenticationEnabled);

  int updateCount = 0;
  const auto subscription = companiesManager.OnActiveCompanyUpdated.Subscribe([&] { ++updateCount; });
  // An incomplete company is not activated.
  EXPECT_THROW(companiesManager.UpdateActiveCompany(MakeCompany("", "t")), std::runtime_error);
  EXPECT_EQ(ActiveTeam(), "a/t");
  EXPECT_EQ(updateCount, 0);
}

TEST_F(SessionTest, ShowsOneNoticeForTeamWithoutLayers) {
  auto& companiesManager = SingletonOf<CompaniesManager>();
  const std::string noticeText = Localise("SystemMessages/update_active_company_if_layers_count_zero");
  for (const auto& [layerCount, expectedNoticeCount] : {std::pair(0, 1), {0, 1}, {2, 0}, {0, 1}}) {
    companiesManager.UpdateActiveCompany(MakeCompany("a", "t", layerCount));
    Rig->RunFrames(2);
    EXPECT_EQ(ToastCount(noticeText), expectedNoticeCount);
    Rig->Wait(6);
    SingletonOf<NotificationManager>().ShowNotification(NotificationType::Info, "Something else");
  }
}

TEST_F(SessionTest, DeviceRoleNamesIgnoreCase) {
  for (const auto& [roles, expectedRole] : std::vector<std::pair<std::vector<std::string>, DeviceRole>>{
           {{}, DeviceRole::Device},
           {{"Device", "superDEVICE"}, DeviceRole::SuperDevice},
           {{"Super Device"}, DeviceRole::Device}}) {
    auto identity = std::make_shared<IdentityViewModel>();
    identity->Roles = roles;
    Session->SetProperty("IdentityData", IdentityPtr(identity));
    EXPECT_EQ(SingletonOf<IdentityManager>().GetDeviceRole(), expectedRole);
  }
}

class CompanyMenuTest : public SessionTest {
 protected:
  CompanySelectionMenuController& OpenCompanyMenu(const char* signInToken, bool allowsToAddCompany = true) {
    SignInAs(signInToken);
    auto menu = CompanySelectionMenuFactory::CreateMenu(allowsToAddCompany, true, &SingletonOf<CompanyLogoProvider>());
    RaisedEvents.clear();
    menu->CompanySelected.AddListener(menu.Get(), [this] { RaisedEvents += "selected "; });
    menu->CompanyAddingRequested.AddListener(menu.Get(), [this] { RaisedEvents += "add "; });
    menu->CloseMenuRequested.AddListener(menu.Get(), [this] { RaisedEvents += "close "; });
    return *menu;
  }
  static Button& ButtonOf(CompanySelectionMenuController& menu, const char* name) {
    return *menu.Container->FindChild(name)->Get<Button>();
  }
};

TEST_F(CompanyMenuTest, FailedSelectionLeavesCompanyMenuOpen) {
  auto& menu = OpenCompanyMenu("teams");
  Server.AddFault({.Path = "teamSlug=north", .Status = 500, .Times = 1});
  ButtonOf(menu, "acme-north").Click();
  ButtonOf(menu, "acme-south").Click();  // ignored while the first request is running
  const std::string warningText = Localise("SystemMessages/did_not_work");
  ASSERT_TRUE(Rig->RunUntil([&] { return ToastCount(warningText) == 1; }));
  EXPECT_EQ(RaisedEvents, "");
  EXPECT_EQ(ActiveTeam(), "");

  ButtonOf(menu, "acme-north").Click();
  ASSERT_TRUE(Rig->RunUntil([&] { return !RaisedEvents.empty(); }));
  EXPECT_EQ(RaisedEvents, "selected close ");
  EXPECT_EQ(ActiveTeam(), "acme/north");
}

TEST_F(CompanyMenuTest, ShowsAddButtonOnlyIfAllowed) {
  auto& fewCompaniesMenu = OpenCompanyMenu("teams");
  EXPECT_FALSE(fewCompaniesMenu.CompaniesSearch);
  EXPECT_TRUE(fewCompaniesMenu.AddCompanyButton->Object().IsActive());
  EXPECT_EQ(fewCompaniesMenu.Container->Children().back(), &fewCompaniesMenu.AddCompanyButton->Object());
  EXPECT_TRUE(Rig->RunUntil([&] {
    return ButtonOf(fewCompaniesMenu, "acme-north")
               .Object()
               .Get<CompanyButtonController>()
               ->CompanyIcon->CurrentSprite()
               .Image->Width() == 128;
  }));
  fewCompaniesMenu.AddCompanyButton->Click();
  EXPECT_EQ(RaisedEvents, "add close ");

  EXPECT_FALSE(OpenCompanyMenu("teams", false).AddCompanyButton->Object().IsActive());
  auto identity = std::make_shared<IdentityViewModel>();
  identity->Roles = {"SuperDevice"};
  Session->SetProperty("IdentityData", IdentityPtr(identity));
  const Ref<CompanyLogoProvider> logoProvider = &SingletonOf<CompanyLogoProvider>();
  EXPECT_FALSE(
      CompanySelectionMenuFactory::CreateMenu(true, true, logoProvider)->AddCompanyButton->Object().IsActive());

  Session->SetProperty("DeviceCompanies", std::vector<CompanyPtr>());
  EXPECT_THROW(CompanySelectionMenuFactory::CreateMenu(true, true, logoProvider), std::runtime_error);
}

TEST_F(CompanyMenuTest, SearchIgnoresCase) {
  auto& menu = OpenCompanyMenu("companies");
  auto& searchController = *menu.CompaniesSearch;
  const auto visibleRows = [&] {
    std::string rows;
    for (auto* button : menu.Container->GetAllInChildren<CompanyButtonController>())
      rows += button->Object().Name() + (button->Underline->IsActive() ? " _ " : " ");
    return rows;
  };
  constexpr const char* ALL_ROWS =
      "acme-north _ borough-default _ canal-default _ delta-default _ eastside-default _ ferry-lights ";
  EXPECT_EQ(visibleRows(), ALL_ROWS);
  for (const auto& [keyword, expectedRows] : std::vector<std::pair<const char*, const char*>>{
           {"NORTH", "acme-north "}, {"DRAIN", "delta-default "}, {"ea", "eastside-default "}, {"zz", ""}}) {
    searchController.SearchInputField->SetText(keyword);
    EXPECT_EQ(visibleRows(), expectedRows) << keyword;
    EXPECT_TRUE(searchController.ClearButton->Object().IsActive());
  }
  searchController.ClearButton->Click();
  EXPECT_EQ(visibleRows(), ALL_ROWS);
  EXPECT_FALSE(searchController.ClearButton->Object().IsActive());
}

TEST_F(CompanyMenuTest, SearchScrollsListToTop) {
  SetScreenSize(400, 480);  // only two or three rows fit, so that the list can scroll
  auto& menu = OpenCompanyMenu("companies");
  auto& scrollView = *menu.Container->Parent()->Get<ScrollView>();
  LayOutNow(scrollView.Object());
  scrollView.SetNormalisedPosition({0, 0});
  ASSERT_LT(scrollView.NormalisedPosition().y, 0.1f);
  menu.CompaniesSearch->SearchInputField->SetText("a");
  LayOutNow(scrollView.Object());
  ASSERT_GT(scrollView.Content->Size().y, scrollView.Viewport->Size().y);
  EXPECT_NEAR(scrollView.NormalisedPosition().y, 1, 1e-3f);
}

// A company that is loaded late must not move the other rows, because the user may be about to tap one of them.
TEST_F(CompanyMenuTest, LateCompanyDoesNotMoveOtherRows) {
  SetScreenSize(400, 480);
  Server.AddFault({.Path = "borough?", .Status = 503, .Times = 2});
  auto& menu = OpenCompanyMenu("companies");
  auto& scrollView = *menu.Container->Parent()->Get<ScrollView>();
  LayOutNow(scrollView.Object());
  scrollView.SetNormalisedPosition({0, 0});
  Rig->RunFrames(2);
  const auto rowPosition = [&](const char* name) {
    LayOutNow(scrollView.Object());
    return RectOf(ButtonOf(menu, name).Object()).ScreenRectangle().Centre();
  };
  const Vector2 rowPositionBefore = rowPosition("ferry-lights");
  ASSERT_FALSE(menu.Container->FindChild("borough-default"));
  ASSERT_TRUE(Rig->RunUntil([&] { return menu.Container->FindChild("borough-default") != nullptr; }, 40));
  EXPECT_NEAR(rowPosition("ferry-lights").y, rowPositionBefore.y, 1);
  EXPECT_EQ(menu.Container->Children().back(), &menu.AddCompanyButton->Object());
}

}  // namespace
}  // namespace plom
