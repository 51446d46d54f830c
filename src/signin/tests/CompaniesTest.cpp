#include "CompanySelectionMenuFactory.h"
#include "SessionRig.h"

namespace plom {
namespace {

CompanyPtr MakeCompany(const std::string& slug, const std::string& team, int layers = 1) {
  auto company = std::make_shared<CompanyViewModel>();
  company->Id = Guid::New();
  company->Slug = slug;
  company->Name = slug + " works";
  company->TeamSlug = team;
  company->TeamName = "Team " + team;
  company->Layers.resize(static_cast<std::size_t>(layers));
  return company;
}

TEST_F(SessionTest, ActivatesCompanyThatListLacks) {
  auto& companies = SingletonOf<CompaniesManager>();
  Server.Fail({.Path = "acme?", .Status = 500, .Times = 1});
  SignInAs("companies");
  ASSERT_EQ(companies.DeviceCompanies().size(), 5u);
  EXPECT_EQ(companies.DeviceCompanies().front()->Slug, "borough");
  EXPECT_TRUE(Run(companies.UpdateActiveCompany("nobody", "north", Lock::CheckLater)).IsFaulted());
  EXPECT_EQ(ActiveTeam(), "");
  Run(companies.UpdateActiveCompany("acme", "north", Lock::CheckLater));
  EXPECT_EQ(ActiveTeam(), "acme/north");
  EXPECT_EQ(companies.DeviceCompanies().size(), 6u);
}

TEST_F(SessionTest, RetriesMissingCompanyUnlessRefused) {
  auto& companies = SingletonOf<CompaniesManager>();
  const auto slugs = [&] {
    std::string all;
    for (const CompanyPtr& company : companies.DeviceCompanies()) all += company->Slug + " ";
    return all;
  };
  constexpr const char* OTHERS = "acme canal delta eastside ferry ";
  constexpr const char* ALL = "acme borough canal delta eastside ferry ";
  const struct {
    DemoServer::Fault Fault;
    const char* Expected;
  } cases[]{{{.Status = 503}, ALL},     {{.Status = 429}, ALL},
            {{.Status = 204}, ALL},  // a response without a company
            {{.Status = 200}, ALL},  // a response with other content
            {{.IsGarbled = true}, ALL}, {{.Status = 403}, OTHERS}};
  for (const auto& [fault, expected] : cases) {
    SCOPED_TRACE(fault.Status);
    DemoServer::Fault atBorough = fault;
    atBorough.Path = "borough?";
    atBorough.Times = 2;
    Server.Fail(atBorough);
    SignInAs("companies");
    EXPECT_EQ(slugs(), OTHERS);
    Rig->RunUntil([&] { return slugs() == ALL; }, 40);
    EXPECT_EQ(slugs(), expected);
    Server.ClearFaults();
  }
}

TEST_F(SessionTest, LoadsCompanyWhileOthersAlwaysFail) {
  for (const char* team : {"acme?", "borough?", "canal?", "delta?", "eastside?"})
    Server.Fail({.Path = team, .Status = 500});
  Server.Fail({.Path = "ferry?", .Status = 500, .Times = 2});
  SignInAs("companies");
  EXPECT_TRUE(Rig->RunUntil([] { return SingletonOf<CompaniesManager>().DeviceCompanies().size() == 1; }));
  const int atFirst = RequestCount("/api/companies/");
  Rig->Wait(3600, 1);
  EXPECT_LT(RequestCount("/api/companies/"), atFirst + 80);
  SingletonOf<IdentityManager>().SignOut();
  constexpr int RUNNING_REQUESTS = 4;  // at most so many are still running when the user signs out
  const int before = RequestCount("/api/companies/");
  Rig->Wait(60);
  EXPECT_LE(RequestCount("/api/companies/"), before + RUNNING_REQUESTS);
}

TEST_F(SessionTest, ListsDuplicateTeamOnce) {
  SignInAs("twice");
  EXPECT_EQ(SingletonOf<CompaniesManager>().DeviceCompanies().size(), 2u);
  Run(SingletonOf<CompaniesManager>().UpdateActiveCompany("acme", "north", Lock::CheckLater));
  EXPECT_EQ(ActiveTeam(), "acme/north");
}

TEST_F(SessionTest, ActivationUpdatesListIfCompanyIsComplete) {
  auto& companies = SingletonOf<CompaniesManager>();
  const CompanyPtr listed = MakeCompany("a", "t");
  Session->SetProperty("DeviceCompanies", std::vector{listed});
  auto fetched = std::make_shared<CompanyViewModel>(*listed);
  fetched->ApplicationOptions->IsLocalAuthenticationEnabled = true;
  companies.UpdateActiveCompany(fetched);
  EXPECT_TRUE(companies.DeviceCompanies().front()->ApplicationOptions->IsLocalAuthenticationEnabled);

  int updates = 0;
  const auto token = companies.OnActiveCompanyUpdated.Subscribe([&] { ++updates; });
  EXPECT_THROW(companies.UpdateActiveCompany(MakeCompany("", "t")), std::runtime_error);  // an incomplete company
  EXPECT_EQ(ActiveTeam(), "a/t");
  EXPECT_EQ(updates, 0);
}

TEST_F(SessionTest, ShowsOneNoticeForTeamWithoutLayers) {
  auto& companies = SingletonOf<CompaniesManager>();
  const std::string notice = Localise("SystemMessages/update_active_company_if_layers_count_zero");
  for (const auto& [layers, shown] : {std::pair(0, 1), {0, 1}, {2, 0}, {0, 1}}) {
    companies.UpdateActiveCompany(MakeCompany("a", "t", layers));
    Rig->RunFrames(2);
    EXPECT_EQ(ToastCount(notice), shown);
    Rig->Wait(6);
    SingletonOf<NotificationManager>().ShowNotification(NotificationType::Info, "Something else");
  }
}

TEST_F(SessionTest, DeviceRoleIgnoresCase) {
  for (const auto& [roles, role] : std::vector<std::pair<std::vector<std::string>, DeviceRole>>{
           {{}, DeviceRole::Device},
           {{"Device", "superDEVICE"}, DeviceRole::SuperDevice},
           {{"Super Device"}, DeviceRole::Device}}) {
    auto identity = std::make_shared<IdentityViewModel>();
    identity->Roles = roles;
    Session->SetProperty("IdentityData", IdentityPtr(identity));
    EXPECT_EQ(SingletonOf<IdentityManager>().GetDeviceRole(), role);
  }
}

class CompanyMenuTest : public SessionTest {
 protected:
  CompanySelectionMenuController& Open(const char* identity, bool allowsToAdd = true) {
    SignInAs(identity);
    auto menu = CompanySelectionMenuFactory::CreateMenu(allowsToAdd, true, &SingletonOf<CompanyLogoProvider>());
    Events.clear();
    menu->CompanySelected.AddListener(menu.Get(), [this] { Events += "selected "; });
    menu->CompanyAddingRequested.AddListener(menu.Get(), [this] { Events += "add "; });
    menu->CloseMenuRequested.AddListener(menu.Get(), [this] { Events += "close "; });
    return *menu;
  }
  static Button& ButtonOf(CompanySelectionMenuController& menu, const char* name) {
    return *menu.Container->FindChild(name)->Get<Button>();
  }
};

TEST_F(CompanyMenuTest, FailedSelectionKeepsMenuAndCompany) {
  auto& menu = Open("teams");
  Server.Fail({.Path = "teamSlug=north", .Status = 500, .Times = 1});
  ButtonOf(menu, "acme-north").Click();
  ButtonOf(menu, "acme-south").Click();  // ignored while the first request is running
  const std::string warning = Localise("SystemMessages/did_not_work");
  ASSERT_TRUE(Rig->RunUntil([&] { return ToastCount(warning) == 1; }));
  EXPECT_EQ(Events, "");
  EXPECT_EQ(ActiveTeam(), "");

  ButtonOf(menu, "acme-north").Click();
  ASSERT_TRUE(Rig->RunUntil([&] { return !Events.empty(); }));
  EXPECT_EQ(Events, "selected close ");
  EXPECT_EQ(ActiveTeam(), "acme/north");
}

TEST_F(CompanyMenuTest, ShowsAddButtonOnlyIfAllowed) {
  auto& fewCompaniesMenu = Open("teams");
  EXPECT_FALSE(fewCompaniesMenu.CompaniesSearch);
  EXPECT_TRUE(fewCompaniesMenu.AddCompanyButton->Object().IsActive());
  EXPECT_EQ(fewCompaniesMenu.Container->Children().back(), &fewCompaniesMenu.AddCompanyButton->Object());
  EXPECT_TRUE(Rig->RunUntil([&] {
    return ButtonOf(fewCompaniesMenu, "acme-north")
               .Object()
               .Get<CompanyButtonController>()
               ->CompanyIcon->Picture()
               .Image->Width() == 128;
  }));
  fewCompaniesMenu.AddCompanyButton->Click();
  EXPECT_EQ(Events, "add close ");

  EXPECT_FALSE(Open("teams", false).AddCompanyButton->Object().IsActive());
  auto identity = std::make_shared<IdentityViewModel>();
  identity->Roles = {"SuperDevice"};
  Session->SetProperty("IdentityData", IdentityPtr(identity));
  const Ref<CompanyLogoProvider> logos = &SingletonOf<CompanyLogoProvider>();
  EXPECT_FALSE(CompanySelectionMenuFactory::CreateMenu(true, true, logos)->AddCompanyButton->Object().IsActive());

  Session->SetProperty("DeviceCompanies", std::vector<CompanyPtr>());
  EXPECT_THROW(CompanySelectionMenuFactory::CreateMenu(true, true, logos), std::runtime_error);
}

TEST_F(CompanyMenuTest, SearchIgnoresCase) {
  auto& menu = Open("companies");
  auto& search = *menu.CompaniesSearch;
  const auto shownNames = [&] {
    std::string names;
    for (auto* button : menu.Container->GetAllInChildren<CompanyButtonController>())
      names += button->Object().Name() + (button->Underline->IsActive() ? " _ " : " ");
    return names;
  };
  constexpr const char* ALL =
      "acme-north _ borough-default _ canal-default _ delta-default _ eastside-default _ ferry-lights ";
  EXPECT_EQ(shownNames(), ALL);
  for (const auto& [keyword, names] : std::vector<std::pair<const char*, const char*>>{
           {"NORTH", "acme-north "}, {"DRAIN", "delta-default "}, {"ea", "eastside-default "}, {"zz", ""}}) {
    search.SearchInputField->SetText(keyword);
    EXPECT_EQ(shownNames(), names) << keyword;
    EXPECT_TRUE(search.ClearButton->Object().IsActive());
  }
  search.ClearButton->Click();
  EXPECT_EQ(shownNames(), ALL);
  EXPECT_FALSE(search.ClearButton->Object().IsActive());
}

TEST_F(CompanyMenuTest, SearchScrollsListToTop) {
  SetScreenSize(400, 480);  // shows only two or three rows, so that the list can scroll
  auto& menu = Open("companies");
  auto& list = *menu.Container->Parent()->Get<ScrollView>();
  LayOutNow(list.Object());
  list.SetNormalisedPosition({0, 0});
  ASSERT_LT(list.NormalisedPosition().y, 0.1f);
  menu.CompaniesSearch->SearchInputField->SetText("a");
  LayOutNow(list.Object());
  ASSERT_GT(list.Content->Size().y, list.Viewport->Size().y);
  EXPECT_NEAR(list.NormalisedPosition().y, 1, 1e-3f);
}

// The user may be about to tap a row while another company is still loading. The rows must not move then.
TEST_F(CompanyMenuTest, LateCompanyDoesNotMoveOtherRows) {
  SetScreenSize(400, 480);
  Server.Fail({.Path = "borough?", .Status = 503, .Times = 2});
  auto& menu = Open("companies");
  auto& list = *menu.Container->Parent()->Get<ScrollView>();
  LayOutNow(list.Object());
  list.SetNormalisedPosition({0, 0});
  Rig->RunFrames(2);
  const auto positionOf = [&](const char* name) {
    LayOutNow(list.Object());
    return RectOf(ButtonOf(menu, name).Object()).ScreenRectangle().Centre();
  };
  const Vector2 before = positionOf("ferry-lights");
  ASSERT_FALSE(menu.Container->FindChild("borough-default"));
  ASSERT_TRUE(Rig->RunUntil([&] { return menu.Container->FindChild("borough-default") != nullptr; }, 40));
  EXPECT_NEAR(positionOf("ferry-lights").y, before.y, 1);
  EXPECT_EQ(menu.Container->Children().back(), &menu.AddCompanyButton->Object());
}

}  // namespace
}  // namespace plom
