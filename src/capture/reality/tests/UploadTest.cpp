/*
 * Drives the upload history and the uploader against a demo server, and checks what remains on the
 * phone, in the saved list and on the server. A started recording is queued, its file is sent to
 * /api/media, and the returned URL is then registered under reality-captures. After success the
 * recording leaves the history and its files are deleted. Most tests delay or break one of these
 * requests, interrupt the uploader in that window and wait until it is idle. An interrupted file
 * transfer may be repeated, but once a registration may have reached the server, only the user may
 * send the recording again.
 */
#include <httplib.h>

#include <thread>

#include "RecordingRig.h"

namespace plom {
namespace {

using ::testing::ElementsAre;
using enum UploadingState;

class UploadTest : public RecordingTest {
 protected:
  UploadTest() { RestartApplication(); }
  // The former uploader is destroyed before the new one is created, so the two never work on the
  // same files. The data folder and the session survive. Captures that a test still holds belong
  // to the former history, so after a restart it must read them from History() again. In the first
  // call, from the constructor, there is nothing to destroy.
  void RestartApplication() {  // replaces the uploader and the storage, as after a restart
    if (CaptureServices) DestroyNow(Ref<SceneObject>(&CaptureServices->VideoUploaderHost->Object()));
    CaptureServices.emplace(SessionProperties());
    Rig.RunFrames();
  }
  RealityCapturesUploadHistory& History() { return *CaptureServices->RealityCapturesUploadHistory; }
  // The team must be in the session first, because neither of the other two calls receives it.
  // Uploads are stopped before the history is restored, so that the former team's queue does not
  // run on under the new team.
  void SelectTeam(const std::string& team) {  // as the application does when the user selects a team
    SetActiveTeam(team);
    CaptureServices->VideoUploaderHost->StopAllUploadings();
    History().RestoreHistoryFromPreviousSession();
  }

  // Writes the recording and its preview to the data folder but does not list them, so a test can
  // also put the capture directly into the storage. The extension decides the registration: ".obj"
  // makes a model with one pose, and all other names make a video with a list of poses.
  CapturePtr CreateCapture(const std::string& fileName, const std::string& team = "north") {
    const std::filesystem::path recordingFile = DataFolder / fileName, previewFile = DataFolder / (fileName + ".png");
    ReplaceFile(recordingFile, "film " + fileName);
    ReplaceFile(previewFile, "preview");
    RealityCaptureCoordinatesViewModel poseSample;
    poseSample.Time = "00:00:01";
    RealityCapturePtr registration;
    if (fileName.ends_with(".obj"))
      registration =
          std::make_shared<RealityCaptureModelCreateViewModel>(poseSample, GnssMode::Internal, AltitudeMode::Absolute);
    else
      registration = std::make_shared<RealityCaptureVideoCreateViewModel>(fileName, std::vector{poseSample},
                                                                          GnssMode::Internal, 1080, 1920);
    return std::make_shared<RealityCapture>(recordingFile, registration, "acme", team, previewFile);
  }
  CapturePtr AddCapture(const std::string& fileName) {
    const CapturePtr capture = CreateCapture(fileName);
    History().AddVideoToHistory(capture);
    return capture;
  }
  // Returns the file names of the recordings that the server has registered.
  std::vector<std::string> RegisteredFileNames() const {
    std::vector<std::string> fileNames;
    // Refused requests are skipped, and the order of the requests is kept, so tests can also check
    // the order of registration.
    for (const DemoServer::Request& request : Server.Requests())
      if (request.Target.find("reality-captures") != std::string::npos && request.Status == 200) {
        const JsonDocument registration(request.Body);
        const std::string fileUrl = registration.Root().RequiredMember("FileUrl").AsText();
        // The file's path is URL-encoded inside the address, so its last "/" appears as "%2F". For
        // an address that ends in "%2Fa.mp4" the result is "a.mp4".
        fileNames.push_back(fileUrl.substr(fileUrl.rfind("%2F") + 3));
      }
    return fileNames;
  }
  bool WaitFor(const std::function<bool()>& condition) { return Rig.RunUntil(condition, 30); }
  // This is also true after uploads that failed or were cancelled, so tests must check the state
  // or the registrations as well.
  bool IsUploaderIdle() { return CaptureServices->VideoUploaderHost->AreAllVideosUploaded(); }

