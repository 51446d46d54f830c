/*
 * Drives the note screen through a fake phone and a demo server, and checks which files and JSON
 * notes the server receives. The fixture installs the fakes, opens the screen and waits until its
 * camera is ready. Its helpers press a button and then run frames until the expected state is
 * reached, so each test reads as a series of user steps. Sending closes the screen, which empties
 * the Note reference, so tests that send several notes in a loop must open it again. Positions and
 * headings come from the main camera, and the scene's origin is at latitude 51.5.
 */
#include "Camera.h"
#include "LoaderController.h"
#include "Localisation.h"
#include "OrganisationTest.h"
#include "PermissionScreenController.h"
#include "PositionAccuracyManager.h"
#include "ReportCreationController.h"
#include "TestAr.h"
#include "TestMicrophone.h"
#include "TestNotificationManager.h"
#include "TestReceiver.h"
#include "TestRoot.h"
#include "TrackingWatch.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using enum ReportState;

// A cursor that hits nothing. HitInfo() returns a reference, so the empty hit must be a member
// that lives as long as the cursor.
struct Cursor : Component, ICursorState {
  Vector3 GetFocusPoint() const override { return Vector3(0); }
  Ref<SceneObject> HitObject() const override { return {}; }
  const RayHit& HitInfo() const override { return _noHit; }
  bool IsGazingAtObject() const override { return false; }
  RayHit _noHit;
};
// A recorder whose videos are complete only when the test calls FinishNow().
struct DelayedRecorder : TestVideoRecorder {
  // Is empty until Finish() was called, and calling it then would throw std::bad_function_call.
  // Each further Finish() replaces it, so a test must call it before it stops the next video.
  std::function<void()> FinishNow;
  void Finish(std::function<void(const std::string& failure)> onDone) override {
    FinishNow = [this, onDone = std::move(onDone)] { TestVideoRecorder::Finish(onDone); };
  }
};

// A recorder that throws as soon as a video is started, so no recording ever begins.
struct FailingRecorder : TestVideoRecorder {
  void Start(const std::filesystem::path&, const VideoFormat&) override {
    throw std::runtime_error("The disk is full.");
  }
};

