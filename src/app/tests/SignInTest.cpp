#include <ranges>

#include "ApplicationTest.h"
#include "CompaniesManager.h"
#include "DeepLinkReceiver.h"
#include "ExecutionContext.h"
#include "IdentityManager.h"
#include "NotificationManager.h"
#include "RandomDay.h"
#include "ReportCreationController.h"
#include "SceneLayersManager.h"
#include "SceneLoading.h"
#include "SignedIn.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

constexpr const char* SIGN_IN = "/DynamicObjects/SignInMenu";
constexpr const char* COMPANY_MENU = "/DynamicObjects/CompanyMenu";

class SignInTest : public ApplicationTest {
 protected:
  // A phone that has never been used.
  void Wipe() {
    Rig.reset();
    std::filesystem::remove_all(Folder.Path);
    std::filesystem::create_directory(Folder.Path);
  }
  void Open(const std::string& link) { Phone->Links->LinkReceived.Invoke(link); }
  static SceneObject* Find(const char* screen) { return FindObject(screen); }
  // The cross of a screen; false when there is none.
  static bool Close(const char* screen) {
    SceneObject* found = Find(screen);
    if (!found) return false;
    for (auto* button : found->GetAllInChildren<Button>())
      if (button->Object().Name() == "Close" && button->Object().IsActive()) {
        button->Click();
        return true;
      }
    return false;
  }
  static std::string ActiveTeam() {
    CompanyPtr company;
    ExecutionContext::Instance().TryGetProperty("ActiveCompany", company);
    return company ? company->Slug + "/" + company->TeamSlug : "";
  }
  static int Shown(std::string_view text) {
    const auto texts = SingletonOf<NotificationManager>().Object().GetAllInChildren<TextGraphic>();
    return static_cast<int>(std::ranges::count_if(texts, [&](auto* toast) { return toast->Text() == text; }));
  }
  bool IsAtWork() const {
    const State state = Main->CurrentState();
    return (state == State::Scene || state == State::Map) && !Find(COMPANY_MENU);
  }

  static std::string SharedLink(const std::string& token, const std::string& team) {
    return Replace(Link(token, team), "action=signin", "action=sharedlink");
  }
  // The office sends no new tokens to whoever is signed in now.
  void EndSignIns() {
    Server.Fail({.Path = "refreshaccesstoken", .Status = 403});
    Server.ExpireTokens();
  }
  static bool IsEditingNote() {
    const auto note = FindComponent<ReportCreationController>();
    return note && note->State() == ReportState::ReportEditing;
  }
  void WriteNote(const std::string& text) {
    Main->TriggerEvent(Event::ReportRequested);
    const auto note = [] { return FindComponent<ReportCreationController>(); };
    ASSERT_TRUE(Rig->RunUntil([&] { return note() && note()->CapturingScreen->IsActive(); }));
    note()->MakePhotoButtonPressed();
    ASSERT_TRUE(Rig->RunUntil(IsEditingNote));
    note()->CommentScreen->TextNoteInputField->SetText(text);
  }
  static void SendNote() { SingletonOf<ReportCreationController>().SubmitButtonPressed(); }

  // Of the team's records, as the application does when there is something to show.
  void Ask() const {
    CompanyPtr company;
    ExecutionContext::Instance().TryGetProperty("ActiveCompany", company);
    if (!company || !IsSignedIn()) return;
    const CompaniesApiClient companies(Server.Url(), SessionProperties());
    RunCoroutine(AsTask(companies.GetPlacemarksInRadiusDelayed(company->Slug, company->TeamSlug, {})),
                 SingletonOf<CompaniesManager>());
  }
  // Whether the present identity may work for that team.
  static bool Opens(const std::string& team) {
    const IdentityPtr identity = SingletonOf<IdentityManager>().Identity();
    const std::vector<std::string> slugs = Split(team, '/');
    const auto* teams = FindIn(identity->TeamSlugsPerCompany, slugs.front());
    return teams && std::ranges::count(*teams, slugs.back()) > 0;
  }
  static void LoadFarAway() {
    GeoCoordinate place = SingletonOf<UserLocationManager>().GetUserLocation();
    place.Latitude += 0.01;
    SingletonOf<SceneLoading>().ReloadSceneInLocation(place, 0);
  }
  // Status of a search for records a kilometre on.
  int SearchAgain() {
    const int before = Requested("/inradius");
    LoadFarAway();
    EXPECT_TRUE(Rig->RunUntil([&] { return Requested("/inradius") > before; }));
    for (const auto& request : Server.Requests() | std::views::reverse)
      if (request.Target.find("/inradius") != std::string::npos) return request.Status;
    return 0;
  }
};

