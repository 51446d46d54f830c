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

constexpr const char* SIGN_IN_SCREEN = "/DynamicObjects/SignInMenu";
constexpr const char* COMPANY_MENU = "/DynamicObjects/CompanyMenu";

class SignInTest : public ApplicationTest {
 protected:
  // Ends the application and deletes all its data on the phone.
  void ResetPhone() {
    Rig.reset();
    std::filesystem::remove_all(PhoneFolder.Path);
    std::filesystem::create_directory(PhoneFolder.Path);
  }
  void OpenLink(const std::string& link) { Phone->DeepLinks->LinkReceived.Invoke(link); }
  static SceneObject* FindScreen(const char* screen) { return FindObject(screen); }
  // Presses the screen's close button. Returns false if the screen is not open or has no such button.
  static bool CloseScreen(const char* screen) {
    SceneObject* screenObject = FindScreen(screen);
    if (!screenObject) return false;
    for (auto* button : screenObject->GetAllInChildren<Button>())
      if (button->Object().Name() == "Close" && button->Object().IsActive()) {
        button->Click();
        return true;
      }
    return false;
  }
  // Returns the active team as "company/team", or an empty string.
  static std::string ActiveTeam() {
    CompanyPtr company;
    ExecutionContext::Instance().TryGetProperty("ActiveCompany", company);
    return company ? company->Slug + "/" + company->TeamSlug : "";
  }
  // Returns how many visible toasts have this text.
  static int ToastCount(std::string_view text) {
    const auto toasts = SingletonOf<NotificationManager>().Object().GetAllInChildren<TextGraphic>();
    return static_cast<int>(std::ranges::count_if(toasts, [&](auto* toast) { return toast->Text() == text; }));
  }
  // True if the scene or the map is open and the company menu is not.
  bool IsInSceneOrMap() const {
    const State state = MainScene->CurrentState();
    return (state == State::Scene || state == State::Map) && !FindScreen(COMPANY_MENU);
  }

  static std::string SharedLink(const std::string& token, const std::string& team) {
    return Replace(SignInLink(token, team), "action=signin", "action=sharedlink");
  }
  // Makes all access tokens expire, and lets the server refuse to renew them. New sign-ins are still possible.
  void EndAllSignIns() {
    Server.AddFault({.Path = "refreshaccesstoken", .Status = 403});
    Server.ExpireTokens();
  }
  static bool IsEditingNote() {
    const auto noteForm = FindComponent<ReportCreationController>();
    return noteForm && noteForm->State() == ReportState::ReportEditing;
  }
  // Opens the form of a new note, takes its photo and enters the text.
  void WriteNote(const std::string& text) {
    MainScene->TriggerEvent(Event::ReportRequested);
    const auto findNoteForm = [] { return FindComponent<ReportCreationController>(); };
    ASSERT_TRUE(Rig->RunUntil([&] { return findNoteForm() && findNoteForm()->CapturingScreen->IsActive(); }));
    findNoteForm()->MakePhotoButtonPressed();
    ASSERT_TRUE(Rig->RunUntil(IsEditingNote));
    findNoteForm()->CommentScreen->TextNoteInputField->SetText(text);
  }
  static void SendNote() { SingletonOf<ReportCreationController>().SubmitButtonPressed(); }

  // Requests records of the active team, as the application does while it shows the scene. By the response, the
  // application notices if the user has no access any more.
  void RequestRecords() const {
    CompanyPtr company;
    ExecutionContext::Instance().TryGetProperty("ActiveCompany", company);
    if (!company || !IsSignedIn()) return;
    const CompaniesApiClient client(Server.Url(), SessionProperties());
    RunCoroutine(AsTask(client.GetPlacemarksInRadiusDelayed(company->Slug, company->TeamSlug, {})),
                 SingletonOf<CompaniesManager>());
  }
  // True if the current identity has access to this team, which is given as "company/team".
  static bool HasAccessTo(const std::string& team) {
    const IdentityPtr identity = SingletonOf<IdentityManager>().Identity();
    const std::vector<std::string> companyAndTeam = Split(team, '/');
    const auto* accessibleTeams = FindByKey(identity->TeamSlugsPerCompany, companyAndTeam.front());
    return accessibleTeams && std::ranges::count(*accessibleTeams, companyAndTeam.back()) > 0;
  }
  static void LoadSceneOneKilometreAway() {
    GeoCoordinate location = SingletonOf<UserLocationManager>().GetUserLocation();
    location.Latitude += 0.01;
    SingletonOf<SceneLoading>().ReloadSceneInLocation(location, 0);
  }
  // Loads the scene in another place. Returns the HTTP status of the request for its records.
  int LoadSceneAndGetStatus() {
    const int searchCountBefore = RequestCount("/inradius");
    LoadSceneOneKilometreAway();
    EXPECT_TRUE(Rig->RunUntil([&] { return RequestCount("/inradius") > searchCountBefore; }));
    for (const auto& request : Server.Requests() | std::views::reverse)
      if (request.Target.find("/inradius") != std::string::npos) return request.Status;
    return 0;
  }
};