// Most helpers contain fatal assertions. Such an assertion leaves only the helper and not the test
// that called it, so the test goes on after a failure in a helper.
class NoteTest : public OrganisationTest {
 protected:
  // The body runs after the member initialisers, so the test microphone is already installed when
  // the note screen is opened at the end.
  explicit NoteTest(double maxClockPauseSeconds = TestRig::MAX_CLOCK_PAUSE_SECONDS)
      : OrganisationTest(maxClockPauseSeconds) {
    LoadLocalisation(ResourceFolder() / "Localisation");
    CurrentPhone().Ar = std::make_shared<TestAr>();
    const auto camera = SceneObject::Create("Camera");
    camera->SetTag("MainCamera");
    camera->Add<Camera>();
    // Tests that don't turn the camera expect this heading of 90 degrees as the note's azimuth.
    camera->SetEuler({0, 90, 0});
    SceneObject& hostObject = RoutineHost->Object();
    hostObject.Add<DisplayOrientation>();
    hostObject.Add<TrackingWatch>();
    Notifications = &hostObject.Add<TestNotificationManager>();
    auto& locationManager = hostObject.Add<UserLocationManager>();
    locationManager.Init(&hostObject.Add<TestRoot>());
    // Places the scene's origin at this latitude, longitude and altitude. A camera at z = 12 is
    // then 12 m north of latitude 51.5, which is how the tests calculate the expected positions.
    locationManager.UpdateOriginLocation({51.5, -0.125, 46});
    Loader = &SceneObject::Create("GlobalLoaderPlaceholder")->Add<LoaderController>();
    // ASSERT_TRUE can't be used directly in a constructor, because it returns from the function,
    // but it can be used in a void method that the constructor calls.
    OpenNoteScreen();
  }
  // Can be called again once the previous note is closed. It returns when the camera screen is
  // visible, which the other helpers need as their starting point.
  void OpenNoteScreen() {
    Note = &OpenScreen<ReportCreationController>(&BuildReportCreation, "Note");
    // The test has to destroy the screen itself when the note is sent or discarded.
    // WaitUntilClosed() relies on this, because it waits until Note is empty.
    Note->ReportingFinished.AddListener(&*RoutineHost, [this] { Destroy(Ref<SceneObject>(&Note->Object())); });
    // The host object outlives the note screens, so a reopened screen uses the cursor that was
    // added for the first one.
    Note->Init(&RoutineHost->Object().GetOrAdd<Cursor>());
    ASSERT_TRUE(WaitForState(CapturingPhoto));
  }
  bool WaitForState(ReportState state, double seconds = 5) {
    // Note is checked first, because the screen can be destroyed while frames are running, and the
    // other two conditions access it.
    return Rig.RunUntil([&] { return Note && Note->State() == state && IsScreenVisible(state); }, seconds);
  }
  // Checks the screens for photos and videos, because they appear some frames after their state has started.
  bool IsScreenVisible(ReportState state) const {
    if (state == CapturingPhoto) return Note->CapturingScreen->IsActive();
    if (state == VideoRecording) return Note->VideoRecordingScreen->IsActive();
    return true;
  }
  bool WaitUntilClosed() {
    return Rig.RunUntil([&] { return !Note; }, 5);
  }
  // Needs the camera screen. When it returns, the photo is part of the note and the note can be
  // edited or sent.
  void TakePhoto() {
    Note->MakePhotoButtonPressed();
    ASSERT_TRUE(WaitForState(ReportEditing));
  }
  // Counts the given seconds from the moment when the recording screen is visible, so the video is
  // about as long as this.
  void StartVideo(double seconds) {
    Note->RecordVideoButtonPressed();
    ASSERT_TRUE(WaitForState(VideoRecording));
    Wait(seconds);
  }
  void TakePhotoOrVideo(bool isVideo) {
    if (!isVideo) return TakePhoto();
    StartVideo(0.4);
    Note->StopVideoRecordingButtonPressed();
    ASSERT_TRUE(WaitForState(ReportEditing));
  }
  // Opens the camera for a replacement. The present photo or video stays in the note, so
  // CancelButtonPressed() can return to it.
  void RequestRetake(bool isVideo) {
    isVideo ? Note->RetakeVideoRequested() : Note->RetakePhotoRequested();
    ASSERT_TRUE(WaitForState(CapturingPhoto));
  }
  // Tries to record a video while the camera screen is open, and checks that the camera screen is
  // there again afterwards.
  void StartVideoWithError() {
    CurrentPhone().VideoRecorder = std::make_shared<FailingRecorder>();
    Note->RecordVideoButtonPressed();
    // The state is CapturingPhoto before the button is pressed, so without this pause
    // WaitForState() could succeed before the error has occurred.
    Wait(0.5);
    ASSERT_TRUE(WaitForState(CapturingPhoto));
    // Puts back the fixture's own recorder, so that later videos work.
    CurrentPhone().VideoRecorder = Phone.VideoRecorder;
  }
  // Moves the camera to a point the given metres north of the origin and turns it to a heading in
  // degrees. Two frames then run, so that components which read the camera in their updates notice
  // the new pose.
  void WalkAndTurn(float north, float heading) {
    SceneObject& camera = Camera::Main()->Object();
    camera.SetPosition({0, 0, north});
    camera.SetEuler({0, heading, 0});
    Rig.RunFrames(2);
  }
  void StartVoiceRecording(double seconds) {
    Note->RecordButtonPressed();
    // Recording doesn't have to start at once, so the seconds are counted only from when the
    // screen reports that it is recording.
    ASSERT_TRUE(Rig.RunUntil([&] { return Note->RecordScreen->IsRecording(); }, 5));
    Wait(seconds);
  }
  // Searches by the exact caption that is shown, so it depends on the language loaded in the
  // constructor. The test fails if no button has this caption.
  void ClickDialogButton(const char* caption) {
    for (const SceneObject* button : Note->Dialog->HorizontalLayout->FindChild("Container")->Children())
      if (button->GetInChildren<TextGraphic>()->Text() == caption) return button->Get<Button>()->Click();
    FAIL() << "There is no button " << caption;
  }
  // Counts the videos on the phone's disk, whether or not they belong to the current note. Tests
  // use this to find files that were left behind.
  std::size_t VideoFileCount() const {
    std::size_t count = 0;
    for (const auto& file : std::filesystem::directory_iterator(Phone.System->Folder.Path))
      count += file.path().extension() == ".mp4";
    return count;
  }
  // Returns the uploaded files and the notes that the server has accepted, the oldest first. A note is its JSON text.
  std::vector<std::string> ReceivedFilesAndNotes() const {
    std::vector<std::string> filesAndNotes;
    for (const DemoServer::Request& request : Server.Requests()) {
      // Skips failed requests. A test that also needs the refused notes must read
      // Server.Requests() itself.
      if (request.Status != 200) continue;
      if (request.Target.starts_with("/api/media/"))
        filesAndNotes.push_back(request.Target.substr(11, request.Target.find('?') - 11) + " " + request.Body);
      // The path "/api/media/" has 11 characters. For "/api/media/abc?x=1" the question mark is at
      // 14, so 14 - 11 = 3 characters are taken, and the entry starts with "abc ". Without a
      // question mark the whole rest of the target is taken.
      if (request.Target.find("/api/reports") == 0) filesAndNotes.push_back(request.Body);
    }
    return filesAndNotes;
  }

  // Is initialised before the constructor's body, and so before the first note screen exists.
  const std::shared_ptr<TestMicrophone> Microphone = TestMicrophone::Install();
  Ref<TestNotificationManager> Notifications;
  Ref<LoaderController> Loader;
  // Becomes empty when the screen is destroyed, so it must be checked before use in a loop that
  // sends notes.
  Ref<ReportCreationController> Note;
};