  std::optional<RealityCaptureEntryPoint> CaptureServices;
};

TEST_F(UploadTest, DeletesUploadedRecordingsFromPhone) {
  const CapturePtr video = AddCapture("a.mp4"), scan = AddCapture("b.obj"), unsentVideo = AddCapture("c.mp4");
  EXPECT_TRUE(std::filesystem::exists(DataFolder / "videos_history.json"));
  // StartVideoUploading() is called twice for unsentVideo. The second call removes this video from the queue.
  for (const CapturePtr& capture : {video, scan, unsentVideo, unsentVideo}) History().StartVideoUploading(capture);
  ASSERT_TRUE(WaitFor([&] { return IsUploaderIdle(); }));
  EXPECT_THAT(RegisteredFileNames(), ElementsAre("a.mp4", "b.obj"));
  std::vector<std::string> uploadRequests;
  for (const DemoServer::Request& request : Server.Requests())
    if (request.Target.find("/api/media/") != std::string::npos)
      uploadRequests.push_back(request.Target + " " + request.Body);
  ASSERT_EQ(uploadRequests.size(), 2u);
  // CreateCapture() writes "film a.mp4" into this file, which is 5 + 5 = 10 bytes. The body must
  // have the size of the recording, not of its preview.
  EXPECT_NE(uploadRequests[0].find("video/mp4, 10 bytes"), std::string::npos) << uploadRequests[0];
  EXPECT_NE(uploadRequests[1].find("/api/media/DataSourceFile%20"), std::string::npos) << uploadRequests[1];
  EXPECT_THAT(History().GetHistory(), ElementsAre(unsentVideo));
  EXPECT_FALSE(std::filesystem::exists(DataFolder / "a.mp4") || std::filesystem::exists(DataFolder / "a.mp4.png"));
  History().RemoveVideoFromHistory(unsentVideo);
  // Even videos_history.json must be gone once the last recording is removed.
  EXPECT_TRUE(std::filesystem::is_empty(DataFolder));
}

TEST_F(UploadTest, KeepsVideoAfterFailedUpload) {
  const CapturePtr video = AddCapture("a.mp4");
  // The first pass fails while the file is sent, the second when the file is already on the server
  // but its registration is refused. Both must keep the video and let the user start it again from
  // the state Failed.
  for (const char* failingPath : {"/api/media", "reality-captures"}) {
    Server.AddFault({.Path = failingPath, .Status = 500});
    History().StartVideoUploading(video);
    ASSERT_TRUE(WaitFor([&] { return video->UploadingState == Failed; })) << failingPath;
    EXPECT_EQ(Notifications->Types.back(), NotificationType::Error);
    Server.ClearFaults();
  }
  EXPECT_TRUE(std::filesystem::exists(video->FilePath));
  History().StartVideoUploading(video);
  ASSERT_TRUE(WaitFor([&] { return IsUploaderIdle(); }));
  EXPECT_THAT(RegisteredFileNames(), ElementsAre("a.mp4"));
}

// A locked phone closes its connections, so the interrupted upload must be repeated. If the server has refused the
// file, there must be no retry, because it would fail again.
TEST_F(UploadTest, RetriesUploadInterruptedByLockedPhone) {
  for (const bool isFileRefused : {false, true}) {
    const CapturePtr video = AddCapture("a.mp4"), nextVideo = AddCapture("b.mp4");
    // The delay keeps the request open while the phone is locked. The fault applies only once, so
    // a retry would succeed. A refused video that ends as Failed therefore shows that there was no
    // retry.
    Server.AddFault({.Path = "/api/media",
                     .Status = isFileRefused ? 413 : 0,
                     .DelaySeconds = 0.3,
                     .IsResponseCut = !isFileRefused,
                     .Times = 1});
    for (const CapturePtr& capture : {video, nextVideo}) History().StartVideoUploading(capture);
    ASSERT_TRUE(WaitFor([&] { return video->UploadingState == InProgress; }));
    Rig.TheEngine().NotifyPause(true);
    Rig.TheEngine().NotifyPause(false);
    ASSERT_TRUE(WaitFor([&] { return IsUploaderIdle(); }));
    EXPECT_EQ(video->UploadingState, isFileRefused ? Failed : Done);
    EXPECT_EQ(nextVideo->UploadingState, Done);
    // The notifications of both passes are counted together. The repeated upload must add no error
    // and the refused one exactly one, so the expected count is 0 and then 1.
    EXPECT_EQ(std::ranges::count(Notifications->Types, NotificationType::Error), isFileRefused);
  }
}

// The returned URL lacks the part "?uri=" with the URL of the file. Without this part, the office could not find the
// file, so the recording must not be registered.
TEST_F(UploadTest, KeepsVideoIfServerReturnsNoFileUrl) {
  httplib::Server serverWithoutFileUrls;
  // The handler runs on the server's thread while the test reads the count, so the counter is
  // atomic.
  std::atomic<int> registrationCount = 0;
  serverWithoutFileUrls.Post("/api/media/.*", [](const auto&, httplib::Response& response) {
    response.set_content(R"("http://files/a.mp4")", "application/json");
  });
  serverWithoutFileUrls.Post("/api/companies/.*", [&](const auto&, httplib::Response&) { ++registrationCount; });
  // The port is bound before the thread starts, so the address is known here and the uploader can
  // connect even if the thread is not yet listening.
  const std::string serverUrl =
      "http://127.0.0.1:" + std::to_string(serverWithoutFileUrls.bind_to_any_port("127.0.0.1"));
  std::jthread serverThread([&] { serverWithoutFileUrls.listen_after_bind(); });
  // Locals are destroyed in reverse order, so this stops the server before serverThread is joined.
  // Without it the join would wait forever, also when an ASSERT leaves the test early. A
  // shared_ptr calls its deleter even for a null pointer.
  const std::shared_ptr<void> stopServerAtEnd(nullptr, [&](void*) { serverWithoutFileUrls.stop(); });
  AppSettings::Instance().ReplaceBackendServer(serverUrl);
  // The services are created again after the address has changed, so that the uploader works with
  // this server.
  RestartApplication();
  const CapturePtr video = AddCapture("a.mp4");
  History().StartVideoUploading(video);
  ASSERT_TRUE(WaitFor([&] { return video->UploadingState == Failed; }));
  EXPECT_EQ(registrationCount, 0);
  EXPECT_TRUE(std::filesystem::exists(video->FilePath));
}

TEST_F(UploadTest, CancelStopsUploadButNotRegistration) {
  const CapturePtr videoCancelledEarly = AddCapture("a.mp4"), videoCancelledLate = AddCapture("b.mp4");
  // The delay leaves time to cancel while the file is being sent. At this point nothing is
  // registered, so the upload can simply be dropped.
  Server.AddFault({.Path = "/api/media", .DelaySeconds = 0.3, .Times = 1});
  History().StartVideoUploading(videoCancelledEarly);
  ASSERT_TRUE(WaitFor([&] { return videoCancelledEarly->UploadingState == InProgress; }));
  History().CancelVideoUploading(videoCancelledEarly);
  ASSERT_TRUE(WaitFor([&] { return videoCancelledEarly->UploadingState == Canceled; }));
  EXPECT_TRUE(RegisteredFileNames().empty());

  // The registration takes 2 seconds, and the cancellation comes about half a second after the
  // file's upload. It therefore arrives while the server may already be storing the recording.
  Server.AddFault({.Path = "reality-captures", .DelaySeconds = 2, .Times = 1});
  const std::size_t requestCountBefore = Server.Requests().size();
  History().StartVideoUploading(videoCancelledLate);
  // Waits until the file is uploaded, and then for the start of its registration.
  ASSERT_TRUE(WaitFor([&] { return Server.Requests().size() > requestCountBefore; }));
  const auto stopWaitingAt = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
  // Waits in real time but keeps running frames, because the uploader needs them to go on to the
  // registration.
  ASSERT_TRUE(WaitFor([&] { return std::chrono::steady_clock::now() > stopWaitingAt; }));
  History().CancelVideoUploading(videoCancelledLate);
  ASSERT_TRUE(WaitFor([&] { return IsUploaderIdle(); }));
  // The late cancellation has no effect: the recording is registered and leaves the history like
  // any other upload.
  EXPECT_THAT(RegisteredFileNames(), ElementsAre("b.mp4"));
  EXPECT_THAT(History().GetHistory(), ElementsAre(videoCancelledEarly));
}

// If the user selects a team during an upload, the recording is still registered only once, and the other uploads
// continue.
TEST_F(UploadTest, ReselectingTeamDoesNotDuplicateRegistrations) {
  for (const char* delayedPath : {"/api/media", "reality-captures"})
    for (const bool isOtherTeamSelected : {false, true}) {
      const CapturePtr video = AddCapture("a.mp4"), nextVideo = AddCapture("b.mp4");
      // The server keeps the requests of all four passes, so each pass compares with the count at
      // its start.
      const std::size_t registrationCountBefore = RegisteredFileNames().size();
      Server.AddFault({.Path = delayedPath, .DelaySeconds = 0.3, .Times = 1});
      History().StartVideoUploading(video);
      History().StartVideoUploading(nextVideo);
      ASSERT_TRUE(WaitFor([&] { return video->UploadingState == InProgress; }));
      // To reach the registration, the quick file upload must finish first, so this case runs more
      // frames before the team is selected.
      Rig.RunFrames(delayedPath == std::string("reality-captures") ? 8 : 1);
      // Selecting the same team also stops the uploads and restores the history, so it can cause a
      // duplicate just like a change of team.
      SelectTeam(isOtherTeamSelected ? "south" : "north");
      SelectTeam("north");
      ASSERT_TRUE(WaitFor([&] { return IsUploaderIdle(); }));
      // Exactly two more registrations are expected. Three would mean that the interrupted video
      // was sent twice, and one that the rest of the queue was lost.
      EXPECT_EQ(RegisteredFileNames().size(), registrationCountBefore + 2) << delayedPath << isOtherTeamSelected;
      EXPECT_TRUE(std::filesystem::is_empty(DataFolder)) << delayedPath << isOtherTeamSelected;
    }
}

// Several users may share a phone. Their recordings stay queued, and are uploaded when their team is selected again.
TEST_F(UploadTest, ChangingUserOrTeamKeepsQueuedRecordings) {
  const auto userIdentity = Session->GetProperty<IdentityPtr>("IdentityData");
  const auto signOut = [&] {
    Session->SetProperty("IdentityData", IdentityPtr(std::make_shared<IdentityViewModel>()));
  };
  const std::vector<std::pair<const char*, std::function<void()>>> interruptions{
      {"another team", [&] { SelectTeam("south"); }},
      {"signed out", signOut},
      {"sign-in ended by the office", [&] {
         // The refusal is prepared before the tokens expire, so the first attempt to refresh them
         // already fails.
         Server.AddFault({.Path = "refreshaccesstoken", .Status = 403});
         Server.ExpireTokens();
       }}};
  for (const auto& [description, interruptUploads] : interruptions) {
    SCOPED_TRACE(description);
    const CapturePtr video = AddCapture("a.mp4"), nextVideo = AddCapture("b.mp4"), cancelledVideo = AddCapture("c.mp4");
    const std::size_t registrationCountBefore = RegisteredFileNames().size();
    // One delay is for cancelledVideo and the other for video, so each can be caught in the state
    // InProgress.
    Server.AddFault({.Path = "/api/media", .DelaySeconds = 0.3, .Times = 2});
    History().StartVideoUploading(cancelledVideo);
    ASSERT_TRUE(WaitFor([&] { return cancelledVideo->UploadingState == InProgress; }));
    History().CancelVideoUploading(cancelledVideo);
    for (const CapturePtr& capture : {video, nextVideo}) History().StartVideoUploading(capture);
    ASSERT_TRUE(WaitFor([&] { return video->UploadingState == InProgress; }));
    interruptUploads();
    // This is much longer than the delay of 0.3 seconds, so an upload that wrongly went on would
    // have ended by now. Both recordings must wait as Queued and not become Failed, because the
    // user did nothing wrong.
    Rig.Wait(3);
    EXPECT_EQ(video->UploadingState, Queued);
    EXPECT_EQ(nextVideo->UploadingState, Queued);
    // The faults must be gone before the user returns, or they could also hit the resumed uploads.
    // The identity is restored before the team is selected, because the selection resumes the
    // queue.
    Server.ClearFaults();
    Session->SetProperty("RefusedIdentity", IdentityPtr());
    Session->SetProperty("IdentityData", userIdentity);
    SelectTeam("north");
    ASSERT_TRUE(WaitFor([&] { return IsUploaderIdle(); }));
    EXPECT_EQ(RegisteredFileNames().size(), registrationCountBefore + 2);
    // Restoring the history resumes only the two queued videos. The cancelled one keeps its state,
    // and is removed so that the next pass starts with an empty list.
    EXPECT_THAT(History().GetHistory(), ElementsAre(cancelledVideo));
    EXPECT_EQ(cancelledVideo->UploadingState, Canceled);
    History().RemoveVideoFromHistory(cancelledVideo);
  }
}

// If the server may already have a recording, only the user can send it again. Selecting a team must not restart the
// upload.
TEST_F(UploadTest, ChangingTeamDoesNotResendPossiblyStoredVideo) {
  const CapturePtr video = AddCapture("a.mp4");
  // Marks the video as if an earlier attempt had ended with an unknown outcome. The user's own
  // start is still accepted.
  video->MayBeOnServer = true;
  Server.AddFault({.Path = "/api/media", .DelaySeconds = 0.3, .Times = 1});
  History().StartVideoUploading(video);
  ASSERT_TRUE(WaitFor([&] { return video->UploadingState == InProgress; }));
  for (const char* team : {"south", "north"}) {
    SelectTeam(team);
    ASSERT_TRUE(WaitFor([&] { return IsUploaderIdle(); }));
  }
  // An ordinary video would be Queued again after the interruption. This one must become Failed,
  // and returning to its team must not start it.
  EXPECT_EQ(video->UploadingState, Failed);
  EXPECT_TRUE(RegisteredFileNames().empty());
}

// Also checks that an unreadable list of recordings is kept as a file with the extension ".broken".
TEST_F(UploadTest, ContinuesInterruptedUploadsAfterRestart) {
  const std::vector captures{CreateCapture("a.mp4"), CreateCapture("b.mp4"), CreateCapture("c.mp4"),
                             CreateCapture("d.mp4", "south")};
  // In order, a.mp4 was waiting, b.mp4 was never started, c.mp4 was being sent, and d.mp4 was
  // waiting for another team.
  const std::array savedStates{Queued, None, InProgress, Queued};
  for (std::size_t i = 0; i < captures.size(); ++i) {
    captures[i]->UploadingState = savedStates[i];
    // Writes directly to the storage, so that the uploader sees these recordings only after the
    // restart.
    CaptureServices->VideosUploadStorage->AddToStorage(captures[i]);
  }
  RestartApplication();
  SelectTeam("north");
  ASSERT_TRUE(WaitFor([&] { return IsUploaderIdle(); }));
  // The interrupted c.mp4 comes before the waiting a.mp4. Only b.mp4 is left in this team's
  // history, since it was never started and d.mp4 belongs to "south".
  EXPECT_THAT(RegisteredFileNames(), ElementsAre("c.mp4", "a.mp4"));
  EXPECT_EQ(History().GetHistory().size(), 1u);
  // The recording of the other team must stay queued.
  EXPECT_EQ(CaptureServices->VideosUploadStorage->GetDataFromStorage().back()->UploadingState, Queued);

  // This JSON ends in the middle of an object, as after an interrupted write. The restart must
  // begin an empty list and keep the old text unchanged.
  ReplaceFile(DataFolder / "videos_history.json", "[{\"Id\":");
  RestartApplication();
  EXPECT_TRUE(CaptureServices->VideosUploadStorage->IsStorageNullOrEmpty());
  EXPECT_EQ(ReadFile(DataFolder / "videos_history.json.broken"), "[{\"Id\":");
}

// The list still has the former folder of the videos. Unlisted files must stay if there is an unreadable list, because
// that list may contain them.
TEST_F(UploadTest, FindsMovedVideosAndDeletesUnlistedFiles) {
  const CapturePtr video = CreateCapture("film_a.mp4");
  // Only the listed paths are wrong, because CreateCapture() has put both files into the present
  // data folder. The restart has to find them there by their names.
  video->FilePath = "/former/data/film_a.mp4";
  video->PreviewPath = "/former/data/film_a.mp4.png";
  CaptureServices->VideosUploadStorage->AddToStorage(video);
  const auto isInDataFolder = [&](const char* fileName) { return std::filesystem::exists(DataFolder / fileName); };
  // The first three names look like leftovers of recordings and may be deleted. The file
  // options.json belongs to something else and must survive each cleanup.
  const auto createUnlistedFiles = [&] {
    for (const char* fileName : {"film_cut-off.mp4", "preview_cut-off.png", "preview_half.png.new", "options.json"})
      ReplaceFile(DataFolder / fileName, "x");
  };
  ReplaceFile(DataFolder / "videos_history.json.broken", "x");
  createUnlistedFiles();
  RestartApplication();
  EXPECT_TRUE(isInDataFolder("film_cut-off.mp4") && isInDataFolder("preview_cut-off.png"));
  // Without the broken list, the files that the current list does not name can be deleted at the
  // next start. The film listed under its former folder must count as listed.
  std::filesystem::remove(DataFolder / "videos_history.json.broken");
  RestartApplication();
  EXPECT_FALSE(isInDataFolder("film_cut-off.mp4") || isInDataFolder("preview_cut-off.png") ||
               isInDataFolder("preview_half.png.new"));
  EXPECT_TRUE(isInDataFolder("options.json") && isInDataFolder("film_a.mp4") && isInDataFolder("film_a.mp4.png"));

  for (const char* team : {"south", "north"}) SelectTeam(team);
  // The history was restored twice since the restart, but the message must not be repeated.
  EXPECT_THAT(Notifications->Types, ElementsAre(NotificationType::Error)) << "one message about the lost video";
  History().StartVideoUploading(History().GetHistory().front());
  ASSERT_TRUE(WaitFor([&] { return IsUploaderIdle(); }));
  EXPECT_THAT(RegisteredFileNames(), ElementsAre("film_a.mp4"));
  EXPECT_FALSE(isInDataFolder("film_a.mp4") || isInDataFolder("film_a.mp4.png"));

  // Here the list turns out to be unreadable during the start itself, so the cleanup of that same
  // start must already spare the unlisted files.
  ReplaceFile(DataFolder / "videos_history.json", "[{");
  createUnlistedFiles();
  RestartApplication();
  EXPECT_TRUE(isInDataFolder("film_cut-off.mp4"));
}

// The server's response is lost, or a gateway returns an error, so the recording may be stored already. It must not be
// sent again when the user selects the team or locks the phone.
TEST_F(UploadTest, DoesNotResendAfterUnknownOutcome) {
  for (const int gatewayStatus : {0, 504}) {
    SCOPED_TRACE(gatewayStatus);
    // Each pass has its own file name, so its registrations can be counted separately from those
    // of the other pass.
    const std::string fileName = Format("{0}.mp4", gatewayStatus);
    const CapturePtr video = AddCapture(fileName);
    Server.AddFault(
        {.Path = "reality-captures", .Status = gatewayStatus, .DelaySeconds = 0.3, .IsResponseLost = true, .Times = 1});
    History().StartVideoUploading(video);
    // The interruptions below must come after the registration has begun. Before that, the upload
    // could be repeated without a duplicate.
    ASSERT_TRUE(WaitFor([&] { return video->IsBeingRegistered; }));
    SelectTeam("north");
    for (const bool isPaused : {true, false}) Rig.TheEngine().NotifyPause(isPaused);
    ASSERT_TRUE(WaitFor([&] { return IsUploaderIdle(); }));
    ASSERT_EQ(video->UploadingState, Failed);
    RestartApplication();
    SelectTeam("north");
    Rig.Wait(1);
    // The restart has loaded new objects from the saved list, so the former pointer no longer
    // shows the current state. The recording of this pass was added last, after the one that
    // failed in the first pass.
    const CapturePtr storedCapture = History().GetHistory().back();
    EXPECT_EQ(storedCapture->UploadingState, Failed);
    EXPECT_TRUE(storedCapture->MayBeOnServer);
    // The server did register the recording although the phone got no usable answer. A count of 2
    // would mean that it was sent again.
    EXPECT_EQ(std::ranges::count(RegisteredFileNames(), fileName), 1);
    EXPECT_TRUE(std::filesystem::exists(storedCapture->FilePath));
  }
}

TEST_F(UploadTest, RetriesSavingRecordingList) {
  const std::filesystem::path listFile = DataFolder / "videos_history.json",
                              temporaryFile = DataFolder / "videos_history.json.new";
  const auto blockSavingList = [&] {  // makes saving the list fail, as on a full disk
    // A folder that is not empty takes the place of the temporary file, so the file cannot be
    // opened, nor the folder removed by a plain delete.
    std::filesystem::create_directory(temporaryFile);
    ReplaceFile(temporaryFile / "x", "x");
  };
  blockSavingList();
  const CapturePtr video = AddCapture("a.mp4");
  EXPECT_FALSE(std::filesystem::exists(listFile));
  Rig.Wait(30);
  // Saving is tried again during this wait, but the user must be told only once.
  EXPECT_EQ(Notifications->Types, std::vector{NotificationType::Error});
  std::filesystem::remove_all(temporaryFile);
  // No user action follows the removal of the obstacle, so the list can appear only through a
  // repeated attempt.
  EXPECT_TRUE(Rig.RunUntil([&] { return std::filesystem::exists(listFile); }, 6));
  for (const char* fileName : {"b.mp4", "c.mp4", "d.mp4"}) AddCapture(fileName);
  blockSavingList();
  Rig.ClearLog();
  for (const CapturePtr& capture : History().GetHistory()) History().StartVideoUploading(capture);
  // Saving is blocked, so a save inside StartVideoUploading() would fail and be logged. An empty
  // log shows that the four starts did not each write the list.
  EXPECT_TRUE(Rig.Log().empty()) << "the list was saved at once, not in the next frame";
  std::filesystem::remove_all(temporaryFile);
  ASSERT_TRUE(WaitFor([&] { return IsUploaderIdle(); }));
  EXPECT_EQ(RegisteredFileNames().size(), 4u);
}

// The videos must stay on the phone, because the unreadable list may contain them.
TEST_F(UploadTest, StartsNewListIfListIsUnreadable) {
  const std::filesystem::path listFile = DataFolder / "videos_history.json";
  // In the second pass the unreadable list of the first pass has already been set aside, so the
  // same must also work when there is one from before.
  for (const char* fileName : {"film_a.mp4", "film_b.mp4"}) {
    // A folder with a file inside cannot be read as a list or overwritten by one. It must be moved
    // out of the way before AddCapture() can save a new list.
    std::filesystem::create_directory(listFile);
    ReplaceFile(listFile / "inside", "x");
    ReplaceFile(DataFolder / fileName, "film");
    RestartApplication();
    EXPECT_TRUE(std::filesystem::exists(DataFolder / fileName));
    AddCapture("c.mp4");
    EXPECT_TRUE(std::filesystem::is_regular_file(listFile));
    std::filesystem::remove(listFile);
  }
}

TEST_F(UploadTest, DoesNotResendAfterRestartDuringRegistration) {
  const CapturePtr video = AddCapture("a.mp4");
  // The delay is far longer than the limit of WaitFor(), so the registration cannot end before the
  // restart.
  Server.AddFault({.Path = "reality-captures", .DelaySeconds = 600, .Times = 1});
  History().StartVideoUploading(video);
  // A delayed request shows that the registration has reached the server, which a state on the
  // phone could not prove.
  ASSERT_TRUE(WaitFor([&] { return Server.DelayedRequestCount() == 1; }));
  RestartApplication();  // during the registration
  // Without the fault, a repeated registration would be answered quickly and the recording would
  // leave the history, so the checks below would notice it.
  Server.ClearFaults();
  SelectTeam("north");
  Rig.Wait(1);
  EXPECT_TRUE(IsUploaderIdle());
  ASSERT_EQ(History().GetHistory().size(), 1u);
  // The restart keeps only what is on disk. The saved list must therefore already say that
  // registration had begun, or the video would be resumed like the interrupted c.mp4 in
  // ContinuesInterruptedUploadsAfterRestart.
  EXPECT_EQ(History().GetHistory().front()->UploadingState, Failed);
}

}  // namespace
}  // namespace plom
