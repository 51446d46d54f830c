#include <httplib.h>

#include <thread>

#include "RecordingRig.h"

namespace plom {
namespace {

using ::testing::ElementsAre;
using enum UploadingState;

class UploadTest : public RecordingTest {
 protected:
  UploadTest() { Restart(); }
  void Restart() {
    if (Entry) DestroyNow(Ref<SceneObject>(&Entry->VideoUploaderHost->Object()));
    Entry.emplace(SessionProperties());
    Rig.RunFrames();
  }
  RealityCapturesUploadHistory& History() { return *Entry->RealityCapturesUploadHistory; }
  void ChooseCompany(const std::string& team) {  // as the main scene does
    Choose(team);
    Entry->VideoUploaderHost->StopAllUploadings();
    History().RestoreHistoryFromPreviousSession();
  }

  CapturePtr Record(const std::string& name, const std::string& team = "north") {
    const std::filesystem::path file = Data / name, preview = Data / (name + ".png");
    ReplaceFile(file, "film " + name);
    ReplaceFile(preview, "preview");
    RealityCaptureCoordinatesViewModel sample;
    sample.Time = "00:00:01";
    RealityCapturePtr body;
    if (name.ends_with(".obj"))
      body = std::make_shared<RealityCaptureModelCreateViewModel>(sample, GnssMode::Internal, AltitudeMode::Absolute);
    else
      body = std::make_shared<RealityCaptureVideoCreateViewModel>(name, std::vector{sample}, GnssMode::Internal, 1080,
                                                                  1920);
    return std::make_shared<RealityCapture>(file, body, "acme", team, preview);
  }
  CapturePtr Add(const std::string& name) {
    const CapturePtr capture = Record(name);
    History().AddVideoToHistory(capture);
    return capture;
  }
  // What the organisation has been told of, by the names of the files.
  std::vector<std::string> Arrived() const {
    std::vector<std::string> names;
    for (const DemoServer::Request& request : Server.Requests())
      if (request.Target.find("reality-captures") != std::string::npos && request.Status == 200) {
        const JsonDocument body(request.Body);
        const std::string url = body.Root().Required("FileUrl").AsText();
        names.push_back(url.substr(url.rfind("%2F") + 3));
      }
    return names;
  }
  bool Await(const std::function<bool()>& condition) { return Rig.RunUntil(condition, 30); }
  bool IsIdle() { return Entry->VideoUploaderHost->AreAllVideosUploaded(); }