TEST_F(SignInTest, CancelledLinkKeepsActiveTeam) {
  Start(SignInLink("demo"));
  ASSERT_TRUE(WaitForPlacemarks());
  const struct {
    const char* OpenedScreen;  // by the link
    std::string Link;
    const char* FailingPath;  // its requests fail until the screen is closed
  } cases[]{{SIGN_IN_SCREEN, SignInLink("field"), "/api/companies/acme?"},
            {COMPANY_MENU, SignInLink("companies", "unknown"), "/logos/"}};
  for (const auto& [openedScreen, link, failingPath] : cases) {
    SCOPED_TRACE(openedScreen);
    Server.AddFault({.Path = failingPath, .Status = 503});
    const int requestCountBefore = RequestCount(failingPath);
    OpenLink(link);
    ASSERT_TRUE(
        Rig->RunUntil([&] { return FindScreen(openedScreen) && RequestCount(failingPath) > requestCountBefore; }));
    ASSERT_TRUE(CloseScreen(openedScreen));
    ASSERT_TRUE(WaitForState(State::Scene));
    Server.ClearFaults();
    EXPECT_FALSE(FindScreen(openedScreen));
    EXPECT_EQ(ActiveTeam(), "acme/north");
    EXPECT_EQ(LoadSceneAndGetStatus(), 200);
  }
  Start();
  ASSERT_TRUE(WaitForState(State::Scene));
  EXPECT_EQ(ActiveTeam(), "acme/north");
}

// A sign-in by a link resets the choice of layers. A sign-in by the stored token keeps it.
TEST_F(SignInTest, ShowsDefaultLayersAfterSignInByLink) {
  Start(SignInLink("demo"));
  const auto showOnlyWater = [&] {
    ASSERT_TRUE(WaitForPlacemarks());
    auto& layersManager = SingletonOf<SceneLayersManager>();
    layersManager.SetActiveLayersForGroup(LayersGroup::All,
                                          {layersManager.GetSceneLayersOptions().SceneLayers(LayersGroup::All)[0]});
    ASSERT_FALSE(HasLayer("gas"));
  };
  showOnlyWater();
  OpenLink(SignInLink("teams"));
  EXPECT_TRUE(Rig->RunUntil([] { return HasLayer("gas"); }));

  showOnlyWater();
  MainScene->TriggerEvent(Event::SignOutRequested);
  ASSERT_TRUE(WaitForState(State::Authentication));
  OpenLink(SharedLink("demo", "north"));
  EXPECT_TRUE(Rig->RunUntil([] { return HasLayer("gas"); }));

  showOnlyWater();
  MainScene->TriggerEvent(Event::IdentityRefused);  // the stored token signs in the same user again
  ASSERT_TRUE(WaitForState(State::Authentication));
  EXPECT_TRUE(Rig->RunUntil([] { return HasLayer("water"); }));
  Rig->Wait(5);
  EXPECT_FALSE(HasLayer("gas"));
}

// If options are read before they are loaded, the log has an error. That must not happen on the sign-in screen, even if
// tracking's origin changes, as after the phone was locked.
TEST_F(SignInTest, ReadsNoOptionsBeforeSignIn) {
  Start();
  Rig->Wait(5);
  Phone->Ar->ChangeOrigin();
  Rig->Wait(5);
  EXPECT_EQ(Rig->LogCount("Options aren't loaded"), 0);
}

