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

struct Cursor : Component, ICursorState {
  Vector3 GetFocusPoint() const override { return Vector3(0); }
  Ref<SceneObject> HitObject() const override { return {}; }
  const RayHit& HitInfo() const override { return _nothing; }
  bool IsGazingAtObject() const override { return false; }
  RayHit _nothing;
};
// Finishes a film when the test says.
struct SlowRecorder : TestVideoRecorder {
  std::function<void()> End;
  void Finish(std::function<void(const std::string& failure)> onDone) override {
    End = [this, onDone = std::move(onDone)] { TestVideoRecorder::Finish(onDone); };
  }
};

struct FullPhone : TestVideoRecorder {
  void Start(const std::filesystem::path&, const VideoFormat&) override { throw std::runtime_error("No room."); }
};

class NoteTest : public OrganisationTest {
 protected:
  explicit NoteTest(double maxClockPauseSeconds = TestRig::MAX_CLOCK_PAUSE_SECONDS)
      : OrganisationTest(maxClockPauseSeconds) {
    LoadLocalisation(ResourceFolder() / "Localisation");
    CurrentPhone().Ar = std::make_shared<TestAr>();
    const auto eye = SceneObject::Create("Eye");
    eye->SetTag("MainCamera");
    eye->Add<Camera>();
    eye->SetEuler({0, 90, 0});
    SceneObject& scene = Owner->Object();
    scene.Add<DisplayOrientation>();
    scene.Add<TrackingWatch>();
    Told = &scene.Add<TestNotificationManager>();
    auto& location = scene.Add<UserLocationManager>();
    location.Init(&scene.Add<TestRoot>());
    location.UpdateOriginLocation({51.5, -0.125, 46});
    Loader = &SceneObject::Create("GlobalLoaderPlaceholder")->Add<LoaderController>();
    Open();
  }
  void Open() {
    Note = &OpenScreen<ReportCreationController>(&BuildReportCreation, "Note");
    Note->ReportingFinished.AddListener(&*Owner, [this] { Destroy(Ref<SceneObject>(&Note->Object())); });
    Note->Init(&Owner->Object().GetOrAdd<Cursor>());
    ASSERT_TRUE(Reaches(CapturingPhoto));
  }
  bool Reaches(ReportState state, double seconds = 5) {
    return Rig.RunUntil([&] { return Note && Note->State() == state && IsShown(state); }, seconds);
  }
  // The state's screen comes a moment after the state.
  bool IsShown(ReportState state) const {
    if (state == CapturingPhoto) return Note->CapturingScreen->IsActive();
    if (state == VideoRecording) return Note->VideoRecordingScreen->IsActive();
    return true;
  }
  bool IsGone() {
    return Rig.RunUntil([&] { return !Note; }, 5);
  }
  void TakePhoto() {
    Note->MakePhotoButtonPressed();
    ASSERT_TRUE(Reaches(ReportEditing));
  }
  void Film(double seconds) {
    Note->RecordVideoButtonPressed();
    ASSERT_TRUE(Reaches(VideoRecording));
    Wait(seconds);
  }
  void MakePicture(bool isFilm) {
    if (!isFilm) return TakePhoto();
    Film(0.4);
    Note->StopVideoRecordingButtonPressed();
    ASSERT_TRUE(Reaches(ReportEditing));
  }
  void Retake(bool isFilm) {
    isFilm ? Note->RetakeVideoRequested() : Note->RetakePhotoRequested();
    ASSERT_TRUE(Reaches(CapturingPhoto));
  }
  void FilmWithoutRoom() {
    CurrentPhone().VideoRecorder = std::make_shared<FullPhone>();
    Note->RecordVideoButtonPressed();
    Wait(0.5);
    ASSERT_TRUE(Reaches(CapturingPhoto));
    CurrentPhone().VideoRecorder = Phone.TestRecorder;
  }
  void WalkAndTurn(float north, float heading) {
    SceneObject& eye = Camera::Main()->Object();
    eye.SetPosition({0, 0, north});
    eye.SetEuler({0, heading, 0});
    Rig.RunFrames(2);
  }
  void Speak(double seconds) {
    Note->RecordButtonPressed();
    ASSERT_TRUE(Rig.RunUntil([&] { return Note->RecordScreen->IsRecording(); }, 5));
    Wait(seconds);
  }
  void Press(const char* button) {  // of the question
    for (const SceneObject* slot : Note->Dialog->HorizontalLayout->FindChild("Container")->Children())
      if (slot->GetInChildren<TextGraphic>()->Text() == button) return slot->Get<Button>()->Click();
    FAIL() << "There is no button " << button;
  }
  std::size_t FilmsLeft() const {
    std::size_t count = 0;
    for (const auto& file : std::filesystem::directory_iterator(Phone.System->Folder.Path))
      count += file.path().extension() == ".mp4";
    return count;
  }
  // What was uploaded or posted as a note, in that order; of a note its body.
  std::vector<std::string> Arrived() const {
    std::vector<std::string> arrived;
    for (const DemoServer::Request& request : Server.Requests()) {
      if (request.Status != 200) continue;
      const auto upload = request.Target.find("/api/media/");
      if (upload == 0) arrived.push_back(request.Target.substr(11, request.Target.find('?') - 11) + " " + request.Body);
      if (request.Target.find("/api/reports") == 0) arrived.push_back(request.Body);
    }
    return arrived;
  }