  std::optional<RealityCaptureEntryPoint> Entry;
};

TEST_F(UploadTest, WhatIsSentArrivesAndLeavesThePhone) {
  const CapturePtr film = Add("a.mp4"), scan = Add("b.obj"), kept = Add("c.mp4");
  EXPECT_TRUE(std::filesystem::exists(Data / "videos_history.json"));
  for (const CapturePtr& capture : {film, scan, kept, kept}) History().StartVideoUploading(capture);  // taken back
  ASSERT_TRUE(Await([&] { return IsIdle(); }));
  EXPECT_THAT(Arrived(), ElementsAre("a.mp4", "b.obj"));
  std::vector<std::string> uploads;
  for (const DemoServer::Request& request : Server.Requests())
    if (request.Target.find("/api/media/") != std::string::npos) uploads.push_back(request.Target + " " + request.Body);
  ASSERT_EQ(uploads.size(), 2u);
  EXPECT_NE(uploads[0].find("video/mp4, 10 bytes"), std::string::npos) << uploads[0];
  EXPECT_NE(uploads[1].find("/api/media/DataSourceFile%20"), std::string::npos) << uploads[1];
  EXPECT_THAT(History().GetHistory(), ElementsAre(kept));
  EXPECT_FALSE(std::filesystem::exists(Data / "a.mp4") || std::filesystem::exists(Data / "a.mp4.png"));
  History().RemoveVideoFromHistory(kept);
  EXPECT_TRUE(std::filesystem::is_empty(Data));
}

TEST_F(UploadTest, AFailedOneStaysAndMayBeSentAgain) {
  const CapturePtr film = Add("a.mp4");
  for (const char* path : {"/api/media", "reality-captures"}) {
    Server.Fail({.Path = path, .Status = 500});
    History().StartVideoUploading(film);
    ASSERT_TRUE(Await([&] { return film->UploadingState == Failed; })) << path;
    EXPECT_EQ(ToastLog->Shown.back(), NotificationType::Error);
    Server.ClearFaults();
  }
  EXPECT_TRUE(std::filesystem::exists(film->FilePath));
  History().StartVideoUploading(film);
  ASSERT_TRUE(Await([&] { return IsIdle(); }));
  EXPECT_THAT(Arrived(), ElementsAre("a.mp4"));
}

// A phone that sleeps closes its connections. What the service refuses would only take its time and data again.
TEST_F(UploadTest, WhoPocketsThePhoneMeanwhileNeedNotSendAgain) {
  for (const bool isRefused : {false, true}) {
    const CapturePtr film = Add("a.mp4"), next = Add("b.mp4");
    Server.Fail(
        {.Path = "/api/media", .Status = isRefused ? 413 : 0, .DelaySeconds = 0.3, .IsCut = !isRefused, .Times = 1});
    for (const CapturePtr& capture : {film, next}) History().StartVideoUploading(capture);
    ASSERT_TRUE(Await([&] { return film->UploadingState == InProgress; }));
    Rig.TheEngine().NotifyPause(true);
    Rig.TheEngine().NotifyPause(false);
    ASSERT_TRUE(Await([&] { return IsIdle(); }));
    EXPECT_EQ(film->UploadingState, isRefused ? Failed : Done);
    EXPECT_EQ(next->UploadingState, Done);
    EXPECT_EQ(std::ranges::count(ToastLog->Shown, NotificationType::Error), isRefused);
  }
}

// Registered without the address of its file, a recording could be found nowhere.
TEST_F(UploadTest, StaysWhereNobodyTellsWhereItsFileIs) {
  httplib::Server odd;
  std::atomic<int> registered = 0;
  odd.Post("/api/media/.*", [](const auto&, httplib::Response& answer) {
    answer.set_content(R"("http://files/a.mp4")", "application/json");
  });
  odd.Post("/api/companies/.*", [&](const auto&, httplib::Response&) { ++registered; });
  const std::string url = "http://127.0.0.1:" + std::to_string(odd.bind_to_any_port("127.0.0.1"));
  std::jthread serving([&] { odd.listen_after_bind(); });
  const std::shared_ptr<void> stopping(nullptr, [&](void*) { odd.stop(); });
  AppSettings::Instance().ReplaceBackendServer(url);
  Restart();
  const CapturePtr film = Add("a.mp4");
  History().StartVideoUploading(film);
  ASSERT_TRUE(Await([&] { return film->UploadingState == Failed; }));
  EXPECT_EQ(registered, 0);
  EXPECT_TRUE(std::filesystem::exists(film->FilePath));
}

TEST_F(UploadTest, ACancelledOneStaysUnlessTheOrganisationHasIt) {
  const CapturePtr early = Add("a.mp4"), late = Add("b.mp4");
  Server.Fail({.Path = "/api/media", .DelaySeconds = 0.3, .Times = 1});
  History().StartVideoUploading(early);
  ASSERT_TRUE(Await([&] { return early->UploadingState == InProgress; }));
  History().CancelVideoUploading(early);
  ASSERT_TRUE(Await([&] { return early->UploadingState == Canceled; }));
  EXPECT_TRUE(Arrived().empty());

  Server.Fail({.Path = "reality-captures", .DelaySeconds = 2, .Times = 1});
  const std::size_t before = Server.Requests().size();
  History().StartVideoUploading(late);
  ASSERT_TRUE(Await([&] { return Server.Requests().size() > before; }));  // the file is there
  const auto soon = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
  ASSERT_TRUE(Await([&] { return std::chrono::steady_clock::now() > soon; }));
  History().CancelVideoUploading(late);
  ASSERT_TRUE(Await([&] { return IsIdle(); }));
  EXPECT_THAT(Arrived(), ElementsAre("b.mp4"));
  EXPECT_THAT(History().GetHistory(), ElementsAre(early));
}

// However often a company is chosen in the middle of an upload, its recording arrives once, and others go on.
TEST_F(UploadTest, EachArrivesOnceWhateverCompanyIsChosen) {
  for (const char* slow : {"/api/media", "reality-captures"})
    for (const bool isSwitched : {false, true}) {
      const CapturePtr film = Add("a.mp4"), next = Add("b.mp4");
      const std::size_t before = Arrived().size();
      Server.Fail({.Path = slow, .DelaySeconds = 0.3, .Times = 1});
      History().StartVideoUploading(film);
      History().StartVideoUploading(next);
      ASSERT_TRUE(Await([&] { return film->UploadingState == InProgress; }));
      Rig.RunFrames(slow == std::string("reality-captures") ? 8 : 1);
      ChooseCompany(isSwitched ? "south" : "north");
      ChooseCompany("north");
      ASSERT_TRUE(Await([&] { return IsIdle(); }));
      EXPECT_EQ(Arrived().size(), before + 2) << slow << isSwitched;
      EXPECT_TRUE(std::filesystem::is_empty(Data)) << slow << isSwitched;
    }
}

// Phones lie in the van and belong to the crew. What was sent in the evening goes out once its team is chosen again.
TEST_F(UploadTest, AChangeOfUserOrTeamTakesBackNoSend) {
  const auto identity = Session->GetProperty<IdentityPtr>("IdentityData");
  const auto signOut = [&] {
    Session->SetProperty("IdentityData", IdentityPtr(std::make_shared<IdentityViewModel>()));
  };
  const std::vector<std::pair<const char*, std::function<void()>>> changes{
      {"another team", [&] { ChooseCompany("south"); }},
      {"signed out", signOut},
      {"the office has ended his sign-in", [&] {
         Server.Fail({.Path = "refreshaccesstoken", .Status = 403});
         Server.ExpireTokens();
       }}};
  for (const auto& [what, change] : changes) {
    SCOPED_TRACE(what);
    const CapturePtr film = Add("a.mp4"), next = Add("b.mp4"), unwanted = Add("c.mp4");
    const std::size_t before = Arrived().size();
    Server.Fail({.Path = "/api/media", .DelaySeconds = 0.3, .Times = 2});
    History().StartVideoUploading(unwanted);
    ASSERT_TRUE(Await([&] { return unwanted->UploadingState == InProgress; }));
    History().CancelVideoUploading(unwanted);
    for (const CapturePtr& capture : {film, next}) History().StartVideoUploading(capture);
    ASSERT_TRUE(Await([&] { return film->UploadingState == InProgress; }));
    change();
    Rig.Wait(3);
    EXPECT_EQ(film->UploadingState, Queued);
    EXPECT_EQ(next->UploadingState, Queued);
    Server.ClearFaults();
    Session->SetProperty("RefusedIdentity", IdentityPtr());
    Session->SetProperty("IdentityData", identity);
    ChooseCompany("north");
    ASSERT_TRUE(Await([&] { return IsIdle(); }));
    EXPECT_EQ(Arrived().size(), before + 2);
    EXPECT_THAT(History().GetHistory(), ElementsAre(unwanted));
    EXPECT_EQ(unwanted->UploadingState, Canceled);
    History().RemoveVideoFromHistory(unwanted);
  }
}

// By the morning the organisation may have it, whatever the office could tell him in the evening.
TEST_F(UploadTest, OneThatMayBeOnRecordWaitsForItsUserAfterAChangeOfTeam) {
  const CapturePtr film = Add("a.mp4");
  film->MayBeStored = true;
  Server.Fail({.Path = "/api/media", .DelaySeconds = 0.3, .Times = 1});
  History().StartVideoUploading(film);
  ASSERT_TRUE(Await([&] { return film->UploadingState == InProgress; }));
  for (const char* team : {"south", "north"}) {
    ChooseCompany(team);
    ASSERT_TRUE(Await([&] { return IsIdle(); }));
  }
  EXPECT_EQ(film->UploadingState, Failed);
  EXPECT_TRUE(Arrived().empty());
}

TEST_F(UploadTest, ARestartGoesOnWithWhatWasCutOff) {
  const std::vector captures{Record("a.mp4"), Record("b.mp4"), Record("c.mp4"), Record("d.mp4", "south")};
  const std::array states{Queued, None, InProgress, Queued};
  for (std::size_t i = 0; i < captures.size(); ++i) {
    captures[i]->UploadingState = states[i];
    Entry->VideosUploadStorage->AddToStorage(captures[i]);
  }
  Restart();
  ChooseCompany("north");
  ASSERT_TRUE(Await([&] { return IsIdle(); }));
  EXPECT_THAT(Arrived(), ElementsAre("c.mp4", "a.mp4"));
  EXPECT_EQ(History().GetHistory().size(), 1u);
  EXPECT_EQ(Entry->VideosUploadStorage->GetDataFromStorage().back()->UploadingState, Queued);  // of the other team

  ReplaceFile(Data / "videos_history.json", "[{\"Id\":");
  Restart();
  EXPECT_TRUE(Entry->VideosUploadStorage->IsStorageNullOrEmpty());
  EXPECT_EQ(ReadFile(Data / "videos_history.json.broken"), "[{\"Id\":");
}

TEST_F(UploadTest, FilmsAreFoundAfterTheFolderHasMovedAndNothingElseIsLeft) {
  const CapturePtr film = Record("film_a.mp4");
  film->FilePath = "/former/data/film_a.mp4";
  film->PreviewPath = "/former/data/film_a.mp4.png";
  Entry->VideosUploadStorage->AddToStorage(film);
  const auto isThere = [&](const char* name) { return std::filesystem::exists(Data / name); };
  const auto leaveSome = [&] {
    for (const char* name : {"film_cut-off.mp4", "preview_cut-off.png", "preview_half.png.new", "options.json"})
      ReplaceFile(Data / name, "x");
  };
  ReplaceFile(Data / "videos_history.json.broken", "x");
  leaveSome();
  Restart();
  EXPECT_TRUE(isThere("film_cut-off.mp4") && isThere("preview_cut-off.png"));
  std::filesystem::remove(Data / "videos_history.json.broken");
  Restart();
  EXPECT_FALSE(isThere("film_cut-off.mp4") || isThere("preview_cut-off.png") || isThere("preview_half.png.new"));
  EXPECT_TRUE(isThere("options.json") && isThere("film_a.mp4") && isThere("film_a.mp4.png"));

  for (const char* team : {"south", "north"}) ChooseCompany(team);
  EXPECT_THAT(ToastLog->Shown, ElementsAre(NotificationType::Error)) << "of the film that was cut off, once";
  History().StartVideoUploading(History().GetHistory().front());
  ASSERT_TRUE(Await([&] { return IsIdle(); }));
  EXPECT_THAT(Arrived(), ElementsAre("film_a.mp4"));
  EXPECT_FALSE(isThere("film_a.mp4") || isThere("film_a.mp4.png"));

  ReplaceFile(Data / "videos_history.json", "[{");
  leaveSome();
  Restart();
  EXPECT_TRUE(isThere("film_cut-off.mp4"));
}

// Whatever the user does while it is registered. A gateway's answer tells no more than none.
TEST_F(UploadTest, OneWhoseAnswerIsLostWaitsForTheUser) {
  for (const int gatewaysStatus : {0, 504}) {
    SCOPED_TRACE(gatewaysStatus);
    const std::string name = Format("{0}.mp4", gatewaysStatus);
    const CapturePtr film = Add(name);
    Server.Fail({.Path = "reality-captures",
                 .Status = gatewaysStatus,
                 .DelaySeconds = 0.3,
                 .IsResponseLost = true,
                 .Times = 1});
    History().StartVideoUploading(film);
    ASSERT_TRUE(Await([&] { return film->IsBeingRegistered; }));
    ChooseCompany("north");
    for (const bool isPaused : {true, false}) Rig.TheEngine().NotifyPause(isPaused);
    ASSERT_TRUE(Await([&] { return IsIdle(); }));
    ASSERT_EQ(film->UploadingState, Failed);
    Restart();
    ChooseCompany("north");
    Rig.Wait(1);
    const CapturePtr stored = History().GetHistory().back();
    EXPECT_EQ(stored->UploadingState, Failed);
    EXPECT_TRUE(stored->MayBeStored);
    EXPECT_EQ(std::ranges::count(Arrived(), name), 1);
    EXPECT_TRUE(std::filesystem::exists(stored->FilePath));
  }
}

TEST_F(UploadTest, TheListIsWrittenAsSoonAsItCanBeAndOnceForManyChanges) {
  const std::filesystem::path list = Data / "videos_history.json", beside = Data / "videos_history.json.new";
  const auto fill = [&] {  // as a full disk
    std::filesystem::create_directory(beside);
    ReplaceFile(beside / "x", "x");
  };
  fill();
  const CapturePtr film = Add("a.mp4");
  EXPECT_FALSE(std::filesystem::exists(list));
  Rig.Wait(30);
  EXPECT_EQ(ToastLog->Shown, std::vector{NotificationType::Error});
  std::filesystem::remove_all(beside);
  EXPECT_TRUE(Rig.RunUntil([&] { return std::filesystem::exists(list); }, 6));
  for (const char* name : {"b.mp4", "c.mp4", "d.mp4"}) Add(name);
  fill();
  Rig.ClearLog();
  for (const CapturePtr& capture : History().GetHistory()) History().StartVideoUploading(capture);
  EXPECT_TRUE(Rig.Log().empty()) << "it was written for one of them";
  std::filesystem::remove_all(beside);
  ASSERT_TRUE(Await([&] { return IsIdle(); }));
  EXPECT_EQ(Arrived().size(), 4u);
}

TEST_F(UploadTest, AListThatCannotBeReadHoldsNothingUp) {
  const std::filesystem::path list = Data / "videos_history.json";
  for (const char* name : {"film_a.mp4", "film_b.mp4"}) {
    std::filesystem::create_directory(list);
    ReplaceFile(list / "inside", "x");
    ReplaceFile(Data / name, "film");
    Restart();
    EXPECT_TRUE(std::filesystem::exists(Data / name));
    Add("c.mp4");
    EXPECT_TRUE(std::filesystem::is_regular_file(list));
    std::filesystem::remove(list);
  }
}

TEST_F(UploadTest, OneThatMayBeRegisteredIsNotSentAgainByItself) {
  const CapturePtr film = Add("a.mp4");
  Server.Fail({.Path = "reality-captures", .DelaySeconds = 600, .Times = 1});
  History().StartVideoUploading(film);
  ASSERT_TRUE(Await([&] { return Server.DelayedRequests() == 1; }));
  Restart();  // the application is ended meanwhile
  Server.ClearFaults();
  ChooseCompany("north");
  Rig.Wait(1);
  EXPECT_TRUE(IsIdle());
  ASSERT_EQ(History().GetHistory().size(), 1u);
  EXPECT_EQ(History().GetHistory().front()->UploadingState, Failed);
}

}  // namespace
}  // namespace plom