// Restarts the application after the first request of a sign-in, after the second, and so on up to the sixth.
TEST_F(SignInTest, RestartWorksAfterInterruptedSignIn) {
  for (const bool isAddingCompany : {false, true})
    for (std::size_t requestNumber = 1; requestNumber <= 6; ++requestNumber) {
      SCOPED_TRACE(Format("{0} {1}", isAddingCompany, static_cast<int>(requestNumber)));
      ResetPhone();
      if (isAddingCompany) {
        Start(SignInLink("demo"));
        ASSERT_TRUE(WaitForPlacemarks());
      }
      const std::size_t requestCountBefore = Server.Requests().size();
      isAddingCompany ? OpenLink(SignInLink("field")) : Start(SignInLink("field"));
      Rig->RunUntil([&] { return Server.Requests().size() >= requestCountBefore + requestNumber; }, 10);
      Start();
      ASSERT_TRUE(Rig->RunUntil([&] { return IsInSceneOrMap() || FindScreen(SIGN_IN_SCREEN); }));
      if (!isAddingCompany && FindScreen(SIGN_IN_SCREEN))
        OpenLink(SignInLink("field"));  // the restart came before the token was stored
      ASSERT_TRUE(Rig->RunUntil([&] { return IsInSceneOrMap(); }));
      EXPECT_TRUE(HasAccessTo(ActiveTeam()));
    }
}

// If the server refuses to renew the access token with status 403, the user must sign in again. Status 404 has no such
// effect.
TEST_F(SignInTest, SignInScreenWaitsUntilFormCloses) {
  Start(SignInLink("demo"));
  ASSERT_TRUE(WaitForPlacemarks());
  Server.AddFault({.Path = "refreshaccesstoken", .Status = 404});  // from a gateway, during an update of the server
  Server.ExpireTokens();
  EXPECT_EQ(LoadSceneAndGetStatus(), 401);
  Rig->Wait(20);
  EXPECT_EQ(MainScene->CurrentState(), State::Scene);
  Server.ClearFaults();
  EXPECT_EQ(LoadSceneAndGetStatus(), 200);
  MainScene->TriggerEvent(Event::ReportRequested);
  ASSERT_TRUE(WaitForState(State::Reporting));
  Server.AddFault({.Path = "refreshaccesstoken", .Status = 403});
  Server.ExpireTokens();
  const auto loadingTask = AsTask(SingletonOf<IdentityManager>().LoadDeviceCompanies());
  RunCoroutine(loadingTask, SingletonOf<CompaniesManager>());
  Rig->Wait(5);
  EXPECT_EQ(MainScene->CurrentState(), State::Reporting);
  MainScene->TriggerEvent(Event::ExitReport);
  ASSERT_TRUE(WaitForState(State::Authentication));
  ASSERT_TRUE(Rig->RunUntil([] { return FindScreen(SIGN_IN_SCREEN) != nullptr; }));
  Rig->Wait(5);
  const int requestCountBefore = RequestCount("/api/");
  Rig->Wait(120);
  EXPECT_EQ(RequestCount("/api/"), requestCountBefore);

  Server.ClearFaults();  // the user has access again
  Start();
  ASSERT_TRUE(WaitForState(State::Scene));
}

TEST_F(SignInTest, ReportsEndedSignInInsteadOfNetworkFailure) {
  Start(SignInLink("demo"));
  ASSERT_TRUE(WaitForPlacemarks());
  EndAllSignIns();
  LoadSceneOneKilometreAway();
  ASSERT_TRUE(Rig->RunUntil([] { return FindScreen(SIGN_IN_SCREEN) != nullptr; }));
  EXPECT_EQ(ToastCount(Localise("SystemMessages/sign_in_ended")), 1);
  EXPECT_EQ(ToastCount(Localise("SystemMessages/request_failed_or_time_out")), 0);
}