  const std::shared_ptr<TestMicrophone> Microphone = TestMicrophone::Install();
  Ref<TestNotificationManager> Told;
  Ref<LoaderController> Loader;
  Ref<ReportCreationController> Note;
};

TEST_F(NoteTest, APhotoArrivesWithAllThatWasSaidAboutIt) {
  EXPECT_TRUE(Phone.Screen->IsLocked);
  TakePhoto();
  Note->RetakePhotoRequested();
  ASSERT_TRUE(Reaches(CapturingPhoto));
  TakePhoto();  // the one that is sent
  EXPECT_FALSE(Phone.Screen->IsLocked);
  Note->CommentScreen->TextNoteInputField->SetText("Leak at the joint");
  Speak(2.5);
  Note->StopButtonPressed();
  ASSERT_TRUE(Reaches(ReportEditing));
  Note->LinkReportButtonClicked();
  ASSERT_TRUE(Reaches(LinkingReport));
  const auto valve = std::make_shared<PlacemarkBaseDataViewModel>();
  valve->Id = "valve-7";
  valve->DataSourceSlug = "water";
  Note->ObjectSelected(valve);
  ASSERT_TRUE(Reaches(ReportEditing));
  Note->SubmitButtonPressed();
  ASSERT_TRUE(IsGone());

  const std::vector<std::string> arrived = Arrived();
  ASSERT_EQ(arrived.size(), 3u);
  EXPECT_THAT(arrived[0], HasSubstr("ReportsImage"));
  EXPECT_THAT(arrived[0], HasSubstr("_n.jpg"));
  EXPECT_THAT(arrived[1], HasSubstr("NotesAudio"));
  EXPECT_THAT(arrived[1], HasSubstr("audio/vnd.wave"));
  const JsonDocument note(arrived[2]);
  const auto text = [&](const char* name) { return std::string(note.Root().Required(name).AsText()); };
  EXPECT_EQ(text("Latitude"), "51.5");
  EXPECT_EQ(text("TextMessage"), "Leak at the joint");
  EXPECT_EQ(text("ObjectId"), "valve-7");
  EXPECT_EQ(text("VideoRecord"), "");
  EXPECT_THAT(text("Screenshot"), HasSubstr("/files/"));
  EXPECT_THAT(text("AudioMessage"), HasSubstr("CapturedSound"));
  EXPECT_NEAR(note.Root().Required("Azimuth").As<double>(), 90, 0.01);
  EXPECT_THAT(Told->Texts, ElementsAre("The note was sent."));
  EXPECT_FALSE(Loader->IsShown());
}