// Follows a complete note from the camera to the server. The orientation must be locked while the
// camera is open and released once the photo is there.
TEST_F(NoteTest, SendsPhotoCommentVoiceMessageAndLink) {
  EXPECT_TRUE(Phone.Screen->IsOrientationLocked);
  TakePhoto();
  Note->RetakePhotoRequested();
  ASSERT_TRUE(WaitForState(CapturingPhoto));
  TakePhoto();  // replaces the first photo
  EXPECT_FALSE(Phone.Screen->IsOrientationLocked);
  Note->CommentScreen->TextNoteInputField->SetText("Leak at the joint");
  StartVoiceRecording(2.5);
  Note->StopButtonPressed();
  ASSERT_TRUE(WaitForState(ReportEditing));
  Note->LinkReportButtonClicked();
  ASSERT_TRUE(WaitForState(LinkingReport));
  // Stands for the object that the user would pick on the map. Only its Id is checked in the sent
  // note.
  const auto valvePlacemark = std::make_shared<PlacemarkBaseDataViewModel>();
  valvePlacemark->Id = "valve-7";
  valvePlacemark->DataSourceSlug = "water";
  Note->ObjectSelected(valvePlacemark);
  ASSERT_TRUE(WaitForState(ReportEditing));
  Note->SubmitButtonPressed();
  ASSERT_TRUE(WaitUntilClosed());

  const std::vector<std::string> filesAndNotes = ReceivedFilesAndNotes();
  // Expects the photo, the voice message and the note, in this order. A fourth entry would mean
  // that the replaced photo was uploaded too.
  ASSERT_EQ(filesAndNotes.size(), 3u);
  EXPECT_THAT(filesAndNotes[0], HasSubstr("ReportsImage"));
  EXPECT_THAT(filesAndNotes[0], HasSubstr("_n.jpg"));
  EXPECT_THAT(filesAndNotes[1], HasSubstr("NotesAudio"));
  EXPECT_THAT(filesAndNotes[1], HasSubstr("audio/vnd.wave"));
  // The files are uploaded first, because the note refers to them, so the note is the last entry.
  const JsonDocument sentNote(filesAndNotes[2]);
  const auto noteFieldText = [&](const char* name) {
    return std::string(sentNote.Root().RequiredMember(name).AsText());
  };
  EXPECT_EQ(noteFieldText("Latitude"), "51.5");
  EXPECT_EQ(noteFieldText("TextMessage"), "Leak at the joint");
  EXPECT_EQ(noteFieldText("ObjectId"), "valve-7");
  EXPECT_EQ(noteFieldText("VideoRecord"), "");
  EXPECT_THAT(noteFieldText("Screenshot"), HasSubstr("/files/"));
  EXPECT_THAT(noteFieldText("AudioMessage"), HasSubstr("CapturedSound"));
  EXPECT_NEAR(sentNote.Root().RequiredMember("Azimuth").As<double>(), 90, 0.01);
  EXPECT_THAT(Notifications->Texts, ElementsAre("The note was sent."));
  EXPECT_FALSE(Loader->IsShown());
}

// A note must have the pose at which the photo was taken or the video was started. Moving during
// the video or before sending must not change it.
TEST_F(NoteTest, SendsPositionAndHeadingOfPhotoOrVideo) {
  for (const bool isVideo : {false, true}) {
    if (!Note) OpenNoteScreen();
    WalkAndTurn(12, 30);
    if (isVideo) {
      StartVideo(0.4);
      // This pose, and the one set before sending, differ from the first pose in both values, so
      // the checks fail if the note uses a later one.
      WalkAndTurn(15, 60);
      Note->StopVideoRecordingButtonPressed();
      ASSERT_TRUE(WaitForState(ReportEditing));
    } else {
      TakePhoto();
    }
    WalkAndTurn(0, 200);
    Note->SubmitButtonPressed();
    ASSERT_TRUE(WaitUntilClosed());
    const JsonDocument sentNote(ReceivedFilesAndNotes().back());
    // Converts the latitude back to metres with 111250 m per degree. For 12 m north the latitude
    // is about 51.500108, and the result must be within 0.1 m of 12.
    EXPECT_NEAR((ParseDouble(sentNote.Root().RequiredMember("Latitude").AsText()).value() - 51.5) * 111250, 12, 0.1)
        << isVideo;
    EXPECT_NEAR(sentNote.Root().RequiredMember("Azimuth").As<double>(), 30, 0.01) << isVideo;
  }
}