// A sign-in link for the same team leaves the form open. Links to other teams wait until the form is closed.
TEST_F(SignInTest, NoteStaysOpenDuringNewSignIn) {
  Start(SignInLink("demo"));
  ASSERT_TRUE(WaitForPlacemarks());
  WriteNote("A leak");
  EndAllSignIns();
  SendNote();
  const std::string signInEndedText = Localise("SystemMessages/sign_in_ended");
  ASSERT_TRUE(Rig->RunUntil([&] { return ToastCount(signInEndedText) == 1 && IsEditingNote(); }));

  OpenLink(SignInLink("field", "field"));  // leads to another team
  Rig->Wait(10);
  EXPECT_TRUE(IsEditingNote());
  SendNote();
  ASSERT_TRUE(Rig->RunUntil([&] { return ToastCount(signInEndedText) == 1 && IsEditingNote(); }));

  Server.AddFault({.Path = "signindevice", .Status = 503, .Times = 2});
  OpenLink(SignInLink("teams"));
  ASSERT_TRUE(Rig->RunUntil([] { return ToastCount(Localise("SignIn/signed_in_again")) == 1; }));
  EXPECT_EQ(RequestCount("signindevice"), 4);
  EXPECT_TRUE(IsEditingNote());
  SendNote();
  ASSERT_TRUE(WaitForState(State::Scene));
  EXPECT_EQ(RequestCount("/api/reports"), 1);
  Rig->Wait(10);
  EXPECT_EQ(ActiveTeam(), "acme/north");
  EXPECT_TRUE(HasAccessTo("acme/south"));
  EXPECT_EQ(SingletonOf<CompaniesManager>().DeviceCompanies().size(), 2u);

  WriteNote("Another one");
  EndAllSignIns();
  SendNote();
  ASSERT_TRUE(Rig->RunUntil([&] { return ToastCount(signInEndedText) == 1 && IsEditingNote(); }));
  OpenLink(SignInLink("field", "field"));
  MainScene->TriggerEvent(Event::ExitReport);
  EXPECT_TRUE(Rig->RunUntil([&] { return IsInSceneOrMap() && ActiveTeam() == "acme/field"; }));
}

// A shared link signs in a guest, whose identity the phone does not store.
TEST_F(SignInTest, RestoresStoredUserAfterSharedLinkEnds) {
  Start(SignInLink("demo"));
  ASSERT_TRUE(WaitForPlacemarks());
  OpenLink(SharedLink("teams", "south"));
  ASSERT_TRUE(Rig->RunUntil([&] { return IsInSceneOrMap() && ActiveTeam() == "acme/south"; }));
  WriteNote("A leak");
  Server.EndSharedLinks();
  SendNote();
  ASSERT_TRUE(Rig->RunUntil([] { return ToastCount(Localise("SystemMessages/sign_in_ended")) == 1; }));
  Rig->Wait(10);
  EXPECT_TRUE(IsEditingNote());
  MainScene->TriggerEvent(Event::ExitReport);
  EXPECT_TRUE(
      Rig->RunUntil([&] { return FindScreen(SIGN_IN_SCREEN) || (IsInSceneOrMap() && ActiveTeam() == "acme/north"); }));
  EXPECT_FALSE(FindScreen(SIGN_IN_SCREEN));
  EXPECT_EQ(LoadSceneAndGetStatus(), 200);
}

// The office has moved the user to another team.
TEST_F(SignInTest, OpensNewlyAssignedTeamAfterFormCloses) {
  Start(SignInLink("demo"));
  ASSERT_TRUE(WaitForPlacemarks());
  Server.AddFault({.Path = "/inradius", .Status = 403, .Times = 2});  // by mistake: the user still has access
  EXPECT_EQ(LoadSceneAndGetStatus(), 403);
  Rig->Wait(70);
  EXPECT_EQ(MainScene->CurrentState(), State::Scene);

  WriteNote("A leak");
  Server.MoveIdentityToTeam("demo", "acme/south");
  RequestRecords();
  Rig->Wait(10);
  EXPECT_TRUE(IsEditingNote());
  MainScene->TriggerEvent(Event::ExitReport);
  EXPECT_TRUE(Rig->RunUntil([&] { return IsInSceneOrMap() && ActiveTeam() == "acme/south"; }));
  EXPECT_EQ(ToastCount(Format(Localise("CompanySelection/now_active"), "Acme Utilities, South")), 1);
  EXPECT_EQ(LoadSceneAndGetStatus(), 200);

  Rig->Wait(61);
  Server.AddFault({.Path = "/teams/south/", .Status = 404});  // the team does not exist any more
  Server.MoveIdentityToTeam("demo", "acme/north");
  RequestRecords();
  EXPECT_TRUE(Rig->RunUntil([&] { return IsInSceneOrMap() && ActiveTeam() == "acme/north"; }));
}