TEST_F(NoteTest, ANoteTellsWhereItsPictureWasTakenAndWhichWayItLooks) {
  for (const bool isFilm : {false, true}) {
    if (!Note) Open();
    WalkAndTurn(12, 30);
    if (isFilm) {
      Film(0.4);
      WalkAndTurn(15, 60);
      Note->StopVideoRecordingButtonPressed();
      ASSERT_TRUE(Reaches(ReportEditing));
    } else {
      TakePhoto();
    }
    WalkAndTurn(0, 200);
    Note->SubmitButtonPressed();
    ASSERT_TRUE(IsGone());
    const JsonDocument note(Arrived().back());
    EXPECT_NEAR((ParseDouble(note.Root().Required("Latitude").AsText()).value() - 51.5) * 111250, 12, 0.1) << isFilm;
    EXPECT_NEAR(note.Root().Required("Azimuth").As<double>(), 30, 0.01) << isFilm;
  }
}

TEST_F(NoteTest, TheFormerPictureStaysWithItsPlaceUntilAnotherOneExists) {
  int sent = 0;
  const struct {
    const char* What;
    std::function<void()> Happens;  // while it is taken anew
  } cases[]{{"nothing", [] {}},
            {"a call", [&] { Engine::Current().NotifyPause(true), Engine::Current().NotifyPause(false); }},
            {"the phone has no room for a film", [&] { FilmWithoutRoom(); }},
            {"the film cannot be finished", [&] {
               Phone.TestRecorder->Failure = "The disk is full.";
               Film(0.4);
               Note->StopVideoRecordingButtonPressed();
               Note->SubmitButtonPressed();  // he means the film
               Wait(0.5);
               ASSERT_TRUE(Reaches(CapturingPhoto));
               EXPECT_EQ(Requested("/api/reports"), sent);
               Phone.TestRecorder->Failure.clear();
             }}};
  for (const bool isFilm : {false, true})
    for (const auto& [what, happens] : cases) {
      SCOPED_TRACE(Format("{0} {1}", isFilm, what));
      if (!Note) Open();
      WalkAndTurn(12, 30);
      MakePicture(isFilm);
      Rig.RunFrames(2);
      const bool isLocked = Phone.Screen->IsLocked;
      Retake(isFilm);
      WalkAndTurn(20, 90);
      happens();
      Note->CancelButtonPressed();
      ASSERT_TRUE(Reaches(ReportEditing));
      EXPECT_TRUE((isFilm ? Note->VideoPreviewPanel : Note->PhotoPreviewPanel)->IsActive());
      EXPECT_EQ(Phone.Screen->IsLocked, isLocked);
      Note->SubmitButtonPressed();
      ASSERT_TRUE(IsGone());
      const JsonDocument note(Arrived().back());
      const auto text = [&](const char* name) { return std::string(note.Root().Required(name).AsText()); };
      ++sent;
      EXPECT_EQ(text("Screenshot").empty(), isFilm);
      EXPECT_EQ(text("VideoRecord").empty(), !isFilm);
      EXPECT_NEAR((ParseDouble(text("Latitude")).value() - 51.5) * 111250, 12, 0.1);
      EXPECT_NEAR(note.Root().Required("Azimuth").As<double>(), 30, 0.01);
      EXPECT_EQ(FilmsLeft(), 0u);
    }
}