// Runs each event for a photo and for a video, which makes eight notes. After the retake is
// cancelled, the first photo or video must be sent with its own position and heading.
TEST_F(NoteTest, CancelledRetakeKeepsPhotoOrVideo) {
  // The cases capture this by reference, so the last case can check that its failed attempt has
  // added no note to those sent before.
  int sentNoteCount = 0;
  const struct {
    const char* Description;
    std::function<void()> EventDuringRetake;  // happens while the user takes a new photo or video
  } cases[]{{"no event", [] {}},
            {"a call", [&] { Engine::Current().NotifyPause(true), Engine::Current().NotifyPause(false); }},
            {"a video cannot start", [&] { StartVideoWithError(); }},
            {"a video cannot be finished", [&] {
               // Lets the video start normally and fail only when it is finished, unlike the case
               // before it.
               Phone.VideoRecorder->Failure = "The disk is full.";
               StartVideo(0.4);
               Note->StopVideoRecordingButtonPressed();
               Note->SubmitButtonPressed();  // the user tries to send the note with the new video
               Wait(0.5);
               ASSERT_TRUE(WaitForState(CapturingPhoto));
               EXPECT_EQ(RequestCount("/api/reports"), sentNoteCount);
               // The recorder is shared by all passes, so the failure must not stay set for the
               // next video.
               Phone.VideoRecorder->Failure.clear();
             }}};
  for (const bool isVideo : {false, true})
    for (const auto& [description, eventDuringRetake] : cases) {
      SCOPED_TRACE(Format("{0} {1}", isVideo, description));
      if (!Note) OpenNoteScreen();
      WalkAndTurn(12, 30);
      TakePhotoOrVideo(isVideo);
      Rig.RunFrames(2);
      // The lock can differ between photos and videos, so it is compared with its own earlier
      // value and not with a fixed one.
      const bool wasOrientationLocked = Phone.Screen->IsOrientationLocked;
      RequestRetake(isVideo);
      // The user is elsewhere during the retake. If the cancelled retake replaced the stored pose,
      // the note would contain 20 m and 90 degrees instead of 12 m and 30 degrees.
      WalkAndTurn(20, 90);
      eventDuringRetake();
      Note->CancelButtonPressed();
      ASSERT_TRUE(WaitForState(ReportEditing));
      EXPECT_TRUE((isVideo ? Note->VideoPreviewPanel : Note->PhotoPreviewPanel)->IsActive());
      EXPECT_EQ(Phone.Screen->IsOrientationLocked, wasOrientationLocked);
      Note->SubmitButtonPressed();
      ASSERT_TRUE(WaitUntilClosed());
      const JsonDocument sentNote(ReceivedFilesAndNotes().back());
      const auto noteFieldText = [&](const char* name) {
        return std::string(sentNote.Root().RequiredMember(name).AsText());
      };
      ++sentNoteCount;
      // Exactly one of the two fields must be filled: the screenshot for a photo, or the video
      // record for a video.
      EXPECT_EQ(noteFieldText("Screenshot").empty(), isVideo);
      EXPECT_EQ(noteFieldText("VideoRecord").empty(), !isVideo);
      EXPECT_NEAR((ParseDouble(noteFieldText("Latitude")).value() - 51.5) * 111250, 12, 0.1);
      EXPECT_NEAR(sentNote.Root().RequiredMember("Azimuth").As<double>(), 30, 0.01);
      // Neither the sent video nor one from an abandoned retake may stay on the disk.
      EXPECT_EQ(VideoFileCount(), 0u);
    }
}

// After unlocking, the scene may still be at the previous site for some seconds. Notes then need the GNSS position.
TEST_F(NoteTest, UsesGnssPositionIfSceneIsUncertain) {
  SceneObject& hostObject = RoutineHost->Object();
  hostObject.Add<PhoneLocator>();
  auto& gnssReceiver = hostObject.Add<TestReceiver>();
  auto& accuracyManager = hostObject.Add<PositionAccuracyManager>();
  accuracyManager.SetEnabled(false);  // only this test decides if the scene is reliable
  // NO_FIX is an ordinary distance of 0 m with a special meaning, so a valid fix exactly at the
  // origin can't be described in the cases.
  constexpr double METRES_PER_DEGREE = 111250, NO_FIX = 0;
  const auto createFixAt = [](double north) {
    GnssMetaInfo fixInformation;
    fixInformation.IsValid = north != NO_FIX;
    fixInformation.HorizontalAccuracy = 4;
    return GnssData(51.5 + north / METRES_PER_DEGREE, -0.125, {}, fixInformation);
  };
  // In the third case the only fix is 250 m north, but the user has walked 10 m north since the
  // photo, so the photo was taken at 250 - 10 = 240 m. In the last case the tracking origin has
  // changed, so this walk can't be subtracted, and the scene's position of 0 m is expected.
  const struct {
    const char* Description;
    bool IsSceneUncertain;
    double GnssNorthAtPhoto, GnssNorthAtSending;
    bool IsTrackingOriginChanged;
    double ExpectedMetresNorth;
  } cases[]{{"the scene is reliable", false, 250, 250, false, 0},
            {"GNSS has a fix at the photo", true, 250, 400, false, 250},
            {"GNSS has a fix only later", true, NO_FIX, 250, false, 240},
            {"GNSS has a fix only after a drive", true, NO_FIX, 250, true, 0}};
  for (const auto& [description, isSceneUncertain, gnssNorthAtPhoto, gnssNorthAtSending, isTrackingOriginChanged,
                    expectedMetresNorth] : cases) {
    if (!Note) OpenNoteScreen();
    Camera::Main()->Object().SetPosition({0, 0, 0});
    // Removes the uncertainty that the previous case may have left, before the current case sets
    // its own.
    accuracyManager.MarkSceneReliable();
    if (isSceneUncertain) accuracyManager.MarkPositionUncertain();
    gnssReceiver.Fix = createFixAt(gnssNorthAtPhoto);
    TakePhoto();
    Camera::Main()->Object().SetPosition({0, 0, 10});  // the user walks on while typing
    if (isTrackingOriginChanged) CurrentPhone().Ar->OriginChanged.Invoke();
    gnssReceiver.Fix = createFixAt(gnssNorthAtSending);
    Wait(15);  // waits until GNSS has started
    Note->SubmitButtonPressed();
    ASSERT_TRUE(WaitUntilClosed());
    const JsonDocument sentNote(ReceivedFilesAndNotes().back());
    const double latitude = ParseDouble(sentNote.Root().RequiredMember("Latitude").AsText()).value();
    EXPECT_NEAR((latitude - 51.5) * METRES_PER_DEGREE, expectedMetresNorth, 0.1) << description;
  }
}