// The office moves the user to another team while the company menu still lists the old teams.
TEST_F(SignInTest, OpensAssignedTeamInsteadOfInaccessibleTeam) {
  Start(SignInLink("teams", "unknown"));
  ASSERT_TRUE(Rig->RunUntil([] { return FindScreen(COMPANY_MENU) != nullptr; }));
  Server.MoveIdentityToTeam("teams", "acme/field");
  FindScreen(COMPANY_MENU)->GetAllInChildren<CompanyButtonController>().front()->Object().Get<Button>()->Click();
  EXPECT_TRUE(Rig->RunUntil([&] { return IsInSceneOrMap() && ActiveTeam() == "acme/field"; }));
}

TEST_F(SignInTest, SendsNoRequestsAfterSignOut) {
  Start(SignInLink("companies"));
  ASSERT_TRUE(WaitForPlacemarks());
  Server.AddFault({.Path = "borough", .Status = 500});
  MainScene->TriggerEvent(Event::SignOutRequested);
  ASSERT_TRUE(WaitForState(State::Authentication));
  Rig->Wait(20);
  const int requestCountBefore = RequestCount("/api/");
  const int failureCountBefore = Rig->LogCount("request failed");
  Rig->Wait(120);
  EXPECT_EQ(RequestCount("/api/"), requestCountBefore);
  EXPECT_EQ(Rig->LogCount("request failed"), failureCountBefore);
}

// The team "acme/vault" requires that the user unlocks the phone.
TEST_F(SignInTest, OpensProtectedTeamOnlyAfterUnlocking) {
  Start(SignInLink("keeper"));
  ASSERT_TRUE(WaitForState(State::Scene));
  const struct {
    int UnlockResult;  // -1 if the user has unlocked the phone, 0 if not
    const char* ExpectedTeam;
  } cases[]{{0, "acme/north"}, {-1, "acme/vault"}};
  for (const auto& [unlockResult, expectedTeam] : cases) {
    Phone->Credential->SetCredentialResult(unlockResult);
    ChooseLastTeam();
    Rig->Wait(5);
    EXPECT_EQ(ActiveTeam(), expectedTeam);
    CloseScreen(COMPANY_MENU);
    Rig->RunFrames(5);
  }
}

// Random days with sign-in links, restarts, and requests that fail or take long. The office ends shared links and moves
// the user to other teams. The active team must always be one that the user, a link or the office has chosen. The user
// must always be able to reach the scene or map, and an open form must never close by itself.
class RoughDayTest : public SignInTest {
 protected:
  void RunDay(std::uint64_t seed) {
    _dice = Dice(seed);
    ResetPhone();
    _activeTeam = "";
    _requestedTeams.clear();
    _signInLinkTeams.clear();
    _fallbackTeams.clear();
    Server.MoveIdentityToTeam("demo", _demoUserTeam = "acme/north");
    Restart(_dice.TossCoin());
    for (int i = 0; i < 40 && !HasFailure(); ++i) {
      DoRandomAction();
      RandomBelow(3) ? Rig->RunFrames(RandomBelow(8)) : Rig->Wait(RandomBelow(90));
      EXPECT_TRUE(!_isNoteFormOpen || MainScene->CurrentState() == State::Reporting);
    }
    Server.ClearFaults();
    Phone->System->SetNetworkReachable(true);
    if (_isNoteFormOpen) CloseNoteForm();
    GoToSceneOrMap();
    EXPECT_TRUE(HasAccessTo(ActiveTeam()));
    OpenLink(SignInLink("teams", "south"));
    _requestedTeams.insert("acme/south");
    const auto isSouthTeamOpen = [&] {
      const bool isGuest = !SingletonOf<IdentityManager>().Identity()->SharedLinkToken.empty();
      return ActiveTeam() == "acme/south" && HasAccessTo("acme/north") && HasAccessTo("acme/south") && !isGuest &&
             IsInSceneOrMap();
    };
    ASSERT_TRUE(Rig->RunUntil(isSouthTeamOpen, MAX_WAIT_SECONDS));

    Start();
    ASSERT_TRUE(Rig->RunUntil([] { return FindScreen(COMPANY_MENU) || FindScreen(SIGN_IN_SCREEN); }));
    EXPECT_FALSE(FindScreen(SIGN_IN_SCREEN));
    EXPECT_TRUE(HasAccessTo("acme/south"));
  }