TEST_F(SignInTest, WhoClosesWhatALinkHasOpenedIsWhereHeWas) {
  Start(Link("demo"));
  ASSERT_TRUE(HasPlacemarks());
  const struct {
    const char* Screen;
    std::string Link;
    const char* Broken;
  } cases[]{{SIGN_IN, Link("field"), "/api/companies/acme?"},          // closed while it works
            {COMPANY_MENU, Link("companies", "unknown"), "/logos/"}};  // a dead spot
  for (const auto& [screen, link, broken] : cases) {
    SCOPED_TRACE(screen);
    Server.Fail({.Path = broken, .Status = 503});
    const int before = Requested(broken);
    Open(link);
    ASSERT_TRUE(Rig->RunUntil([&] { return Find(screen) && Requested(broken) > before; }));
    ASSERT_TRUE(Close(screen));
    ASSERT_TRUE(Reaches(State::Scene));
    Server.ClearFaults();
    EXPECT_FALSE(Find(screen));
    EXPECT_EQ(ActiveTeam(), "acme/north");
    EXPECT_EQ(SearchAgain(), 200);
  }
  Start();
  ASSERT_TRUE(Reaches(State::Scene));
  EXPECT_EQ(ActiveTeam(), "acme/north");
}

// The one before him has seen the water alone.
TEST_F(SignInTest, WhoComesInByALinkSeesTheLayersThatTheCompanyShows) {
  Start(Link("demo"));
  const auto showWaterAlone = [&] {
    ASSERT_TRUE(HasPlacemarks());
    auto& layers = SingletonOf<SceneLayersManager>();
    layers.SetActiveLayersForGroup(LayersGroup::All, {layers.GetSceneLayersOptions().SceneLayers(LayersGroup::All)[0]});
    ASSERT_FALSE(Shows("gas"));
  };
  showWaterAlone();
  Open(Link("teams"));
  EXPECT_TRUE(Rig->RunUntil([] { return Shows("gas"); }));

  showWaterAlone();
  Main->TriggerEvent(Event::SignOutRequested);
  ASSERT_TRUE(Reaches(State::Authentication));
  Open(SharedLink("demo", "north"));
  EXPECT_TRUE(Rig->RunUntil([] { return Shows("gas"); }));

  showWaterAlone();
  Main->TriggerEvent(Event::IdentityRefused);  // but the phone still knows him
  ASSERT_TRUE(Reaches(State::Authentication));
  EXPECT_TRUE(Rig->RunUntil([] { return Shows("water"); }));
  Rig->Wait(5);
  EXPECT_FALSE(Shows("gas"));
}

// Each line would go to the log service, all night. Who locks his phone meanwhile finds its tracking begun anew.
TEST_F(SignInTest, NobodyAsksForOptionsBeforeTheyCanBeThere) {
  Start();
  Rig->Wait(5);
  Phone->Ar->ChangeOrigin();
  Rig->Wait(5);
  EXPECT_EQ(Rig->LogCount("Options aren't loaded"), 0);
}

TEST_F(SignInTest, EndedAtAnyStepOfSigningInTheNextStartLeadsIn) {
  for (const bool isAdding : {false, true})
    for (std::size_t step = 1; step <= 6; ++step) {
      SCOPED_TRACE(Format("{0} {1}", isAdding, static_cast<int>(step)));
      Wipe();
      if (isAdding) {
        Start(Link("demo"));
        ASSERT_TRUE(HasPlacemarks());
      }
      const std::size_t before = Server.Requests().size();
      isAdding ? Open(Link("field")) : Start(Link("field"));
      Rig->RunUntil([&] { return Server.Requests().size() >= before + step; }, 10);
      Start();
      ASSERT_TRUE(Rig->RunUntil([&] { return IsAtWork() || Find(SIGN_IN); }));
      if (!isAdding && Find(SIGN_IN)) Open(Link("field"));  // its token had not come yet
      ASSERT_TRUE(Rig->RunUntil([&] { return IsAtWork(); }));
      EXPECT_TRUE(Opens(ActiveTeam()));
    }
}