// When the photo is taken, the fix is inaccurate (60 m), the compass does not work, and the scene's heading is wrong by
// 40 degrees. Better values arrive before the note is sent.
TEST_F(NoteTest, CorrectsPositionAndHeadingBeforeSending) {
  SceneObject& hostObject = RoutineHost->Object();
  hostObject.Add<PhoneLocator>();
  auto& gnssReceiver = hostObject.Add<TestReceiver>();
  auto& compass = hostObject.Add<TestCompass>();
  auto& accuracyManager = hostObject.Add<PositionAccuracyManager>();
  accuracyManager.SetEnabled(false);  // only this test decides if the scene is reliable
  constexpr double METRES_PER_DEGREE = 111250;
  const auto setGnssFix = [&](double north, double accuracy) {
    gnssReceiver.Fix =
        GnssData(51.5 + north / METRES_PER_DEGREE, -0.125, {}, {.IsValid = true, .HorizontalAccuracy = accuracy});
  };
  for (const bool isSceneReliable : {false, true}) {
    if (!Note) OpenNoteScreen();
    accuracyManager.MarkSceneReliable();
    // The scene is made reliable first, so that each pass begins its uncertain period anew, before
    // the photo is taken.
    accuracyManager.MarkSceneUncertain();
    compass.IsRunning = false;
    setGnssFix(545, 60);
    Camera::Main()->Object().SetEuler({0, 30, 0});
    TakePhoto();
    Camera::Main()->Object().SetEuler({0, 200, 0});  // the user turns after the photo
    // The retake and the failed video must not discard what is needed to correct the first photo.
    RequestRetake(false);
    StartVideoWithError();
    Note->CancelButtonPressed();
    ASSERT_TRUE(WaitForState(ReportEditing));
    compass.IsRunning = true;
    // The compass shows 240 degrees while the scene's heading is 200, so the scene is wrong by 40
    // degrees. The photo's heading of 30 degrees is thus corrected to 70.
    compass.Heading = 240;
    setGnssFix(500, 4);
    Wait(15);
    if (isSceneReliable) accuracyManager.MarkSceneReliable();
    Wait(0.3);
    Note->SubmitButtonPressed();
    ASSERT_TRUE(WaitUntilClosed());
    const JsonDocument sentNote(ReceivedFilesAndNotes().back());
    const double latitude = ParseDouble(sentNote.Root().RequiredMember("Latitude").AsText()).value();
    // If the scene has become reliable, its own values are expected: 0 m and 30 degrees. Otherwise
    // the later fix of 500 m replaces the inaccurate one of 545 m.
    EXPECT_NEAR((latitude - 51.5) * METRES_PER_DEGREE, isSceneReliable ? 0 : 500, 0.1);
    EXPECT_NEAR(sentNote.Root().RequiredMember("Azimuth").As<double>(), isSceneReliable ? 30 : 70, 0.01);
  }
}

// Each way to stop a video must lead to the editing screen with a playable preview and a single
// file on the disk.
TEST_F(NoteTest, TimeLimitOrLeavingAppStopsVideo) {
  // A limit of 1 s keeps the test short. The last case records for 0.4 s and waits for another
  // second, so it passes the limit without pressing a button.
  const float originalMaxLength = std::exchange(AppSettings::Instance().VideoRecordingMaxLength, 1.0f);
  const std::vector<std::pair<const char*, std::function<void()>>> stopCauses{
      {"button", [&] { Note->StopVideoRecordingButtonPressed(); }},
      {"pause", [&] { Note->OnPause(true); }},
      {"maximum length", [&] { Rig.Wait(1); }}};
  for (const auto& [stopCause, stopVideo] : stopCauses) {
    // The conversion to std::string makes this compare the texts and not the pointers.
    const bool isStoppedAtMaxLength = stopCause == std::string("maximum length");
    StartVideo(0.4);
    stopVideo();
    ASSERT_TRUE(WaitForState(ReportEditing)) << stopCause;
    // The time of the last frame shows when the recording really ended: near 1 s at the limit, and
    // near 0.4 s in the other cases.
    EXPECT_NEAR(Phone.VideoRecorder->FrameTimes.back(), isStoppedAtMaxLength ? 1 : 0.4, 0.1) << stopCause;
    EXPECT_EQ(Phone.VideoRecorder->Format.BitsPerSecond, 5909760);
    EXPECT_TRUE(Note->VideoPreviewPanel->IsActive());
    EXPECT_THAT(Note->VideoDurationText->Text(), HasSubstr(isStoppedAtMaxLength ? "00 : 01" : "00 : 00"));
    Rig.RunFrames(2);
    // From the second pass on, this also shows that the previous video was deleted when its
    // replacement was complete.
    EXPECT_EQ(VideoFileCount(), 1u) << stopCause;
    RequestRetake(true);
    EXPECT_EQ(VideoFileCount(), 1u) << stopCause;  // the old video is kept until the new one is complete
  }
  AppSettings::Instance().VideoRecordingMaxLength = originalMaxLength;
}