 private:
  // Requests pause the virtual clock only for this time, because some responses are delayed until the clock advances.
  static constexpr double MAX_CLOCK_PAUSE_SECONDS = 0.1;  // of real time
  static constexpr double MAX_WAIT_SECONDS = 600;  // of virtual time. On a busy machine, a request may take minutes

  // Returns a random number from 0 to count - 1.
  int RandomBelow(int count) { return static_cast<int>(_dice.Between(0, count)); }
  bool IsAddingCompany() const {
    return MainScene->CurrentState() == State::AddingNewCompanyAtTheScene ||
           MainScene->CurrentState() == State::AddingNewCompanyAtTheCalibration;
  }

  void Restart(bool isStartedByLink) {
    if (MainScene && IsAddingCompany()) _requestedTeams.clear();  // a restart cancels the sign-in to another company
    _isNoteFormOpen = false;
    _fallbackTeams.merge(std::set(_signInLinkTeams));  // after a restart, the stored user replaces a guest
    Start(isStartedByLink ? RandomLink() : "", MAX_CLOCK_PAUSE_SECONDS);
    SingletonOf<CompaniesManager>().OnActiveCompanyUpdated.AddListener(MainScene.Get(), [this] {
      const std::string team = ActiveTeam();
      EXPECT_TRUE(team == _activeTeam || _requestedTeams.contains(team) || _fallbackTeams.contains(team))
          << "in " << team << " after " << _activeTeam;
      _activeTeam = team;
      _requestedTeams.clear();
    });
  }

  // Returns a random sign-in link or shared link, and adds its team to _requestedTeams.
  std::string RandomLink() {
    const struct LinkChoice {
      const char *Token, *Team;
      std::string ExpectedTeam;  // empty: the user must choose, or the link is refused
    } linkChoice = _dice.OneOf<LinkChoice>({{"demo", "north", _demoUserTeam},
                                            {"field", "field", "acme/field"},
                                            {"teams", "south", "acme/south"},
                                            {"teams", "unknown", ""},
                                            {"unknown", "north", ""}});
    _requestedTeams.insert(linkChoice.ExpectedTeam);
    if (RandomBelow(4) == 0) return SharedLink(linkChoice.Token, linkChoice.Team);
    _signInLinkTeams.insert(linkChoice.ExpectedTeam);
    return SignInLink(linkChoice.Token, linkChoice.Team);
  }

  void DoRandomAction() {
    switch (RandomBelow(17)) {
      case 0:
      case 1: return OpenLink(RandomLink());
      case 2: return Phone->System->SetNetworkReachable(_dice.TossCoin());
      case 3: return Server.AddFault(RandomFault());
      case 4: return Server.ClearFaults();
      case 5: return Server.ExpireTokens();
      case 6: return Restart(RandomBelow(3) == 0);
      case 7: return CloseSignInOrCompanyMenu();
      case 8: return ChooseRandomTeam();
      case 9:
        if (MainScene->CurrentState() == State::Scene && RandomBelow(4) == 0)
          MainScene->TriggerEvent(Event::SignOutRequested);
        return;
      case 10:
        if (MainScene->CurrentState() == State::Scene) MainScene->TriggerEvent(Event::SelectCompanyMenuRequested);
        return;
      case 11:
        _fallbackTeams.merge(std::set(_signInLinkTeams));
        Server.EndSharedLinks();
        return RequestRecords();
      case 12:
        _fallbackTeams.insert(_demoUserTeam = _dice.OneOf<std::string>({"acme/north", "acme/south"}));
        Server.MoveIdentityToTeam("demo", _demoUserTeam);
        return RequestRecords();
      case 13:
      case 14: return EndSignInWhileFormIsOpen();
      case 15:
        if (_isNoteFormOpen) CloseNoteForm();
        return;
      default: OpenNoteForm();
    }
  }