TEST_F(SignInTest, WhoWasTakenOffTheListSignsInAnewOnceNoFormIsOpen) {
  Start(Link("demo"));
  ASSERT_TRUE(HasPlacemarks());
  Server.Fail({.Path = "refreshaccesstoken", .Status = 404});  // a gateway, while the service is being updated
  Server.ExpireTokens();
  EXPECT_EQ(SearchAgain(), 401);
  Rig->Wait(20);
  EXPECT_EQ(Main->CurrentState(), State::Scene);
  Server.ClearFaults();
  EXPECT_EQ(SearchAgain(), 200);
  Main->TriggerEvent(Event::ReportRequested);
  ASSERT_TRUE(Reaches(State::Reporting));
  Server.Fail({.Path = "refreshaccesstoken", .Status = 403});
  Server.ExpireTokens();
  const auto asking = AsTask(SingletonOf<IdentityManager>().LoadDeviceCompanies());
  RunCoroutine(asking, SingletonOf<CompaniesManager>());
  Rig->Wait(5);
  EXPECT_EQ(Main->CurrentState(), State::Reporting);
  Main->TriggerEvent(Event::ExitReport);
  ASSERT_TRUE(Reaches(State::Authentication));
  ASSERT_TRUE(Rig->RunUntil([] { return Find(SIGN_IN) != nullptr; }));
  Rig->Wait(5);
  const int before = Requested("/api/");
  Rig->Wait(120);
  EXPECT_EQ(Requested("/api/"), before);  // nothing asks any more

  Server.ClearFaults();  // he is on the list again
  Start();
  ASSERT_TRUE(Reaches(State::Scene));
}

TEST_F(SignInTest, WhoseAccessEndsWhileHeLooksAtTheSceneReadsThatAndNothingOfTheNetwork) {
  Start(Link("demo"));
  ASSERT_TRUE(HasPlacemarks());
  EndSignIns();
  LoadFarAway();
  ASSERT_TRUE(Rig->RunUntil([] { return Find(SIGN_IN) != nullptr; }));
  EXPECT_EQ(Shown(Localise("SystemMessages/sign_in_ended")), 1);
  EXPECT_EQ(Shown(Localise("SystemMessages/request_failed_or_time_out")), 0);
}

TEST_F(SignInTest, WhoseSignInEndsWhileHeWritesSignsInWhereHeIs) {
  Start(Link("demo"));
  ASSERT_TRUE(HasPlacemarks());
  WriteNote("A leak");
  EndSignIns();
  SendNote();
  const std::string ended = Localise("SystemMessages/sign_in_ended");
  ASSERT_TRUE(Rig->RunUntil([&] { return Shown(ended) == 1 && IsEditingNote(); }));

  Open(Link("field", "field"));  // leads elsewhere
  Rig->Wait(10);
  EXPECT_TRUE(IsEditingNote());
  SendNote();
  ASSERT_TRUE(Rig->RunUntil([&] { return Shown(ended) == 1 && IsEditingNote(); }));

  Server.Fail({.Path = "signindevice", .Status = 503, .Times = 2});
  Open(Link("teams"));
  ASSERT_TRUE(Rig->RunUntil([] { return Shown(Localise("SignIn/signed_in_again")) == 1; }));
  EXPECT_EQ(Requested("signindevice"), 4);
  EXPECT_TRUE(IsEditingNote());
  SendNote();
  ASSERT_TRUE(Reaches(State::Scene));
  EXPECT_EQ(Requested("/api/reports"), 1);
  Rig->Wait(10);
  EXPECT_EQ(ActiveTeam(), "acme/north");
  EXPECT_TRUE(Opens("acme/south"));
  EXPECT_EQ(SingletonOf<CompaniesManager>().DeviceCompanies().size(), 2u);

  WriteNote("Another one");
  EndSignIns();
  SendNote();
  ASSERT_TRUE(Rig->RunUntil([&] { return Shown(ended) == 1 && IsEditingNote(); }));
  Open(Link("field", "field"));
  Main->TriggerEvent(Event::ExitReport);
  EXPECT_TRUE(Rig->RunUntil([&] { return IsAtWork() && ActiveTeam() == "acme/field"; }));
}

