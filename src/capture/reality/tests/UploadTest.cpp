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
    if (Services) DestroyNow(Ref<SceneObject>(&Services->VideoUploaderHost->Object()));
    Services.emplace(SessionProperties());
    Rig.RunFrames();
  }
  RealityCapturesUploadHistory& History() { return *Services->RealityCapturesUploadHistory; }
  void SelectTeam(const std::string& team) {  // does what the application does when the user selects a team
    SetTeam(team);
    Services->VideoUploaderHost->StopAllUploadings();
    History().RestoreHistoryFromPreviousSession();
  }

  CapturePtr CreateCapture(const std::string& name, const std::string& team = "north") {
    const std::filesystem::path file = Data / name, preview = Data / (name + ".png");
    ReplaceFile(file, "film " + name);
    ReplaceFile(preview, "preview");
    RealityCaptureCoordinatesViewModel sample;
    sample.Time = "00:00:01";
    RealityCapturePtr registration;
    if (name.ends_with(".obj"))
      registration =
          std::make_shared<RealityCaptureModelCreateViewModel>(sample, GnssMode::Internal, AltitudeMode::Absolute);
    else
      registration = std::make_shared<RealityCaptureVideoCreateViewModel>(name, std::vector{sample}, GnssMode::Internal,
                                                                          1080, 1920);
    return std::make_shared<RealityCapture>(file, registration, "acme", team, preview);
  }
  CapturePtr AddCapture(const std::string& name) {
    const CapturePtr capture = CreateCapture(name);
    History().AddVideoToHistory(capture);
    return capture;
  }
  // Returns the file names of the recordings that the server has registered.
  std::vector<std::string> RegisteredFiles() const {
    std::vector<std::string> names;
    for (const DemoServer::Request& request : Server.Requests())
      if (request.Target.find("reality-captures") != std::string::npos && request.Status == 200) {
        const JsonDocument registration(request.Body);
        const std::string url = registration.Root().Required("FileUrl").AsText();
        names.push_back(url.substr(url.rfind("%2F") + 3));
      }
    return names;
  }
  bool WaitFor(const std::function<bool()>& condition) { return Rig.RunUntil(condition, 30); }
  bool IsIdle() { return Services->VideoUploaderHost->AreAllVideosUploaded(); }

  std::optional<RealityCaptureEntryPoint> Services;
};

TEST_F(UploadTest, DeletesUploadedRecordingsFromPhone) {
  const CapturePtr video = AddCapture("a.mp4"), scan = AddCapture("b.obj"), unsentVideo = AddCapture("c.mp4");
  EXPECT_TRUE(std::filesystem::exists(Data / "videos_history.json"));
  // The last recording is passed twice: the second call removes it from the queue, so it is not uploaded.
  for (const CapturePtr& capture : {video, scan, unsentVideo, unsentVideo}) History().StartVideoUploading(capture);
  ASSERT_TRUE(WaitFor([&] { return IsIdle(); }));
  EXPECT_THAT(RegisteredFiles(), ElementsAre("a.mp4", "b.obj"));
  std::vector<std::string> uploads;
  for (const DemoServer::Request& request : Server.Requests())
    if (request.Target.find("/api/media/") != std::string::npos) uploads.push_back(request.Target + " " + request.Body);
  ASSERT_EQ(uploads.size(), 2u);
  EXPECT_NE(uploads[0].find("video/mp4, 10 bytes"), std::string::npos) << uploads[0];
  EXPECT_NE(uploads[1].find("/api/media/DataSourceFile%20"), std::string::npos) << uploads[1];
  EXPECT_THAT(History().GetHistory(), ElementsAre(unsentVideo));
  EXPECT_FALSE(std::filesystem::exists(Data / "a.mp4") || std::filesystem::exists(Data / "a.mp4.png"));
  History().RemoveVideoFromHistory(unsentVideo);
  EXPECT_TRUE(std::filesystem::is_empty(Data));
}