  void EndSignInWhileFormIsOpen() {
    OpenNoteForm();
    if (!_isNoteFormOpen) return;
    EndAllSignIns();
    RequestRecords();
    Rig->Wait(RandomBelow(10));
    if (RandomBelow(4) == 0) return;
    const bool isSouthActive = _activeTeam == "acme/south";
    _requestedTeams.insert(_activeTeam);
    OpenLink(_activeTeam == "acme/field" ? SignInLink("field", "field")
                                         : SignInLink("teams", isSouthActive ? "south" : "north"));
    _signInLinkTeams.insert({"acme/north", "acme/south", _activeTeam});
  }

  void OpenNoteForm() {
    if (MainScene->CurrentState() != State::Scene || FindScreen(COMPANY_MENU)) return;
    MainScene->TriggerEvent(Event::ReportRequested);
    Rig->Wait(1);
    _isNoteFormOpen = MainScene->CurrentState() == State::Reporting;
  }
  void CloseNoteForm() {
    MainScene->TriggerEvent(Event::ExitReport);
    _isNoteFormOpen = false;
  }

  DemoServer::Fault RandomFault() {
    DemoServer::Fault fault{
        .Path = _dice.OneOf<std::string>({"signindevice", "refreshaccesstoken", "/api/companies/", "/"}),
        .Times = 1 + RandomBelow(5)};
    const int faultKind = RandomBelow(8);
    if (faultKind == 0) fault.DelaySeconds = 600;
    if (faultKind == 1) fault.IsResponseCut = true;
    if (faultKind == 2) fault.IsResponseGarbled = true;
    if (faultKind == 3) fault.IsResponseLost = true;
    if (faultKind > 3) fault.Status = _dice.OneOf<int>({403, 429, 500, 503});
    return fault;
  }

  void CloseSignInOrCompanyMenu() {
    const bool isLinkHandled = !SingletonOf<DeepLinkReceiver>().HasUnprocessedSignInTriggeredEvents();
    if ((CloseScreen(SIGN_IN_SCREEN) || CloseScreen(COMPANY_MENU)) && IsAddingCompany() && isLinkHandled)
      _requestedTeams.clear();
  }

  // Chooses a random team in the company menu, if that is open.
  void ChooseRandomTeam() {
    SceneObject* companyMenu = FindScreen(COMPANY_MENU);
    if (!companyMenu) return;
    const std::vector<CompanyButtonController*> teamButtons = companyMenu->GetAllInChildren<CompanyButtonController>();
    SceneObject& teamButton = _dice.OneOf(teamButtons)->Object();
    _requestedTeams.insert(Replace(teamButton.Name(), "-", "/"));
    teamButton.Get<Button>()->Click();
  }

  // Signs in and chooses teams, as a user would, until the scene or map of an accessible team is open.
  void GoToSceneOrMap() {
    const auto isAnyScreenOpen = [&] {
      return IsInSceneOrMap() || FindScreen(COMPANY_MENU) || FindScreen(SIGN_IN_SCREEN);
    };
    const auto isTeamOpen = [&] { return IsInSceneOrMap() && HasAccessTo(ActiveTeam()); };
    for (int i = 0; i < 20 && !isTeamOpen(); ++i) {
      ASSERT_TRUE(Rig->RunUntil(isAnyScreenOpen, MAX_WAIT_SECONDS));
      if (FindScreen(COMPANY_MENU)) {
        ChooseRandomTeam();
      } else if (FindScreen(SIGN_IN_SCREEN) && !CloseScreen(SIGN_IN_SCREEN)) {
        _requestedTeams.insert(_demoUserTeam);
        OpenLink(SignInLink("demo"));
      } else {
        RequestRecords();
      }
      Rig->Wait(10);
    }
    ASSERT_TRUE(isTeamOpen());
  }

  Dice _dice{0};
  // All teams below are written as "company/team".
  std::string _activeTeam;
  std::set<std::string> _requestedTeams;   // by links and in the company menu, since the last change of _activeTeam
  std::string _demoUserTeam;               // the team of the identity "demo"
  std::set<std::string> _signInLinkTeams;  // teams of links whose identities the phone stores
  // Teams that may become active although nobody has requested them: the office has moved the user, or the stored user
  // replaces a guest.
  std::set<std::string> _fallbackTeams;
  bool _isNoteFormOpen = false;
};

TEST_F(RoughDayTest, OpensOnlyRequestedOrAssignedTeams) {
  RunForSeeds([this](std::uint64_t seed) { RunDay(seed); });
}

}  // namespace
}  // namespace plom