// The note is submitted while its video is still incomplete. Opening and cancelling a retake
// before that must not lose the pending video.
TEST_F(NoteTest, SendingWaitsUntilVideoIsFinished) {
  const auto recorder = std::make_shared<DelayedRecorder>();
  CurrentPhone().VideoRecorder = recorder;
  StartVideo(0.2);
  Note->StopVideoRecordingButtonPressed();
  ASSERT_TRUE(WaitForState(ReportEditing));
  RequestRetake(true);
  Note->CancelButtonPressed();
  ASSERT_TRUE(WaitForState(ReportEditing));
  Note->SubmitButtonPressed();
  ASSERT_TRUE(WaitForState(SendingNote));
  // Waits longer than the loader's normal timeout, because the loader must stay visible until the
  // video is ready.
  Wait(LoaderController::TIMEOUT_SECONDS + 5);
  EXPECT_TRUE(Loader->IsShown());
  EXPECT_THAT(ReceivedFilesAndNotes(), IsEmpty());
  recorder->FinishNow();
  ASSERT_TRUE(WaitUntilClosed());
  // The video must come before the note, which refers to it.
  ASSERT_EQ(ReceivedFilesAndNotes().size(), 2u);
  EXPECT_THAT(ReceivedFilesAndNotes()[0], HasSubstr("ReportsVideo"));
  EXPECT_THAT(ReceivedFilesAndNotes()[0], HasSubstr("video/mp4, 4 bytes"));
  EXPECT_EQ(VideoFileCount(), 0u);
  EXPECT_FALSE(Loader->IsShown() || Loader->WithTimoutNotification || Phone.Screen->IsOrientationLocked);
}

// The user discards the note, or replaces the video by a photo, while the video's file is being finished. The file must
// then be deleted, and not be added to the next note.
TEST_F(NoteTest, DeletesDiscardedVideoWhenFinished) {
  const auto recorder = std::make_shared<DelayedRecorder>();
  CurrentPhone().VideoRecorder = recorder;
  // The first pass discards the whole note. The second replaces the video by a photo and leaves
  // that note open, so it can be sent after the loop.
  for (const bool isNoteDiscarded : {true, false}) {
    StartVideo(0.2);
    Note->StopVideoRecordingButtonPressed();
    ASSERT_TRUE(WaitForState(ReportEditing));
    if (isNoteDiscarded) {
      Note->DismissChangesButtonPressed();
      ClickDialogButton("DISCARD");
      ASSERT_TRUE(WaitUntilClosed());
      OpenNoteScreen();
    } else {
      RequestRetake(true);
      TakePhoto();
    }
    // Completes the file only now, when no note needs it any more.
    recorder->FinishNow();
    Rig.RunFrames(3);
    EXPECT_EQ(VideoFileCount(), 0u);
  }
  Note->SubmitButtonPressed();
  ASSERT_TRUE(WaitUntilClosed());
  // Expects just the photo and its note. A third entry would be one of the abandoned videos.
  EXPECT_EQ(ReceivedFilesAndNotes().size(), 2u);
}

// A failed video must bring the user back to the camera with one message and the comment intact,
// whether or not the note was already being sent.
TEST_F(NoteTest, ReopensCameraAfterFailedVideo) {
  Phone.VideoRecorder->Failure = "The disk is full.";
  for (const bool isNoteSentImmediately : {false, true}) {
    // The check below expects exactly one message, so those of the previous pass must be removed.
    Notifications->Texts.clear();
    StartVideo(0.2);
    Note->CommentScreen->TextNoteInputField->SetText("Leak");
    Note->StopVideoRecordingButtonPressed();
    if (isNoteSentImmediately) Note->SubmitButtonPressed();
    ASSERT_TRUE(WaitForState(CapturingPhoto));
    EXPECT_THAT(Notifications->Texts, ElementsAre(HasSubstr("Nothing recorded")));
    EXPECT_EQ(Note->CommentScreen->TextNoteInputField->Text(), "Leak");
  }
  StartVideo(0.2);
  Phone.VideoRecorder->Format.Width = 1;  // the recorder now rejects all frames, because they have another size
  EXPECT_TRUE(WaitForState(CapturingPhoto, 0.8)) << "a recording without frames must stop by itself";
  Note->CancelButtonPressed();  // the user must confirm this, because the note has a comment
  // Gives the screen time to close wrongly. The state must stay the same until the user has
  // answered the dialog.
  Rig.Wait(0.4);
  EXPECT_EQ(Note->State(), CapturingPhoto);
  ClickDialogButton("CANCEL");
  EXPECT_TRUE(Note->CapturingScreen->IsActive());
}