// As in the first seconds after the phone was unlocked at the next site.
TEST_F(NoteTest, WhileNobodyVouchesForTheSceneANoteLiesWhereThePhoneIsSureToBe) {
  SceneObject& scene = Owner->Object();
  scene.Add<PhoneLocator>();
  auto& receiver = scene.Add<TestReceiver>();
  auto& accuracy = scene.Add<PositionAccuracyManager>();
  accuracy.SetEnabled(false);  // it is told, and judges nothing
  constexpr double METRES_A_DEGREE = 111250, NONE = 0;
  const auto fixAt = [](double metresNorth) {
    GnssMetaInfo meta;
    meta.IsValid = metresNorth != NONE;
    meta.HorizontalAccuracy = 4;
    return GnssData(51.5 + metresNorth / METRES_A_DEGREE, -0.125, {}, meta);
  };
  const struct {
    const char* What;
    bool IsDoubtful;
    double FixAtPhoto, FixAtSending;
    bool HasDrivenOn;
    double Metres;
  } cases[]{{"the scene is vouched for", false, 250, 250, false, 0},
            {"the phone knows it already", true, 250, 400, false, 250},
            {"the phone knows it by now", true, NONE, 250, false, 240},
            {"the phone is at the next site by now", true, NONE, 250, true, 0}};
  for (const auto& [what, isDoubtful, fixAtPhoto, fixAtSending, hasDrivenOn, metres] : cases) {
    if (!Note) Open();
    Camera::Main()->Object().SetPosition({0, 0, 0});
    accuracy.MarkSceneReliable();
    if (isDoubtful) accuracy.MarkPositionUncertain();
    receiver.Fix = fixAt(fixAtPhoto);
    TakePhoto();
    Camera::Main()->Object().SetPosition({0, 0, 10});  // he walks while he writes
    if (hasDrivenOn) CurrentPhone().Ar->OriginChanged.Invoke();
    receiver.Fix = fixAt(fixAtSending);
    Wait(15);  // until the phone is awake
    Note->SubmitButtonPressed();
    ASSERT_TRUE(IsGone());
    const JsonDocument note(Arrived().back());
    const double latitude = ParseDouble(note.Root().Required("Latitude").AsText()).value();
    EXPECT_NEAR((latitude - 51.5) * METRES_A_DEGREE, metres, 0.1) << what;
  }
}

// Just woken, the phone knows its place to 60 m, and its compass sleeps. The scene is turned by 40 degrees.
TEST_F(NoteTest, WhatIsKnownBetterBeforeANoteIsSentIsWhatItTells) {
  SceneObject& scene = Owner->Object();
  scene.Add<PhoneLocator>();
  auto& receiver = scene.Add<TestReceiver>();
  auto& compass = scene.Add<TestCompass>();
  auto& accuracy = scene.Add<PositionAccuracyManager>();
  accuracy.SetEnabled(false);  // it is told, and judges nothing
  constexpr double METRES_A_DEGREE = 111250;
  const auto hear = [&](double metresNorth, double metres) {
    receiver.Fix =
        GnssData(51.5 + metresNorth / METRES_A_DEGREE, -0.125, {}, {.IsValid = true, .HorizontalAccuracy = metres});
  };
  for (const bool isVouchedFor : {false, true}) {
    if (!Note) Open();
    accuracy.MarkSceneReliable();
    accuracy.MarkSceneUncertain();
    compass.IsRunning = false;
    hear(545, 60);
    Camera::Main()->Object().SetEuler({0, 30, 0});
    TakePhoto();
    Camera::Main()->Object().SetEuler({0, 200, 0});  // he looks for his pencil
    Retake(false);
    FilmWithoutRoom();
    Note->CancelButtonPressed();
    ASSERT_TRUE(Reaches(ReportEditing));
    compass.IsRunning = true;
    compass.Heading = 240;
    hear(500, 4);
    Wait(15);
    if (isVouchedFor) accuracy.MarkSceneReliable();
    Wait(0.3);
    Note->SubmitButtonPressed();
    ASSERT_TRUE(IsGone());
    const JsonDocument note(Arrived().back());
    const double latitude = ParseDouble(note.Root().Required("Latitude").AsText()).value();
    EXPECT_NEAR((latitude - 51.5) * METRES_A_DEGREE, isVouchedFor ? 0 : 500, 0.1);
    EXPECT_NEAR(note.Root().Required("Azimuth").As<double>(), isVouchedFor ? 30 : 70, 0.01);
  }
}