TEST_F(SignInTest, AGuestWhoseLinkHasEndedIsAgainWhomThePhoneRemembers) {
  Start(Link("demo"));
  ASSERT_TRUE(HasPlacemarks());
  Open(SharedLink("teams", "south"));
  ASSERT_TRUE(Rig->RunUntil([&] { return IsAtWork() && ActiveTeam() == "acme/south"; }));
  WriteNote("A leak");
  Server.EndSharedLinks();
  SendNote();
  ASSERT_TRUE(Rig->RunUntil([] { return Shown(Localise("SystemMessages/sign_in_ended")) == 1; }));
  Rig->Wait(10);
  EXPECT_TRUE(IsEditingNote());
  Main->TriggerEvent(Event::ExitReport);
  EXPECT_TRUE(Rig->RunUntil([&] { return Find(SIGN_IN) || (IsAtWork() && ActiveTeam() == "acme/north"); }));
  EXPECT_FALSE(Find(SIGN_IN));
  EXPECT_EQ(SearchAgain(), 200);
}

TEST_F(SignInTest, WhomTheOfficeMovesFindsHisNewTeamOnceNoFormIsOpen) {
  Start(Link("demo"));
  ASSERT_TRUE(HasPlacemarks());
  Server.Fail({.Path = "/inradius", .Status = 403, .Times = 2});  // whatever that was, the team is still his
  EXPECT_EQ(SearchAgain(), 403);
  Rig->Wait(70);
  EXPECT_EQ(Main->CurrentState(), State::Scene);

  WriteNote("A leak");
  Server.Move("demo", "acme/south");
  Ask();
  Rig->Wait(10);
  EXPECT_TRUE(IsEditingNote());
  Main->TriggerEvent(Event::ExitReport);
  EXPECT_TRUE(Rig->RunUntil([&] { return IsAtWork() && ActiveTeam() == "acme/south"; }));
  EXPECT_EQ(Shown(Format(Localise("CompanySelection/now_active"), "Acme Utilities, South")), 1);
  EXPECT_EQ(SearchAgain(), 200);

  Rig->Wait(61);
  Server.Fail({.Path = "/teams/south/", .Status = 404});  // it has become part of another
  Server.Move("demo", "acme/north");
  Ask();
  EXPECT_TRUE(Rig->RunUntil([&] { return IsAtWork() && ActiveTeam() == "acme/north"; }));
}

TEST_F(SignInTest, WhomTheOfficeMovesWhileHeChoosesATeamIsNotOfferedTheOldOnesForEver) {
  Start(Link("teams", "unknown"));
  ASSERT_TRUE(Rig->RunUntil([] { return Find(COMPANY_MENU) != nullptr; }));
  Server.Move("teams", "acme/field");
  Find(COMPANY_MENU)->GetAllInChildren<CompanyButtonController>().front()->Object().Get<Button>()->Click();
  EXPECT_TRUE(Rig->RunUntil([&] { return IsAtWork() && ActiveTeam() == "acme/field"; }));
}

TEST_F(SignInTest, AfterSigningOutNothingAsksAnyMore) {
  Start(Link("companies"));
  ASSERT_TRUE(HasPlacemarks());
  Server.Fail({.Path = "borough", .Status = 500});
  Main->TriggerEvent(Event::SignOutRequested);
  ASSERT_TRUE(Reaches(State::Authentication));
  Rig->Wait(20);
  const int requests = Requested("/api/");
  const int failures = Rig->LogCount("request failed");
  Rig->Wait(120);
  EXPECT_EQ(Requested("/api/"), requests);
  EXPECT_EQ(Rig->LogCount("request failed"), failures);
}

TEST_F(SignInTest, ATeamsLockIsAskedForWhereverItIsOpenedButOnlyOnce) {
  Start(Link("keeper"));
  ASSERT_TRUE(Reaches(State::Scene));
  const struct {
    int Answer;  // -1: opened
    const char* Expected;
  } cases[]{{0, "acme/north"}, {-1, "acme/vault"}};
  for (const auto& [answer, expected] : cases) {
    Phone->Credential->Answer(answer);
    ChooseLastTeam();
    Rig->Wait(5);
    EXPECT_EQ(ActiveTeam(), expected);
    Close(COMPANY_MENU);
    Rig->RunFrames(5);
  }
}