// Lets each of the three requests fail in turn: the video, the voice message and the note itself.
// After each failure the user must be able to try again without losing content.
TEST_F(NoteTest, KeepsNoteContentAfterFailedSending) {
  StartVideo(0.2);
  Note->StopVideoRecordingButtonPressed();
  ASSERT_TRUE(WaitForState(ReportEditing));
  StartVoiceRecording(1);
  Note->StopButtonPressed();
  ASSERT_TRUE(WaitForState(ReportEditing));
  Note->CommentScreen->TextNoteInputField->SetText("Leak");
  for (const char* failingPath : {"ReportsVideo", "NotesAudio", "/api/reports"}) {
    Notifications->Texts.clear();
    Server.AddFault({.Path = failingPath, .Status = 500});
    Note->SubmitButtonPressed();
    ASSERT_TRUE(WaitForState(SendingNote)) << failingPath;
    ASSERT_TRUE(WaitForState(ReportEditing, 30)) << failingPath;
    EXPECT_EQ(Notifications->Texts.size(), 1u) << failingPath;
    EXPECT_FALSE(Loader->IsShown()) << failingPath;
    Server.ClearFaults();
  }
  // The first pass uploads nothing, the second uploads the video, and the third uploads the voice
  // message. Files that were uploaded already are not sent again, which makes two.
  EXPECT_EQ(ReceivedFilesAndNotes().size(), 2u);
  StartVoiceRecording(1);  // the next attempt must upload this new message, but not the video again
  Note->StopButtonPressed();
  ASSERT_TRUE(WaitForState(ReportEditing));
  Note->SubmitButtonPressed();
  ASSERT_TRUE(WaitUntilClosed());
  const auto filesAndNotes = ReceivedFilesAndNotes();
  // The two earlier files are followed by the new voice message and the note.
  ASSERT_EQ(filesAndNotes.size(), 4u);
  EXPECT_THAT(filesAndNotes[2], HasSubstr("NotesAudio"));
  EXPECT_THAT(filesAndNotes[3], AllOf(HasSubstr("Leak"), HasSubstr("film_"), HasSubstr("CapturedSound")));
}

// The server refuses the note after its files were uploaded. The next attempt must send the new photo, video or voice
// message, not the one that was uploaded before.
TEST_F(NoteTest, SendsRetakenPhotoInsteadOfUploadedPhoto) {
  const auto recordVoiceMessage = [&] {
    StartVoiceRecording(1);
    Note->StopButtonPressed();
    ASSERT_TRUE(WaitForState(ReportEditing));
  };
  const auto recordVideo = [&] {
    StartVideo(1);
    Note->StopVideoRecordingButtonPressed();
    ASSERT_TRUE(WaitForState(ReportEditing));
  };
  const auto sendNoteWithError = [&] {
    // The fault applies to one request only, so the next attempt can reach the server normally.
    Server.AddFault({.Path = "/api/reports", .Status = 500, .Times = 1});
    Note->SubmitButtonPressed();
    ASSERT_TRUE(WaitForState(SendingNote));
    ASSERT_TRUE(WaitForState(ReportEditing));
  };
  TakePhoto();
  recordVoiceMessage();
  sendNoteWithError();  // uploads the photo as /files/1/ and the voice message as /files/2/
  Note->RetakePhotoRequested();
  ASSERT_TRUE(WaitForState(CapturingPhoto));
  TakePhoto();
  recordVoiceMessage();
  sendNoteWithError();
  Note->RetakePhotoRequested();
  ASSERT_TRUE(WaitForState(CapturingPhoto));
  // Replaces the photo by a video but keeps the voice message, so this attempt uploads only
  // /files/5/ and uses /files/4/ again.
  recordVideo();
  sendNoteWithError();
  Note->RetakeVideoRequested();
  ASSERT_TRUE(WaitForState(CapturingPhoto));
  recordVideo();
  Note->SubmitButtonPressed();
  ASSERT_TRUE(WaitUntilClosed());
  // Collects the notes from all requests, because the server refuses the first three and
  // ReceivedFilesAndNotes() would leave them out.
  std::vector<std::string> sentNotes;
  for (const DemoServer::Request& request : Server.Requests())
    if (request.Target.find("/api/reports") == 0) sentNotes.push_back(request.Body);
  ASSERT_EQ(sentNotes.size(), 4u);
  EXPECT_THAT(sentNotes[1], AllOf(HasSubstr("/files/3/"), HasSubstr("/files/4/")));
  // The video has replaced the photo, so the note must no longer refer to /files/3/.
  EXPECT_THAT(sentNotes[2], AllOf(HasSubstr("/files/5/"), HasSubstr("/files/4/"), Not(HasSubstr("/files/3/"))));
  EXPECT_THAT(sentNotes[3], AllOf(HasSubstr("/files/6/"), Not(HasSubstr("/files/5/"))));
}

// Uses a maximum clock pause of 0.5 s in place of the rig's default. The rest of the fixture is
// the same.
struct SlowNoteTest : NoteTest {
  SlowNoteTest() : NoteTest(0.5) {}
};