TEST_F(NoteTest, AFilmEndsHoweverItIsEnded) {
  const float longest = std::exchange(AppSettings::Instance().VideoRecordingMaxLength, 1.0f);
  const std::vector<std::pair<const char*, std::function<void()>>> ends{
      {"button", [&] { Note->StopVideoRecordingButtonPressed(); }},
      {"pause", [&] { Note->OnPause(true); }},
      {"longest", [&] { Rig.Wait(1); }}};
  for (const auto& [name, end] : ends) {
    const bool isLongest = name == std::string("longest");
    Film(0.4);
    end();
    ASSERT_TRUE(Reaches(ReportEditing)) << name;
    EXPECT_NEAR(Phone.TestRecorder->FrameSeconds.back(), isLongest ? 1 : 0.4, 0.1) << name;
    EXPECT_EQ(Phone.TestRecorder->Format.BitsPerSecond, 5909760);
    EXPECT_TRUE(Note->VideoPreviewPanel->IsActive());
    EXPECT_THAT(Note->VideoDurationText->Text(), HasSubstr(isLongest ? "00 : 01" : "00 : 00"));
    Rig.RunFrames(2);
    EXPECT_EQ(FilmsLeft(), 1u) << name;
    Retake(true);
    EXPECT_EQ(FilmsLeft(), 1u) << name;  // until there is another one
  }
  AppSettings::Instance().VideoRecordingMaxLength = longest;
}

TEST_F(NoteTest, SendingWaitsForTheFilmHoweverLongItTakes) {
  const auto recorder = std::make_shared<SlowRecorder>();
  CurrentPhone().VideoRecorder = recorder;
  Film(0.2);
  Note->StopVideoRecordingButtonPressed();
  ASSERT_TRUE(Reaches(ReportEditing));
  Retake(true);
  Note->CancelButtonPressed();
  ASSERT_TRUE(Reaches(ReportEditing));
  Note->SubmitButtonPressed();
  ASSERT_TRUE(Reaches(SendingNote));
  Wait(LoaderController::TIMEOUT_SECONDS + 5);
  EXPECT_TRUE(Loader->IsShown());
  EXPECT_THAT(Arrived(), IsEmpty());
  recorder->End();
  ASSERT_TRUE(IsGone());
  ASSERT_EQ(Arrived().size(), 2u);
  EXPECT_THAT(Arrived()[0], HasSubstr("ReportsVideo"));
  EXPECT_THAT(Arrived()[0], HasSubstr("video/mp4, 4 bytes"));
  EXPECT_EQ(FilmsLeft(), 0u);
  EXPECT_FALSE(Loader->IsShown() || Loader->WithTimoutNotification || Phone.Screen->IsLocked);
}

// Neither the next note gets it, nor does it stay on the phone.
TEST_F(NoteTest, AFilmThatIsFinishedTooLateGoes) {
  const auto recorder = std::make_shared<SlowRecorder>();
  CurrentPhone().VideoRecorder = recorder;
  for (const bool isDiscarded : {true, false}) {
    Film(0.2);
    Note->StopVideoRecordingButtonPressed();
    ASSERT_TRUE(Reaches(ReportEditing));
    if (isDiscarded) {
      Note->DismissChangesButtonPressed();
      Press("DISCARD");
      ASSERT_TRUE(IsGone());
      Open();
    } else {
      Retake(true);
      TakePhoto();
    }
    recorder->End();
    Rig.RunFrames(3);
    EXPECT_EQ(FilmsLeft(), 0u);
  }
  Note->SubmitButtonPressed();
  ASSERT_TRUE(IsGone());
  EXPECT_EQ(Arrived().size(), 2u);
}

TEST_F(NoteTest, AFilmThatFailedIsTakenAnew) {
  Phone.TestRecorder->Failure = "The disk is full.";
  for (const bool isSentAtOnce : {false, true}) {
    Told->Texts.clear();
    Film(0.2);
    Note->CommentScreen->TextNoteInputField->SetText("Leak");
    Note->StopVideoRecordingButtonPressed();
    if (isSentAtOnce) Note->SubmitButtonPressed();
    ASSERT_TRUE(Reaches(CapturingPhoto));
    EXPECT_THAT(Told->Texts, ElementsAre(HasSubstr("recording failed")));
    EXPECT_EQ(Note->CommentScreen->TextNoteInputField->Text(), "Leak");
  }
  Film(0.2);
  Phone.TestRecorder->Format.Width = 1;  // from now on it takes no frame
  EXPECT_TRUE(Reaches(CapturingPhoto, 0.8)) << "the user films on in vain";
  Note->CancelButtonPressed();  // there is something to lose
  Rig.Wait(0.4);
  EXPECT_EQ(Note->State(), CapturingPhoto);
  Press("CANCEL");
  EXPECT_TRUE(Note->CapturingScreen->IsActive());
}