TEST_F(UploadTest, KeepsRecordingAfterFailedUpload) {
  const CapturePtr video = AddCapture("a.mp4");
  for (const char* path : {"/api/media", "reality-captures"}) {
    Server.Fail({.Path = path, .Status = 500});
    History().StartVideoUploading(video);
    ASSERT_TRUE(WaitFor([&] { return video->UploadingState == Failed; })) << path;
    EXPECT_EQ(Notifications->ShownTypes.back(), NotificationType::Error);
    Server.ClearFaults();
  }
  EXPECT_TRUE(std::filesystem::exists(video->FilePath));
  History().StartVideoUploading(video);
  ASSERT_TRUE(WaitFor([&] { return IsIdle(); }));
  EXPECT_THAT(RegisteredFiles(), ElementsAre("a.mp4"));
}

// A locked phone closes its connections. The upload must then be repeated, but not if the server has refused the file,
// because a retry would fail again.
TEST_F(UploadTest, RetriesUploadInterruptedByPause) {
  for (const bool isRefused : {false, true}) {
    const CapturePtr video = AddCapture("a.mp4"), nextVideo = AddCapture("b.mp4");
    Server.Fail(
        {.Path = "/api/media", .Status = isRefused ? 413 : 0, .DelaySeconds = 0.3, .IsCut = !isRefused, .Times = 1});
    for (const CapturePtr& capture : {video, nextVideo}) History().StartVideoUploading(capture);
    ASSERT_TRUE(WaitFor([&] { return video->UploadingState == InProgress; }));
    Rig.TheEngine().NotifyPause(true);
    Rig.TheEngine().NotifyPause(false);
    ASSERT_TRUE(WaitFor([&] { return IsIdle(); }));
    EXPECT_EQ(video->UploadingState, isRefused ? Failed : Done);
    EXPECT_EQ(nextVideo->UploadingState, Done);
    EXPECT_EQ(std::ranges::count(Notifications->ShownTypes, NotificationType::Error), isRefused);
  }
}