// Cancelling must return to the editing screen without an error message, and the note must still
// be complete enough to be sent afterwards.
TEST_F(SlowNoteTest, UserCanCancelLongUpload) {
  TakePhoto();
  Server.AddFault({.Path = "ReportsImage", .DelaySeconds = 600, .Times = 1});
  Note->SubmitButtonPressed();
  // Looks up the button on every call, because it may not exist or be active until the upload has
  // taken some time.
  const auto cancelButton = [&] { return Loader->Object().FindByPath("Loader/CancelCanvas/CancelButton"); };
  ASSERT_TRUE(Rig.RunUntil([&] { return cancelButton() && cancelButton()->IsActive(); }, 10));
  cancelButton()->Get<Button>()->Click();
  ASSERT_TRUE(WaitForState(ReportEditing));
  EXPECT_FALSE(Loader->IsShown());
  EXPECT_THAT(Notifications->Texts, IsEmpty());
  Server.ClearFaults();
  Note->SubmitButtonPressed();
  ASSERT_TRUE(WaitUntilClosed());
  EXPECT_THAT(ReceivedFilesAndNotes().back(), HasSubstr("CapturedImage"));
}

// If only the upload of the photo has failed, the message must say that the note was not sent.
TEST_F(NoteTest, WarnsThatNoteMayHaveBeenStored) {
  TakePhoto();
  // The server handles the note but its response never arrives, so the app can't know the outcome
  // and must say so.
  Server.AddFault({.Path = "/api/reports", .IsResponseLost = true, .Times = 1});
  Note->SubmitButtonPressed();
  ASSERT_TRUE(WaitForState(SendingNote));
  ASSERT_TRUE(WaitForState(ReportEditing, 30));
  EXPECT_THAT(Notifications->Texts, ElementsAre(HasSubstr("may be done already")));
  Server.AddFault({.Path = "ReportsImage", .IsResponseCut = true, .Times = 1});
  // The first photo was uploaded already and would not be sent again. Only a new photo causes the
  // upload that is to fail.
  Note->RetakePhotoRequested();
  ASSERT_TRUE(WaitForState(CapturingPhoto));
  TakePhoto();
  Note->SubmitButtonPressed();
  ASSERT_TRUE(WaitForState(SendingNote));
  ASSERT_TRUE(WaitForState(ReportEditing, 30));
  EXPECT_THAT(Notifications->Texts.back(), HasSubstr("not sent"));
}

// Covers the ways in which a voice message is dropped or kept: a cancelled recording, a missing
// permission, and a removal that the user first declines and then confirms.
TEST_F(NoteTest, KeepsVoiceMessageUnlessCancelledOrRemoved) {
  TakePhoto();
  const auto hasVoiceMessage = [&] { return Note->CommentScreen->AudioButtonPairController->IsMediaRecorded(); };
  StartVoiceRecording(1);
  Note->CancelRecordingVoice();
  ASSERT_TRUE(WaitForState(ReportEditing));
  EXPECT_FALSE(hasVoiceMessage() || Microphone->IsRecording());

  Phone.Permissions->GrantedPermissions.clear();
  Phone.Permissions->DoesUserAgree = false;
  Note->RecordButtonPressed();
  // Returns null if the screen doesn't appear within 5 s, which the next assertion reports.
  auto* const permissionScreen = [&]() -> PermissionScreenController* {
    Rig.RunUntil([] { return FindComponent<PermissionScreenController>() != nullptr; }, 5);
    return FindComponent<PermissionScreenController>();
  }();
  ASSERT_TRUE(permissionScreen);
  EXPECT_FALSE(Note->CommentScreen->Object().IsActive());
  permissionScreen->HidePermissionScreen();
  EXPECT_TRUE(Note->CommentScreen->Object().IsActive());
  // The permissions are still cleared, so the next recording depends on the user agreeing.
  Phone.Permissions->DoesUserAgree = true;

  StartVoiceRecording(1);
  Note->StopButtonPressed();
  ASSERT_TRUE(WaitForState(ReportEditing));
  EXPECT_TRUE(hasVoiceMessage());
  Note->RemoveVoiceButtonClicked();
  ClickDialogButton("CANCEL");
  EXPECT_TRUE(hasVoiceMessage() && Note->CommentScreen->Object().IsActive());
  Note->RemoveVoiceButtonClicked();
  ClickDialogButton("REMOVE");
  EXPECT_FALSE(hasVoiceMessage());
  Note->SubmitButtonPressed();
  ASSERT_TRUE(WaitUntilClosed());
  // Expects only the photo and the note, because the voice message was removed.
  EXPECT_EQ(ReceivedFilesAndNotes().size(), 2u);
}

// An empty note closes without a question, unlike one that has a comment. The orientation lock
// must be released as well.
TEST_F(NoteTest, CancelOnCameraScreenClosesNote) {
  Note->CancelButtonPressed();
  EXPECT_TRUE(WaitUntilClosed());
  EXPECT_THAT(ReceivedFilesAndNotes(), IsEmpty());
  EXPECT_FALSE(Phone.Screen->IsOrientationLocked);
}

}  // namespace
}  // namespace plom