TEST_F(NoteTest, WhatCouldNotBeSentStays) {
  Film(0.2);
  Note->StopVideoRecordingButtonPressed();
  ASSERT_TRUE(Reaches(ReportEditing));
  Speak(1);
  Note->StopButtonPressed();
  ASSERT_TRUE(Reaches(ReportEditing));
  Note->CommentScreen->TextNoteInputField->SetText("Leak");
  for (const char* path : {"ReportsVideo", "NotesAudio", "/api/reports"}) {
    Told->Texts.clear();
    Server.Fail({.Path = path, .Status = 500});
    Note->SubmitButtonPressed();
    ASSERT_TRUE(Reaches(SendingNote)) << path;
    ASSERT_TRUE(Reaches(ReportEditing, 30)) << path;
    EXPECT_EQ(Told->Texts.size(), 1u) << path;
    EXPECT_FALSE(Loader->IsShown()) << path;
    Server.ClearFaults();
  }
  EXPECT_EQ(Arrived().size(), 2u);
  Speak(1);  // another message; the film is there already
  Note->StopButtonPressed();
  ASSERT_TRUE(Reaches(ReportEditing));
  Note->SubmitButtonPressed();
  ASSERT_TRUE(IsGone());
  const auto arrived = Arrived();
  ASSERT_EQ(arrived.size(), 4u);
  EXPECT_THAT(arrived[2], HasSubstr("NotesAudio"));
  EXPECT_THAT(arrived[3], AllOf(HasSubstr("Leak"), HasSubstr("film_"), HasSubstr("CapturedSound")));
}

TEST_F(NoteTest, AnotherPictureAfterARefusalIsTheOneThatIsSent) {
  const auto speak = [&] {
    Speak(1);
    Note->StopButtonPressed();
    ASSERT_TRUE(Reaches(ReportEditing));
  };
  const auto film = [&] {
    Film(1);
    Note->StopVideoRecordingButtonPressed();
    ASSERT_TRUE(Reaches(ReportEditing));
  };
  const auto send = [&] {
    Server.Fail({.Path = "/api/reports", .Status = 500, .Times = 1});
    Note->SubmitButtonPressed();
    ASSERT_TRUE(Reaches(SendingNote));
    ASSERT_TRUE(Reaches(ReportEditing));
  };
  TakePhoto();
  speak();
  send();  // files 1 and 2
  Note->RetakePhotoRequested();
  ASSERT_TRUE(Reaches(CapturingPhoto));
  TakePhoto();
  speak();
  send();
  Note->RetakePhotoRequested();
  ASSERT_TRUE(Reaches(CapturingPhoto));
  film();
  send();
  Note->RetakeVideoRequested();
  ASSERT_TRUE(Reaches(CapturingPhoto));
  film();
  Note->SubmitButtonPressed();
  ASSERT_TRUE(IsGone());
  std::vector<std::string> sent;
  for (const DemoServer::Request& request : Server.Requests())
    if (request.Target.find("/api/reports") == 0) sent.push_back(request.Body);
  ASSERT_EQ(sent.size(), 4u);
  EXPECT_THAT(sent[1], AllOf(HasSubstr("/files/3/"), HasSubstr("/files/4/")));
  EXPECT_THAT(sent[2], AllOf(HasSubstr("/files/5/"), HasSubstr("/files/4/"), Not(HasSubstr("/files/3/"))));
  EXPECT_THAT(sent[3], AllOf(HasSubstr("/files/6/"), Not(HasSubstr("/files/5/"))));
}