// A day of links, dead spots, slow and refusing services and restarts, drawn from a seed. The office ends links and
// moves people. Whatever happens, the user ends where he, his last link or the office wanted him to be, every screen
// leads on, and nobody takes a form from him.
class RoughDayTest : public SignInTest {
 protected:
  void Live(std::uint64_t seed) {
    _dice = Dice(seed);
    Wipe();
    _home = "";
    _wanted.clear();
    _signedInFor.clear();
    _alsoHis.clear();
    Server.Move("demo", _teamOfDemo = "acme/north");
    Restart(_dice.Toss());
    for (int i = 0; i < 40 && !HasFailure(); ++i) {
      SomethingHappens();
      Any(3) ? Rig->RunFrames(Any(8)) : Rig->Wait(Any(90));
      EXPECT_TRUE(!_isWriting || Main->CurrentState() == State::Reporting);
    }
    Server.ClearFaults();
    Phone->System->SetNetwork(true);
    if (_isWriting) CloseForm();
    FindTheWay();
    EXPECT_TRUE(Opens(ActiveTeam()));
    Open(Link("teams", "south"));
    _wanted.insert("acme/south");
    const auto isInSouth = [&] {
      const bool isGuest = !SingletonOf<IdentityManager>().Identity()->SharedLinkToken.empty();
      return ActiveTeam() == "acme/south" && Opens("acme/north") && Opens("acme/south") && !isGuest && IsAtWork();
    };
    ASSERT_TRUE(Rig->RunUntil(isInSouth, LONGEST_WAIT));

    Start();
    ASSERT_TRUE(Rig->RunUntil([] { return Find(COMPANY_MENU) || Find(SIGN_IN); }));
    EXPECT_FALSE(Find(SIGN_IN));
    EXPECT_TRUE(Opens("acme/south"));
  }

 private:
  // Services may hang, so that requests hold the clock only for a moment. On a busy machine it then runs ahead of them.
  static constexpr double HOLD_SECONDS = 0.1, LONGEST_WAIT = 600;

  int Any(int count) { return static_cast<int>(_dice.Between(0, count)); }
  bool IsAdding() const {
    return Main->CurrentState() == State::AddingNewCompanyAtTheScene ||
           Main->CurrentState() == State::AddingNewCompanyAtTheCalibration;
  }

  void Restart(bool byLink) {
    constexpr double HOLD_SECONDS = 0.1;      // services may hang
    if (Main && IsAdding()) _wanted.clear();  // he had not decided for it yet
    _isWriting = false;
    _alsoHis.merge(std::set(_signedInFor));  // whoever is a guest is so until then
    Start(byLink ? RandomLink() : "", HOLD_SECONDS);
    SingletonOf<CompaniesManager>().OnActiveCompanyUpdated.AddListener(Main.Get(), [this] {
      const std::string team = ActiveTeam();
      EXPECT_TRUE(team == _home || _wanted.contains(team) || _alsoHis.contains(team))
          << "in " << team << " and not in " << _home;
      _home = team;
      _wanted.clear();
    });
  }

  std::string RandomLink() {
    const struct Choice {
      const char *Token, *Team;
      std::string Leads;
    } link = _dice.OneOf<Choice>({{"demo", "north", _teamOfDemo},
                                  {"field", "field", "acme/field"},
                                  {"teams", "south", "acme/south"},
                                  {"teams", "unknown", ""},
                                  {"unknown", "north", ""}});
    _wanted.insert(link.Leads);
    if (Any(4) == 0) return SharedLink(link.Token, link.Team);
    _signedInFor.insert(link.Leads);
    return Link(link.Token, link.Team);
  }