// A recording must not be registered without the URL of its file: the office could not find the file.
TEST_F(UploadTest, KeepsRecordingIfServerSendsNoUrl) {
  httplib::Server server;
  std::atomic<int> registrationCount = 0;
  server.Post("/api/media/.*", [](const auto&, httplib::Response& response) {
    response.set_content(R"("http://files/a.mp4")", "application/json");
  });
  server.Post("/api/companies/.*", [&](const auto&, httplib::Response&) { ++registrationCount; });
  const std::string url = "http://127.0.0.1:" + std::to_string(server.bind_to_any_port("127.0.0.1"));
  std::jthread serverThread([&] { server.listen_after_bind(); });
  const std::shared_ptr<void> stopAtEnd(nullptr, [&](void*) { server.stop(); });
  AppSettings::Instance().ReplaceBackendServer(url);
  Restart();
  const CapturePtr video = AddCapture("a.mp4");
  History().StartVideoUploading(video);
  ASSERT_TRUE(WaitFor([&] { return video->UploadingState == Failed; }));
  EXPECT_EQ(registrationCount, 0);
  EXPECT_TRUE(std::filesystem::exists(video->FilePath));
}

TEST_F(UploadTest, KeepsCancelledRecordingUnlessRegistered) {
  const CapturePtr cancelledEarly = AddCapture("a.mp4"), cancelledLate = AddCapture("b.mp4");
  Server.Fail({.Path = "/api/media", .DelaySeconds = 0.3, .Times = 1});
  History().StartVideoUploading(cancelledEarly);
  ASSERT_TRUE(WaitFor([&] { return cancelledEarly->UploadingState == InProgress; }));
  History().CancelVideoUploading(cancelledEarly);
  ASSERT_TRUE(WaitFor([&] { return cancelledEarly->UploadingState == Canceled; }));
  EXPECT_TRUE(RegisteredFiles().empty());

  Server.Fail({.Path = "reality-captures", .DelaySeconds = 2, .Times = 1});
  const std::size_t previousCount = Server.Requests().size();
  History().StartVideoUploading(cancelledLate);
  ASSERT_TRUE(WaitFor([&] { return Server.Requests().size() > previousCount; }));  // waits for the upload of the file
  const auto later = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
  ASSERT_TRUE(WaitFor([&] { return std::chrono::steady_clock::now() > later; }));
  History().CancelVideoUploading(cancelledLate);
  ASSERT_TRUE(WaitFor([&] { return IsIdle(); }));
  EXPECT_THAT(RegisteredFiles(), ElementsAre("b.mp4"));
  EXPECT_THAT(History().GetHistory(), ElementsAre(cancelledEarly));
}

// If the user selects a team during an upload, the recording is still registered only once, and the other uploads
// continue.
TEST_F(UploadTest, SelectingTeamDoesNotInterruptUploads) {
  for (const char* delayedPath : {"/api/media", "reality-captures"})
    for (const bool changesTeam : {false, true}) {
      const CapturePtr video = AddCapture("a.mp4"), nextVideo = AddCapture("b.mp4");
      const std::size_t previousCount = RegisteredFiles().size();
      Server.Fail({.Path = delayedPath, .DelaySeconds = 0.3, .Times = 1});
      History().StartVideoUploading(video);
      History().StartVideoUploading(nextVideo);
      ASSERT_TRUE(WaitFor([&] { return video->UploadingState == InProgress; }));
      Rig.RunFrames(delayedPath == std::string("reality-captures") ? 8 : 1);
      SelectTeam(changesTeam ? "south" : "north");
      SelectTeam("north");
      ASSERT_TRUE(WaitFor([&] { return IsIdle(); }));
      EXPECT_EQ(RegisteredFiles().size(), previousCount + 2) << delayedPath << changesTeam;
      EXPECT_TRUE(std::filesystem::is_empty(Data)) << delayedPath << changesTeam;
    }
}

// Several users may share a phone. Their recordings stay queued, and are uploaded when their team is selected again.
TEST_F(UploadTest, ChangingUserOrTeamKeepsQueuedRecordings) {
  const auto identity = Session->GetProperty<IdentityPtr>("IdentityData");
  const auto signOut = [&] {
    Session->SetProperty("IdentityData", IdentityPtr(std::make_shared<IdentityViewModel>()));
  };
  const std::vector<std::pair<const char*, std::function<void()>>> changes{
      {"another team", [&] { SelectTeam("south"); }},
      {"signed out", signOut},
      {"sign-in ended by the office", [&] {
         Server.Fail({.Path = "refreshaccesstoken", .Status = 403});
         Server.ExpireTokens();
       }}};
  for (const auto& [description, change] : changes) {
    SCOPED_TRACE(description);
    const CapturePtr video = AddCapture("a.mp4"), nextVideo = AddCapture("b.mp4"), cancelledVideo = AddCapture("c.mp4");
    const std::size_t previousCount = RegisteredFiles().size();
    Server.Fail({.Path = "/api/media", .DelaySeconds = 0.3, .Times = 2});
    History().StartVideoUploading(cancelledVideo);
    ASSERT_TRUE(WaitFor([&] { return cancelledVideo->UploadingState == InProgress; }));
    History().CancelVideoUploading(cancelledVideo);
    for (const CapturePtr& capture : {video, nextVideo}) History().StartVideoUploading(capture);
    ASSERT_TRUE(WaitFor([&] { return video->UploadingState == InProgress; }));
    change();
    Rig.Wait(3);
    EXPECT_EQ(video->UploadingState, Queued);
    EXPECT_EQ(nextVideo->UploadingState, Queued);
    Server.ClearFaults();
    Session->SetProperty("RefusedIdentity", IdentityPtr());
    Session->SetProperty("IdentityData", identity);
    SelectTeam("north");
    ASSERT_TRUE(WaitFor([&] { return IsIdle(); }));
    EXPECT_EQ(RegisteredFiles().size(), previousCount + 2);
    EXPECT_THAT(History().GetHistory(), ElementsAre(cancelledVideo));
    EXPECT_EQ(cancelledVideo->UploadingState, Canceled);
    History().RemoveVideoFromHistory(cancelledVideo);
  }
}

// If the server may already have the recording, only the user can send it again. Selecting a team must not do so.
TEST_F(UploadTest, ChangingTeamDoesNotResendUnconfirmedRecording) {
  const CapturePtr video = AddCapture("a.mp4");
  video->MayBeStored = true;
  Server.Fail({.Path = "/api/media", .DelaySeconds = 0.3, .Times = 1});
  History().StartVideoUploading(video);
  ASSERT_TRUE(WaitFor([&] { return video->UploadingState == InProgress; }));
  for (const char* team : {"south", "north"}) {
    SelectTeam(team);
    ASSERT_TRUE(WaitFor([&] { return IsIdle(); }));
  }
  EXPECT_EQ(video->UploadingState, Failed);
  EXPECT_TRUE(RegisteredFiles().empty());
}

TEST_F(UploadTest, ContinuesInterruptedUploadsAfterRestart) {
  const std::vector captures{CreateCapture("a.mp4"), CreateCapture("b.mp4"), CreateCapture("c.mp4"),
                             CreateCapture("d.mp4", "south")};
  const std::array states{Queued, None, InProgress, Queued};
  for (std::size_t i = 0; i < captures.size(); ++i) {
    captures[i]->UploadingState = states[i];
    Services->VideosUploadStorage->AddToStorage(captures[i]);
  }
  Restart();
  SelectTeam("north");
  ASSERT_TRUE(WaitFor([&] { return IsIdle(); }));
  EXPECT_THAT(RegisteredFiles(), ElementsAre("c.mp4", "a.mp4"));
  EXPECT_EQ(History().GetHistory().size(), 1u);
  EXPECT_EQ(Services->VideosUploadStorage->GetDataFromStorage().back()->UploadingState, Queued);  // of another team

  ReplaceFile(Data / "videos_history.json", "[{\"Id\":");
  Restart();
  EXPECT_TRUE(Services->VideosUploadStorage->IsStorageNullOrEmpty());
  EXPECT_EQ(ReadFile(Data / "videos_history.json.broken"), "[{\"Id\":");
}

TEST_F(UploadTest, FindsMovedVideosAndDeletesUnlistedFiles) {
  const CapturePtr video = CreateCapture("film_a.mp4");
  video->FilePath = "/former/data/film_a.mp4";
  video->PreviewPath = "/former/data/film_a.mp4.png";
  Services->VideosUploadStorage->AddToStorage(video);
  const auto exists = [&](const char* name) { return std::filesystem::exists(Data / name); };
  const auto createLeftovers = [&] {
    for (const char* name : {"film_cut-off.mp4", "preview_cut-off.png", "preview_half.png.new", "options.json"})
      ReplaceFile(Data / name, "x");
  };
  ReplaceFile(Data / "videos_history.json.broken", "x");
  createLeftovers();
  Restart();
  EXPECT_TRUE(exists("film_cut-off.mp4") && exists("preview_cut-off.png"));
  std::filesystem::remove(Data / "videos_history.json.broken");
  Restart();
  EXPECT_FALSE(exists("film_cut-off.mp4") || exists("preview_cut-off.png") || exists("preview_half.png.new"));
  EXPECT_TRUE(exists("options.json") && exists("film_a.mp4") && exists("film_a.mp4.png"));

  for (const char* team : {"south", "north"}) SelectTeam(team);
  EXPECT_THAT(Notifications->ShownTypes, ElementsAre(NotificationType::Error)) << "one message about the lost video";
  History().StartVideoUploading(History().GetHistory().front());
  ASSERT_TRUE(WaitFor([&] { return IsIdle(); }));
  EXPECT_THAT(RegisteredFiles(), ElementsAre("film_a.mp4"));
  EXPECT_FALSE(exists("film_a.mp4") || exists("film_a.mp4.png"));

  ReplaceFile(Data / "videos_history.json", "[{");
  createLeftovers();
  Restart();
  EXPECT_TRUE(exists("film_cut-off.mp4"));
}

// The server's response is lost, or a gateway returns an error, so the recording may be stored already. It must not be
// sent again when the user selects the team or locks the phone.
TEST_F(UploadTest, DoesNotResendAfterUnknownOutcome) {
  for (const int gatewayStatus : {0, 504}) {
    SCOPED_TRACE(gatewayStatus);
    const std::string name = Format("{0}.mp4", gatewayStatus);
    const CapturePtr video = AddCapture(name);
    Server.Fail(
        {.Path = "reality-captures", .Status = gatewayStatus, .DelaySeconds = 0.3, .IsResponseLost = true, .Times = 1});
    History().StartVideoUploading(video);
    ASSERT_TRUE(WaitFor([&] { return video->IsBeingRegistered; }));
    SelectTeam("north");
    for (const bool isPaused : {true, false}) Rig.TheEngine().NotifyPause(isPaused);
    ASSERT_TRUE(WaitFor([&] { return IsIdle(); }));
    ASSERT_EQ(video->UploadingState, Failed);
    Restart();
    SelectTeam("north");
    Rig.Wait(1);
    const CapturePtr storedCapture = History().GetHistory().back();
    EXPECT_EQ(storedCapture->UploadingState, Failed);
    EXPECT_TRUE(storedCapture->MayBeStored);
    EXPECT_EQ(std::ranges::count(RegisteredFiles(), name), 1);
    EXPECT_TRUE(std::filesystem::exists(storedCapture->FilePath));
  }
}

TEST_F(UploadTest, RetriesSavingRecordingList) {
  const std::filesystem::path listFile = Data / "videos_history.json", temporaryFile = Data / "videos_history.json.new";
  const auto blockWriting = [&] {  // makes saving the list fail, as on a full disk
    std::filesystem::create_directory(temporaryFile);
    ReplaceFile(temporaryFile / "x", "x");
  };
  blockWriting();
  const CapturePtr video = AddCapture("a.mp4");
  EXPECT_FALSE(std::filesystem::exists(listFile));
  Rig.Wait(30);
  EXPECT_EQ(Notifications->ShownTypes, std::vector{NotificationType::Error});
  std::filesystem::remove_all(temporaryFile);
  EXPECT_TRUE(Rig.RunUntil([&] { return std::filesystem::exists(listFile); }, 6));
  for (const char* name : {"b.mp4", "c.mp4", "d.mp4"}) AddCapture(name);
  blockWriting();
  Rig.ClearLog();
  for (const CapturePtr& capture : History().GetHistory()) History().StartVideoUploading(capture);
  EXPECT_TRUE(Rig.Log().empty()) << "the list was saved at once, not in the next frame";
  std::filesystem::remove_all(temporaryFile);
  ASSERT_TRUE(WaitFor([&] { return IsIdle(); }));
  EXPECT_EQ(RegisteredFiles().size(), 4u);
}

TEST_F(UploadTest, UnreadableRecordingListBecomesEmpty) {
  const std::filesystem::path listFile = Data / "videos_history.json";
  for (const char* name : {"film_a.mp4", "film_b.mp4"}) {
    std::filesystem::create_directory(listFile);
    ReplaceFile(listFile / "inside", "x");
    ReplaceFile(Data / name, "film");
    Restart();
    EXPECT_TRUE(std::filesystem::exists(Data / name));
    AddCapture("c.mp4");
    EXPECT_TRUE(std::filesystem::is_regular_file(listFile));
    std::filesystem::remove(listFile);
  }
}

TEST_F(UploadTest, DoesNotResendAfterRestartDuringRegistration) {
  const CapturePtr video = AddCapture("a.mp4");
  Server.Fail({.Path = "reality-captures", .DelaySeconds = 600, .Times = 1});
  History().StartVideoUploading(video);
  ASSERT_TRUE(WaitFor([&] { return Server.DelayedRequests() == 1; }));
  Restart();  // ends the application during the registration, and starts it again
  Server.ClearFaults();
  SelectTeam("north");
  Rig.Wait(1);
  EXPECT_TRUE(IsIdle());
  ASSERT_EQ(History().GetHistory().size(), 1u);
  EXPECT_EQ(History().GetHistory().front()->UploadingState, Failed);
}

}  // namespace
}  // namespace plom