struct SlowNoteTest : NoteTest {
  SlowNoteTest() : NoteTest(0.5) {}
};

TEST_F(SlowNoteTest, ALongUploadHasAWayBackToTheForm) {
  TakePhoto();
  Server.Fail({.Path = "ReportsImage", .DelaySeconds = 600, .Times = 1});
  Note->SubmitButtonPressed();
  const auto wayBack = [&] { return Loader->Object().FindByPath("Loader/CancelCanvas/CancelButton"); };
  ASSERT_TRUE(Rig.RunUntil([&] { return wayBack() && wayBack()->IsActive(); }, 10));
  wayBack()->Get<Button>()->Click();
  ASSERT_TRUE(Reaches(ReportEditing));
  EXPECT_FALSE(Loader->IsShown());
  EXPECT_THAT(Told->Texts, IsEmpty());
  Server.ClearFaults();
  Note->SubmitButtonPressed();
  ASSERT_TRUE(IsGone());
  EXPECT_THAT(Arrived().back(), HasSubstr("CapturedImage"));
}

TEST_F(NoteTest, TellsWhenItMayHaveArrivedWithoutAnAnswer) {
  TakePhoto();
  Server.Fail({.Path = "/api/reports", .IsResponseLost = true, .Times = 1});
  Note->SubmitButtonPressed();
  ASSERT_TRUE(Reaches(SendingNote));
  ASSERT_TRUE(Reaches(ReportEditing, 30));
  EXPECT_THAT(Told->Texts, ElementsAre(HasSubstr("may have been stored")));
  Server.Fail({.Path = "ReportsImage", .IsCut = true, .Times = 1});
  Note->RetakePhotoRequested();
  ASSERT_TRUE(Reaches(CapturingPhoto));
  TakePhoto();
  Note->SubmitButtonPressed();
  ASSERT_TRUE(Reaches(SendingNote));
  ASSERT_TRUE(Reaches(ReportEditing, 30));
  EXPECT_THAT(Told->Texts.back(), HasSubstr("could not be sent"));
}

TEST_F(NoteTest, AVoiceMessageIsKeptOnlyWhenItIsWanted) {
  TakePhoto();
  const auto isKept = [&] { return Note->CommentScreen->AudioButtonPairController->IsMediaRecorded(); };
  Speak(1);
  Note->CancelRecordingVoice();
  ASSERT_TRUE(Reaches(ReportEditing));
  EXPECT_FALSE(isKept() || Microphone->IsRecording());

  Phone.Permissions->Granted.clear();
  Phone.Permissions->Answer = false;
  Note->RecordButtonPressed();
  auto* const settings = [&]() -> PermissionScreenController* {
    Rig.RunUntil([] { return FindComponent<PermissionScreenController>() != nullptr; }, 5);
    return FindComponent<PermissionScreenController>();
  }();
  ASSERT_TRUE(settings);
  EXPECT_FALSE(Note->CommentScreen->Object().IsActive());
  settings->HidePermissionScreen();
  EXPECT_TRUE(Note->CommentScreen->Object().IsActive());
  Phone.Permissions->Answer = true;

  Speak(1);
  Note->StopButtonPressed();
  ASSERT_TRUE(Reaches(ReportEditing));
  EXPECT_TRUE(isKept());
  Note->RemoveVoiceButtonClicked();
  Press("CANCEL");
  EXPECT_TRUE(isKept() && Note->CommentScreen->Object().IsActive());
  Note->RemoveVoiceButtonClicked();
  Press("REMOVE");
  EXPECT_FALSE(isKept());
  Note->SubmitButtonPressed();
  ASSERT_TRUE(IsGone());
  EXPECT_EQ(Arrived().size(), 2u);
}

TEST_F(NoteTest, CancelOnTheCameraEndsItAtOnce) {
  Note->CancelButtonPressed();
  EXPECT_TRUE(IsGone());
  EXPECT_THAT(Arrived(), IsEmpty());
  EXPECT_FALSE(Phone.Screen->IsLocked);
}

}  // namespace
}  // namespace plom