  void SomethingHappens() {
    switch (Any(17)) {
      case 0:
      case 1: return Open(RandomLink());
      case 2: return Phone->System->SetNetwork(_dice.Toss());
      case 3: return Server.Fail(RandomFault());
      case 4: return Server.ClearFaults();
      case 5: return Server.ExpireTokens();
      case 6: return Restart(Any(3) == 0);
      case 7: return GiveUp();
      case 8: return TapATeam();
      case 9:
        if (Main->CurrentState() == State::Scene && Any(4) == 0) Main->TriggerEvent(Event::SignOutRequested);
        return;
      case 10:
        if (Main->CurrentState() == State::Scene) Main->TriggerEvent(Event::SelectCompanyMenuRequested);
        return;
      case 11:
        _alsoHis.merge(std::set(_signedInFor));
        Server.EndSharedLinks();
        return Ask();
      case 12:
        _alsoHis.insert(_teamOfDemo = _dice.OneOf<std::string>({"acme/north", "acme/south"}));
        Server.Move("demo", _teamOfDemo);
        return Ask();
      case 13:
      case 14: return LoseSignInWhileWriting();
      case 15:
        if (_isWriting) CloseForm();
        return;
      default: OpenForm();
    }
  }

  void LoseSignInWhileWriting() {
    OpenForm();
    if (!_isWriting) return;
    EndSignIns();
    Ask();
    Rig->Wait(Any(10));
    if (Any(4) == 0) return;
    const bool isInSouth = _home == "acme/south";
    _wanted.insert(_home);
    Open(_home == "acme/field" ? Link("field", "field") : Link("teams", isInSouth ? "south" : "north"));
    _signedInFor.insert({"acme/north", "acme/south", _home});
  }

  void OpenForm() {
    if (Main->CurrentState() != State::Scene || Find(COMPANY_MENU)) return;
    Main->TriggerEvent(Event::ReportRequested);
    Rig->Wait(1);
    _isWriting = Main->CurrentState() == State::Reporting;
  }
  void CloseForm() {
    Main->TriggerEvent(Event::ExitReport);
    _isWriting = false;
  }

  DemoServer::Fault RandomFault() {
    DemoServer::Fault fault{
        .Path = _dice.OneOf<std::string>({"signindevice", "refreshaccesstoken", "/api/companies/", "/"}),
        .Times = 1 + Any(5)};
    const int kind = Any(8);
    if (kind == 0) fault.DelaySeconds = 600;
    if (kind == 1) fault.IsCut = true;
    if (kind == 2) fault.IsGarbled = true;
    if (kind == 3) fault.IsResponseLost = true;
    if (kind > 3) fault.Status = _dice.OneOf<int>({403, 429, 500, 503});
    return fault;
  }

  void GiveUp() {
    const bool isLinkUsed = !SingletonOf<DeepLinkReceiver>().HasUnprocessedSignInTriggeredEvents();
    if ((Close(SIGN_IN) || Close(COMPANY_MENU)) && IsAdding() && isLinkUsed) _wanted.clear();
  }

  void TapATeam() {
    SceneObject* menu = Find(COMPANY_MENU);
    if (!menu) return;
    const std::vector<CompanyButtonController*> rows = menu->GetAllInChildren<CompanyButtonController>();
    SceneObject& row = _dice.OneOf(rows)->Object();
    _wanted.insert(Replace(row.Name(), "-", "/"));
    row.Get<Button>()->Click();
  }

  void FindTheWay() {
    const auto isAsked = [&] { return IsAtWork() || Find(COMPANY_MENU) || Find(SIGN_IN); };
    const auto hasArrived = [&] { return IsAtWork() && Opens(ActiveTeam()); };
    for (int i = 0; i < 20 && !hasArrived(); ++i) {
      ASSERT_TRUE(Rig->RunUntil(isAsked, LONGEST_WAIT));
      if (Find(COMPANY_MENU)) {
        TapATeam();
      } else if (Find(SIGN_IN) && !Close(SIGN_IN)) {
        _wanted.insert(_teamOfDemo);
        Open(Link("demo"));
      } else {
        Ask();  // so that he learns whether he may still work there
      }
      Rig->Wait(10);
    }
    ASSERT_TRUE(hasArrived());
  }

  Dice _dice{0};
  std::string _home;              // company/team
  std::set<std::string> _wanted;  // where links lead and what was tapped since he came there
  std::string _teamOfDemo;
  std::set<std::string> _signedInFor;  // by links that the phone remembers
  std::set<std::string> _alsoHis;      // where the office has sent him, or his own sign-in once he is no guest any more
  bool _isWriting = false;
};

TEST_F(RoughDayTest, EveryoneEndsWhereHeWantedToBe) {
  LiveDays([this](std::uint64_t seed) { Live(seed); });
}

}  // namespace
}  // namespace plom
