/*
 * Drives the screens for creating, editing, moving, viewing and linking tags against a demo
 * server, with simulated frames, input, camera and microphone. A typical test opens a screen,
 * clicks its buttons, waits for states of the screen, and then compares the server's copy of the
 * tag with the marker in the scene. The helpers share one reference to the open screen, which
 * turns null when the screen is destroyed, and the tests use this to notice that a screen has
 * closed. Server faults must be added before the click that sends the request. Comments serve as
 * search keys on the server, so a test that looks up a tag needs a comment that no other tag there
 * has.
 */
#include "DemoSceneTest.h"
#include "DepthIndicators.h"
#include "Localisation.h"
#include "MediaApiClient.h"
#include "PermissionScreenController.h"
#include "PositionAccuracyManager.h"
#include "StoredMedia.h"
#include "TagCreationController.h"
#include "TagEditingController.h"
#include "TagMarker.h"
#include "TagMenuController.h"
#include "TestMicrophone.h"

namespace plom {
namespace {

using State = TagCreationState;

// Holds one creation or editing screen at a time, because the helpers act on the screen that was
// opened last. GoogleTest builds a new fixture for each test, so the microphone, the screen and
// the selected tag start afresh.
class TagScreensTest : public DemoSceneTest {
 protected:
  // Prepares what the tests rely on before a tag or screen exists: the texts, the template for
  // markers and the camera's place. From the origin, the unturned camera looks along the z axis,
  // which points north. So a tag placed 3 m ahead is expected at (0, 0, 3).
  TagScreensTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    Scene->Tags().MarkerTemplate = &BuildTagMarker;
    CameraObject->SetPosition({0, 0, 0});
    Scene->OnTagSelected.AddListener(&*RoutineHost, [this](const TagPtr& tag) { SelectedTag = tag; });
  }

  TagCreationController& OpenTagCreation() {
    auto& screen = OpenScreen<TagCreationController>(BuildTagCreation, "TagCreation");
    screen.Initialize(&SingletonOf<ICursorState>());
    return ObserveScreen(screen);
  }
  // Opens the same controller in one of two modes. With isMovingTag, the screen starts in
  // PositionTranslation and submits straight from there. Otherwise it starts with the form in
  // ContentEditing.
  TagEditingController& OpenTagEditing(const TagPtr& tag, bool isMovingTag) {
    auto& screen = OpenScreen<TagEditingController>(BuildTagEditing, "TagEditing");
    const Ref<ICursorState> cursor = &SingletonOf<ICursorState>();
    isMovingTag ? screen.InitializePlacement(tag, cursor) : screen.InitializeEditing(tag, cursor);
    return ObserveScreen(screen);
  }
  // Makes a screen the target of the helpers and does the job of its owner: when the screen asks
  // to be closed, it is destroyed. Both controllers are stored through their common base, so the
  // helpers work for creating and for editing. The selection is reset here, so a tag that an
  // earlier screen selected cannot satisfy a later check.
  template <class Controller>
  Controller& ObserveScreen(Controller& screen) {
    TagScreen = &screen;
    SelectedTag = nullptr;
    // The screen only requests its closing, so without this listener it would stay open and
    // WaitUntilClosed would fail. The check inside fixes the order: first the close request, then
    // the selection of the tag.
    screen.OnCloseRequested.AddListener(&*RoutineHost, [this] {
      EXPECT_FALSE(SelectedTag) << "the tag was selected before the panels of the scene were visible again";
      Destroy(Ref<SceneObject>(&TagScreen->Object()));
    });
    return screen;
  }
  // A failed ASSERT leaves only this function, and the calling test goes on. The state's name in
  // the message shows which wait has failed.
  void WaitForState(State state) {
    ASSERT_TRUE(Rig.RunUntil([&] { return TagScreen->CurrentState() == state; })) << ToText(state);
  }
  // Makes one attempt to move the tag that the server rejects, and leaves the screen in
  // PositionTranslation with the preview at the new distance. The fault applies once, so the
  // caller's next attempt gets through.
  void MoveTagWithError(float metresAhead) {
    WaitForState(State::PositionTranslation);
    TagScreen->PositionTranslationScreen->SetObjectDistance(metresAhead);
    Wait(0.7);  // waits until the preview is at its new distance
    Server.AddFault({.Path = "/teams/north/tags", .Status = 500, .Times = 1});
    ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton, State::Submitting);
    WaitForState(State::PositionTranslation);
  }
  // Waits until the close listener has destroyed the screen and TagScreen has turned null. The
  // extra frames afterwards let follow-up work happen, such as the selection of the tag, before
  // the test checks it. The result is false if the screen stays open, so callers wrap the call in
  // ASSERT_TRUE.
  bool WaitUntilClosed() {
    const bool isScreenClosed = Rig.RunUntil([&] { return !TagScreen; });
    Rig.RunFrames();
    return isScreenClosed;
  }
  // For a submission, tests wait for Submitting first and then for the state to which the screen
  // returns. Waiting only for the second state could succeed at once, because the screen is still
  // in it when the button is clicked.
  void ClickAndWaitFor(const Ref<Button>& button, State next) {
    button->Click();
    WaitForState(next);
  }
  // Clicks the last button in the dialog's row, which is the one that confirms. The dialog must be
  // open already, so call this right after the click that asks for confirmation.
  void ConfirmDialog(const char* layout = "Horizontal") const {
    TagScreen->Dialog->Object().FindChild(layout)->FindChild("Container")->Children().back()->Get<Button>()->Click();
  }

  // Alternates input frames with layout passes. Tests call it before they read screen rectangles
  // or press at a computed position, because these depend on a finished layout. Several rounds let
  // changes that depend on the previous layout settle, such as scrolling.
  void DrawFrames(SceneObject& screen) {
    for (int i = 0; i < 5; ++i) {
      Rig.RunInputFrame();
      LayOutNow(screen);
    }
  }
  // Swipes vertically with 100 pixels for each centimetre, and a negative value swipes down. The
  // tests expect one metre of tag distance for each centimetre: DragUp(3.4f) goes from y = 400 to
  // y = 740 and moves a preview from 1 m to 4.4 m.
  void DragUp(float centimetres) {
    const Vector2 start(200, 400), end = start + Vector2(0, 100 * centimetres);
    Rig.Press(start);
    Rig.MoveTo(end);
    Rig.Release(end);
  }

  // Returns the tag with this comment from the server, or null.
  TagPtr FindTagOnServer(std::string_view comment, int radiusInMetres = 100) {
    // Asks the server itself instead of the scene, so the result shows what was really stored. The
    // search is centred on Site, so a tag placed farther away needs a larger radius. The first
    // match is returned as a new object, which is never the same pointer as the scene's tag.
    const TagsApiClient client(Server.Url(), SessionProperties());
    for (const TagViewModel& tag : Run(client.GetTagsInRadius("acme", "north", Site, radiusInMetres)).Result())
      if (tag.Comment == comment) return std::make_shared<TagViewModel>(tag);
    return nullptr;
  }
  // Adds a tag to the server and the scene. Its photo is missing on the server, and its voice message is 2 s long.
  TagPtr AddTagOnServer() {
    const MediaApiClient mediaClient(Server.Url(), SessionProperties());
    // 88,200 samples make 2 s at 44,100 samples per second. The tests rely on this length when
    // they expect "00:02" or a duration of exactly 2.
    const SoundClip clip{.Samples = std::vector<float>(88200, 0.5f)};
    const std::string recordingUrl =
        Run(mediaClient.UploadFile("a.wav", EncodeWav(clip), "TagsAudio", "audio/vnd.wave")).Result();
    const TagsApiClient client(Server.Url(), SessionProperties());
    const GeoCoordinate location(Site.Latitude + 0.00004, Site.Longitude, 1);  // 4.4 m in front of the camera
    const auto tag =
        std::make_shared<TagViewModel>(Run(client.CreateTag("acme", "north",
                                                            {.Location = location,
                                                             .Type = TagType::Critical,
                                                             .LinkedObject = CreateUnloadedPlacemark(),
                                                             .Comment = "Leak",
                                                             .PhotoUrl = Server.Url() + "/files/missing/photo.jpg",
                                                             .RecordingUrl = recordingUrl}))
                                           .Result());
    // The scene gets the same object that the test receives, including the ID that the server has
    // assigned. Tests can therefore find the marker with tag->Id and compare selected tags by
    // pointer.
    Scene->CreateTag(tag, location, Site);
    Rig.RunFrames(2);
    return tag;
  }
  // Builds the data of a placemark without adding it to the scene. The link must therefore survive
  // creating and editing from this data alone, which tests check with the ID "far-1" and the layer
  // "Gas".
  static PlacemarkPtr CreateUnloadedPlacemark() {
    const auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
    placemark->Id = "far-1";
    placemark->ObjectType = ObjectType::Line;
    placemark->LayerName = "Gas";
    placemark->DataSourceId = *Guid::Parse("01234567-89ab-cdef-0123-456789abcdef");
    return placemark;
  }

  // Is installed before the constructor's body runs, so it is in place before a test can open a
  // screen that records.
  const std::shared_ptr<TestMicrophone> Microphone = TestMicrophone::Install();
  // The screen that was opened last. It is null before the first screen opens and after a screen
  // was destroyed, so do not use it after WaitUntilClosed.
  Ref<BaseTagCreationBehaviour> TagScreen;
  // The last tag that the scene reported as selected since the current screen was opened, or null.
  // Cancelling or finishing a move selects the tag, while editing its content does not.
  TagPtr SelectedTag;
};

// Fills in every part of a tag and sends it three times. The first attempt fails at the voice
// message, the second at the tag itself, and the third succeeds.
TEST_F(TagScreensTest, SendsCompleteTagAfterFailedSending) {
  OpenTagCreation();
  WaitForState(State::PositionTranslation);
  TagScreen->PositionTranslationScreen->SetObjectDistance(3);
  Wait(0.7);  // waits until the preview is at its new distance
  ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton, State::ContentEditing);
  EXPECT_FALSE(TagScreen->PositionTranslationScreen->Object().IsActive());
  // The toggle at index 2 stands for TagType::Warning, as the check of the stored tag below shows.
  TagScreen->Toggles.at(2).Toggle->SetOn(true);
  TagScreen->Content->TextNoteInputField->SetText("Cover rattles");
  ClickAndWaitFor(TagScreen->Content->PhotoButtonPairController->AddMediaButton, State::CapturingPhoto);
  ClickAndWaitFor(TagScreen->MakePhotoButton, State::ContentEditing);
  ClickAndWaitFor(TagScreen->Content->AudioButtonPairController->AddMediaButton, State::RecordingVoice);
  Rig.RunUntil([&] { return TagScreen->VoiceRecorder->RecordingTimer->ElapsedSeconds() >= 2; });
  ClickAndWaitFor(TagScreen->VoiceRecorder->StopButton, State::ContentEditing);
  ClickAndWaitFor(TagScreen->Content->LinkedPlacemarkPreview->LinkButtonPair->AddMediaButton, State::LinkingTag);
  // Raises the event directly instead of aiming at a placemark. LinksOnlyPlacemarkUnderCursor
  // covers how the picker chooses one.
  TagScreen->LinkScreen->PlacemarkSelected.Invoke(CreateUnloadedPlacemark());
  WaitForState(State::ContentEditing);

  // Each fault hits one request, and after each failure the form must be open again with its input
  // intact. The order matters for the request counts below, because the upload of the voice
  // message has to fail before the tag is sent.
  for (const char* failingPath : {"/api/media/TagsAudio", "/teams/north/tags"}) {
    Server.AddFault({.Path = failingPath, .Status = 500, .Times = 1});
    ClickAndWaitFor(TagScreen->Content->SubmitButton, State::Submitting);
    WaitForState(State::ContentEditing);
    EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/tag_error_message"));
  }
  TagScreen->Content->SubmitButton->Click();
  ASSERT_TRUE(WaitUntilClosed());
  EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/tag_creation_success_message"));
  // Files that were uploaded successfully are not sent again. The photo needs one request for all
  // three attempts. The voice message needs two: the first attempt fails, the second uploads it,
  // and the third reuses it.
  EXPECT_EQ(RequestCount("/api/media/TagsImage"), 1);
  EXPECT_EQ(RequestCount("/api/media/TagsAudio"), 2);

  const TagPtr tag = FindTagOnServer("Cover rattles");
  ASSERT_TRUE(tag);
  EXPECT_EQ(tag->Type, TagType::Warning);
  EXPECT_EQ(tag->ObjectId, "far-1");
  EXPECT_EQ(tag->CreatorDevice, "Model 7");
  // Recording stops a little after the timer reaches 2 s, so the clip is expected to last 2.1 s,
  // give or take 0.15 s.
  EXPECT_NEAR(Run(LoadRecording(tag->Recording)).Result()->DurationSeconds(), 2.1, 0.15);
  EXPECT_EQ(Run(LoadPhoto(tag->Photo)).Result()->Width(), 400);
  const Ref<TagPreviewController> marker = Scene->GetTagById(tag->Id);
  ASSERT_TRUE(marker);
  EXPECT_LT(glm::distance(marker->Object().Position(), Vector3(0, 0, 3)), 0.05f);
  // The altitude of a stored tag is its height above the terrain, not its height in the scene.
  EXPECT_NEAR(tag->GeoLocation.Altitude, Scene->HeightAboveTerrain({0, 0, 3}), 0.05);
  EXPECT_FALSE(FindObject("TagPreview"));
}

// The user taps "Place" before the preview starts to follow the camera. The tag must be 1 m in front of the camera.
TEST_F(TagScreensTest, QuicklyPlacedTagIsOneMetreAhead) {
  // One metre ahead of z = 10 is z = 11. The test does not wait for the preview as other tests do,
  // so a tag placed at the preview's first position instead of in front of the camera would be
  // noticed.
  CameraObject->SetPosition({20, 1.5f, 10});
  OpenTagCreation();
  WaitForState(State::PositionTranslation);
  ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton, State::ContentEditing);
  TagScreen->Content->TextNoteInputField->SetText("Here");
  TagScreen->Content->SubmitButton->Click();
  ASSERT_TRUE(WaitUntilClosed());
  const TagPtr tag = FindTagOnServer("Here");
  ASSERT_TRUE(tag);
  // Leaves out the altitude, so that only the horizontal distance counts. The expected point is on
  // the ground for the same reason.
  const GeoCoordinate location(tag->GeoLocation.Latitude, tag->GeoLocation.Longitude);
  EXPECT_LT(DistanceBetween(location, LocationManager->GetLocation({20, 0, 11})), 0.05);
}

// While tracking is lost, the preview moves with the camera, so the user cannot place the tag on the street.
TEST_F(TagScreensTest, DoesNotPlaceTagWhileTrackingIsLost) {
  // Switches the tracking state and runs two frames, so that the screen can react before the test
  // continues.
  const auto setTracking = [&](bool works) {
    Ar->TrackingState = works ? ArTrackingState::SessionTracking : ArTrackingState::Limited;
    Rig.RunFrames(2);
  };
  const TagPtr tag = AddTagOnServer();
  for (const bool isMovingTag : {false, true}) {
    // The two functions return references to different types, so both results are cast to void to
    // make the conditional expression valid.
    isMovingTag ? void(OpenTagEditing(tag, true)) : void(OpenTagCreation());
    WaitForState(State::PositionTranslation);
    setTracking(false);
    // Clears older messages, so that the text checked below can only come from the click that
    // follows.
    Notifications->Texts.clear();
    TagScreen->PositionTranslationScreen->NextButton->Click();
    // Gives a click that was wrongly accepted enough time to change the state. Without this wait,
    // the check could pass too early.
    Wait(0.7);
    ASSERT_EQ(TagScreen->CurrentState(), State::PositionTranslation);
    EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/does_not_count_while_lost"));
    setTracking(true);
    CameraObject->SetPosition({2, 0, 0});
    Wait(0.7);
    EXPECT_NEAR(FindObject("TagPreview")->Position().x, 2, 0.01);
    // The same button leads to different states: a moved tag is submitted at once, while a new tag
    // still needs its content.
    ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton,
                    isMovingTag ? State::Submitting : State::ContentEditing);
    Destroy(Ref<SceneObject>(&TagScreen->Object()));
    Rig.RunFrames(2);
  }
}

// At first, the preview covers the object at which the user aims. So a hint explains how to move the preview away.
TEST_F(TagScreensTest, HintExplainsHowToMoveTagAway) {
  const auto isHintVisible = [&] {
    return std::ranges::any_of(
        TagScreen->PositionTranslationScreen->Object().GetAllInChildren<TextGraphic>(),
        [](const TextGraphic* text) { return text->Text() == "Drag up to move it away, down to bring it closer."; });
  };
  OpenTagCreation();
  WaitForState(State::PositionTranslation);
  // The preview starts 1 m ahead, so 3.4 cm bring it to 4.4 m.
  DragUp(3.4f);
  Wait(0.7);  // waits until the preview is at its new distance
  EXPECT_TRUE(isHintVisible());
  EXPECT_NEAR(FindObject("TagPreview")->Position().z, 4.4, 0.01);
  TagScreen->PositionTranslationScreen->NextButton->Click();
  // The camera turns after the click but before the form is open. The preview must stay at z =
  // 4.4, so the click has to fix its position and not the later change of state.
  CameraObject->SetEuler({50, 0, 0});  // the user lowers the phone to type
  WaitForState(State::ContentEditing);
  EXPECT_NEAR(FindObject("TagPreview")->Position().z, 4.4, 0.01);
  EXPECT_FALSE(isHintVisible());
}

// The server refuses the tag after its files were uploaded. The next attempt must send the new photo and voice message.
TEST_F(TagScreensTest, SendsRetakenPhotoInsteadOfUploadedPhoto) {
  OpenTagCreation();
  WaitForState(State::PositionTranslation);
  ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton, State::ContentEditing);
  TagScreen->Content->TextNoteInputField->SetText("Cover rattles");
  const auto takePhoto = [&] {
    ClickAndWaitFor(TagScreen->Content->PhotoButtonPairController->AddMediaButton, State::CapturingPhoto);
    ClickAndWaitFor(TagScreen->MakePhotoButton, State::ContentEditing);
  };
  // Stops the recording once the timer has reached the given time, so the clip becomes slightly
  // longer than requested.
  const auto recordVoice = [&](double seconds) {
    ClickAndWaitFor(TagScreen->Content->AudioButtonPairController->AddMediaButton, State::RecordingVoice);
    Rig.RunUntil([&] { return TagScreen->VoiceRecorder->RecordingTimer->ElapsedSeconds() >= seconds; });
    ClickAndWaitFor(TagScreen->VoiceRecorder->StopButton, State::ContentEditing);
  };
  takePhoto();
  recordVoice(1);
  Server.AddFault({.Path = "/teams/north/tags", .Status = 500, .Times = 1});
  ClickAndWaitFor(TagScreen->Content->SubmitButton, State::Submitting);
  WaitForState(State::ContentEditing);
  takePhoto();
  recordVoice(3);
  TagScreen->Content->SubmitButton->Click();
  ASSERT_TRUE(WaitUntilClosed());
  const TagPtr tag = FindTagOnServer("Cover rattles");
  ASSERT_TRUE(tag);
  // The first attempt has already uploaded a photo and a voice message. The number in the URL
  // tells the retaken photo from the first one, because both would otherwise look alike here.
  EXPECT_NE(tag->Photo.find("/files/3/"), std::string::npos) << tag->Photo << " is the old photo";
  // The first recording lasts about 1.1 s, far outside the tolerance around 3.1 s, so the old
  // voice message cannot pass.
  EXPECT_NEAR(Run(LoadRecording(tag->Recording)).Result()->DurationSeconds(), 3.1, 0.15);
}

// The photo cannot be saved, because JPG files are limited to 65,500 pixels in width.
TEST_F(TagScreensTest, FailedPhotoShowsMessageAndKeepsOldPhoto) {
  OpenTagCreation();
  WaitForState(State::PositionTranslation);
  ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton, State::ContentEditing);
  const ButtonPairController& photoRow = *TagScreen->Content->PhotoButtonPairController;
  ClickAndWaitFor(photoRow.AddMediaButton, State::CapturingPhoto);
  ClickAndWaitFor(TagScreen->MakePhotoButton, State::ContentEditing);
  // The photo takes its width from the screen, and 70,000 pixels exceed the limit of 65,500. A
  // height of one pixel keeps the image small in memory.
  SetScreenSize(70000, 1);
  ClickAndWaitFor(photoRow.AddMediaButton, State::CapturingPhoto);
  // The screen returns to the form after a failed photo just as after a successful one. Only the
  // message and the photo that is still there show what happened.
  ClickAndWaitFor(TagScreen->MakePhotoButton, State::ContentEditing);
  EXPECT_EQ(Notifications->LastText(), Localise("NoteCreation/photo_failed"));
  EXPECT_TRUE(photoRow.IsMediaRecorded());
}

// The relief of the ground is shown only while the screen is open: the surface is flat before,
// uneven during placement, and flat again at the end.
TEST_F(TagScreensTest, SceneMovementDoesNotMovePlacedTag) {
  ASSERT_TRUE(Scene->IsSurfaceFlat());
  OpenTagCreation();
  EXPECT_FALSE(Scene->IsSurfaceFlat());
  WaitForState(State::PositionTranslation);
  TagScreen->PositionTranslationScreen->SetObjectDistance(3);
  Wait(0.7);
  // The expected location and height are taken before the scene moves, because afterwards the
  // point (0, 0, 3) belongs to another place on the map.
  const GeoCoordinate placedLocation = LocationManager->GetLocation({0, 0, 3}).IgnoreAltitude();
  const float placedHeight = Scene->HeightAboveTerrain({0, 0, 3});
  ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton, State::ContentEditing);
  // Lifts the scene by 1 m and shifts it by 5 m between placing and submitting. If the location
  // were worked out from the scene position only on submission, it would be about 5 m off, far
  // more than the allowed 0.05 m.
  Scene->LiftSceneRoot(1);
  Scene->TranslateSceneRoot(Vector3(5, 0, 0), false);
  TagScreen->Content->TextNoteInputField->SetText("Here");
  TagScreen->Content->SubmitButton->Click();
  ASSERT_TRUE(WaitUntilClosed());
  const TagPtr tag = FindTagOnServer("Here");
  ASSERT_TRUE(tag);
  EXPECT_LT(GeoCoordinate::Distance(placedLocation, {tag->GeoLocation.Latitude, tag->GeoLocation.Longitude}), 0.05);
  EXPECT_NEAR(tag->GeoLocation.Altitude, placedHeight, 0.05);
  EXPECT_TRUE(Scene->IsSurfaceFlat());
}

// The user has just unlocked the phone. In the second case, they have driven 250 m, and the scene is at the old place.
TEST_F(TagScreensTest, PlacesTagAtNewSiteAfterDrive) {
  auto& accuracyManager = RoutineHost->Object().Add<PositionAccuracyManager>();
  accuracyManager.SetEnabled(false);  // only this test decides if the scene is reliable
  accuracyManager.MarkSceneReliable();
  // Comes after MarkSceneReliable, so the screen opens with a scene that was reliable before and a
  // position that is now in doubt.
  accuracyManager.MarkPositionUncertain();
  for (const double metresDriven : {0, 250}) {
    SetFix(3, metresDriven, 0, 4);
    OpenTagCreation();
    WaitForState(State::PositionTranslation);
    ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton, State::ContentEditing);
    // Gives each pass its own comment, so the second search cannot find the tag of the first pass.
    const std::string comment = Format("after {0} m", metresDriven);
    TagScreen->Content->TextNoteInputField->SetText(comment);
    TagScreen->Content->SubmitButton->Click();
    ASSERT_TRUE(WaitUntilClosed());
    // After the drive, the tag is about 251 m from Site, which is outside the default radius of
    // 100 m.
    const TagPtr tag = FindTagOnServer(comment, 500);
    ASSERT_TRUE(tag);
    // The tag lies 1 m ahead of the user, in the direction of the drive. So the distances are 0 +
    // 1 = 1 m and 250 + 1 = 251 m.
    EXPECT_NEAR(DistanceBetween({tag->GeoLocation.Latitude, tag->GeoLocation.Longitude}, Site), metresDriven + 1, 0.2);
  }
}

TEST_F(TagScreensTest, PlaceButtonIgnoresSecondTap) {
  OpenTagCreation();
  WaitForState(State::PositionTranslation);
  // Both clicks happen without a frame between them, so the second one arrives before the screen
  // has had time to change. The wait afterwards would reveal a second step that it set off.
  for (int tap = 0; tap < 2; ++tap) TagScreen->PositionTranslationScreen->NextButton->Click();
  Rig.Wait(2);
  ASSERT_TRUE(TagScreen);
  EXPECT_EQ(TagScreen->CurrentState(), State::ContentEditing);
}

TEST_F(TagScreensTest, ScrollsToEndOfPastedText) {
  OpenTagCreation();
  WaitForState(State::PositionTranslation);
  ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton, State::ContentEditing);
  InputField& commentField = *TagScreen->Content->TextNoteInputField;
  // The field needs the focus before text is typed, and it must have been laid out once, so that
  // the pasted text changes an existing layout.
  commentField.Focus();
  DrawFrames(TagScreen->Object());
  std::string pastedText;
  // The text has 40 times 22, or 880, characters, which is too much for the visible part of the
  // form.
  for (int i = 0; i < 40; ++i) pastedText += "Close valve 12 first. ";
  Rig.Type({.Text = pastedText});
  DrawFrames(TagScreen->Object());
  // The list's parent is the visible window, and the list scrolls inside it. The caret must lie
  // within this window, with one pixel of tolerance for rounding.
  const Rectangle visibleFormArea = RectOf(*TagScreen->Content->List->Parent()).ScreenRectangle();
  const Rectangle caret = RectOf(commentField.Caret->Object()).ScreenRectangle();
  EXPECT_GE(caret.Minimum.y, visibleFormArea.Minimum.y - 1);
  EXPECT_LE(caret.Maximum.y, visibleFormArea.Maximum.y + 1);
}

TEST_F(TagScreensTest, RefusedMicrophoneReturnsToForm) {
  OpenTagCreation();
  WaitForState(State::PositionTranslation);
  ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton, State::ContentEditing);
  Phone.Permissions->DoesUserAgree = false;
  // Uses a plain click, because RecordingVoice is not reached when the user refuses the
  // microphone.
  TagScreen->Content->AudioButtonPairController->AddMediaButton->Click();
  Ref<PermissionScreenController> permissionScreen;
  ASSERT_TRUE(
      Rig.RunUntil([&] { return static_cast<bool>(permissionScreen = FindComponent<PermissionScreenController>()); }));
  EXPECT_FALSE(TagScreen->Content->Object().IsActiveSelf());
  // The form must be back as soon as the permission screen is hidden. No frame runs between this
  // call and the next check.
  permissionScreen->HidePermissionScreen();
  EXPECT_TRUE(TagScreen->Content->Object().IsActiveSelf());
  EXPECT_FALSE(TagScreen->Content->AudioButtonPairController->IsMediaRecorded());

  TagScreen->Content->Panel->CloseRequested.Invoke();
  ConfirmDialog();
  ASSERT_TRUE(WaitUntilClosed());
  EXPECT_FALSE(FindObject("TagPreview"));
}

TEST_F(TagScreensTest, EditingKeepsUnchangedFields) {
  const TagPtr tag = AddTagOnServer();
  OpenTagEditing(tag, false);
  WaitForState(State::ContentEditing);
  TagScreen->Content->TextNoteInputField->SetText("Leak, getting worse");
  // The screen downloads the existing voice message after it has opened. The test waits for it,
  // since the length shown on the button is known only then.
  ASSERT_TRUE(Rig.RunUntil([&] { return TagScreen->VoiceRecorder->RecordedAudioClip.has_value(); }));
  EXPECT_EQ(TagScreen->Content->AudioButtonPairController->Text->Text(), "00:02");

  Server.AddFault({.Path = "/teams/north/tags", .Status = 500, .Times = 1});
  ClickAndWaitFor(TagScreen->Content->SubmitButton, State::Submitting);
  WaitForState(State::ContentEditing);
  // A failed submission must leave the scene's tag as it was, although the form already contains
  // the new comment.
  EXPECT_EQ(Scene->GetTagById(tag->Id)->TagModel->Comment, "Leak");

  TagScreen->Content->SubmitButton->Click();
  ASSERT_TRUE(WaitUntilClosed());
  const TagPtr changedTag = FindTagOnServer("Leak, getting worse");
  ASSERT_TRUE(changedTag);
  // The photo does not exist on the server and so cannot be downloaded. Its URL must be kept all
  // the same, because the user has not removed the photo.
  EXPECT_EQ(changedTag->Photo, tag->Photo);
  EXPECT_EQ(Run(LoadRecording(changedTag->Recording)).Result()->DurationSeconds(), 2);
  EXPECT_EQ(changedTag->ObjectId, "far-1");
  EXPECT_EQ(changedTag->LayerName, "Gas");
  EXPECT_EQ(changedTag->Type, TagType::Critical);
  EXPECT_EQ(Scene->GetTagById(tag->Id)->TagModel->Comment, "Leak, getting worse");
  EXPECT_TRUE(Scene->GetTagById(tag->Id)->Object().IsActiveSelf());
  EXPECT_FALSE(SelectedTag);
}

TEST_F(TagScreensTest, RemovesPhotoVoiceMessageAndLink) {
  const TagPtr tag = AddTagOnServer();
  OpenTagEditing(tag, false);
  WaitForState(State::ContentEditing);
  // The three rows share one controller type, so the same steps apply to each: the entry is there,
  // it is removed, and it is gone only after the dialog was confirmed.
  for (const ButtonPairController* formRow :
       {&*TagScreen->Content->PhotoButtonPairController, &*TagScreen->Content->AudioButtonPairController,
        &*TagScreen->Content->LinkedPlacemarkPreview->LinkButtonPair}) {
    EXPECT_TRUE(formRow->IsMediaRecorded());
    formRow->RemoveButton->Click();
    ConfirmDialog();
    EXPECT_FALSE(formRow->IsMediaRecorded());
  }
  TagScreen->Content->SubmitButton->Click();
  ASSERT_TRUE(WaitUntilClosed());
  const TagPtr changedTag = FindTagOnServer("Leak");
  // Joins the three fields, so that one comparison covers them all.
  EXPECT_EQ(changedTag->Photo + changedTag->Recording + changedTag->ObjectId, "");
}

TEST_F(TagScreensTest, MovesTagOnlyAfterServerAcceptsIt) {
  const TagPtr tag = AddTagOnServer();
  const Vector3 positionBeforeMove = Scene->GetTagById(tag->Id)->Object().Position();
  OpenTagEditing(tag, true);
  WaitForState(State::PositionTranslation);
  // During a move, the real marker is hidden and a ghost marks its old place. Cancelling must undo
  // both.
  EXPECT_FALSE(Scene->GetTagById(tag->Id)->Object().IsActiveSelf());
  EXPECT_TRUE(FindObject("GhostTag"));
  Scene->CreateTag(tag, tag->GeoLocation.ToGeoCoordinate(), Site);  // simulates that the scene reloads its tags
  Rig.RunFrames(2);
  // The reload has created the marker anew, and the new one must be hidden as well. Otherwise the
  // tag would appear next to its ghost.
  EXPECT_FALSE(Scene->GetTagById(tag->Id)->Object().IsActiveSelf());
  TagScreen->PositionTranslationScreen->CloseButton->Click();
  ConfirmDialog();
  ASSERT_TRUE(WaitUntilClosed());
  EXPECT_EQ(SelectedTag, tag);
  EXPECT_FALSE(FindObject("GhostTag") || FindObject("TagPreview"));
  EXPECT_TRUE(Scene->GetTagById(tag->Id)->Object().IsActiveSelf());

  OpenTagEditing(tag, true);
  MoveTagWithError(2);
  // The marker's height has changed slightly, because the relief of the ground is visible now.
  EXPECT_LT(glm::distance(Scene->GetTagById(tag->Id)->Object().Position(), positionBeforeMove), 0.02f);
  Scene->TranslateSceneRoot(Vector3(3, 0, 0), false);  // the scene moves before the second attempt
  TagScreen->PositionTranslationScreen->NextButton->Click();
  ASSERT_TRUE(WaitUntilClosed());
  // The second attempt keeps the place on the map, not the position in the scene. The preview
  // stood at (0, 0, 2), and the scene then moved by (3, 0, 0), so the marker belongs at (3, 0, 2).
  EXPECT_LT(glm::distance(Scene->GetTagById(tag->Id)->Object().Position(), Vector3(3, 0, 2)), 0.05f);
  ASSERT_TRUE(SelectedTag);
  EXPECT_EQ(SelectedTag->Recording, tag->Recording);
  // The selected tag carries the new location, while the tag passed to the screen still has the
  // old one. The move therefore produces a new object instead of changing the given one.
  EXPECT_NE(SelectedTag->GeoLocation.Latitude, tag->GeoLocation.Latitude);
}

// After a failed move, the preview keeps its new position when the user turns the phone. Only a swipe makes the preview
// follow the camera again.
TEST_F(TagScreensTest, PreviewIgnoresCameraTurnsAfterFailedMove) {
  OpenTagEditing(AddTagOnServer(), true);
  MoveTagWithError(2);
  // The camera now looks along the x axis, so a preview that still followed it would leave (0, 0,
  // 2).
  CameraObject->SetEuler({0, 90, 0});
  Rig.Press({200, 300});
  Rig.MoveTo({200, 301});  // a tap during which the finger moves by one pixel
  Rig.Release({200, 301});
  Wait(0.7);
  const SceneObject& preview = *FindObject("TagPreview");
  EXPECT_LT(glm::distance(preview.Position(), Vector3(0, 0, 2)), 0.01f);
  DragUp(1);
  Wait(0.7);
  // The swipe adds 1 m to the 2 m of the failed move, and the preview follows the camera again. So
  // it ends 3 m along the x axis.
  EXPECT_LT(glm::distance(preview.Position(), Vector3(3, 0, 0)), 0.01f);
}

TEST_F(TagScreensTest, StartingMoveKeepsDistanceOfFarTag) {
  const TagPtr tag = AddTagOnServer();
  // Puts the camera 20 m behind the origin. The tag is 4.4 m in front of the origin, so the
  // distance is about 24.5 m, including the small effect of its height.
  CameraObject->SetPosition({0, 0, -20});
  OpenTagEditing(tag, true);
  WaitForState(State::PositionTranslation);
  const auto& positionScreen = *TagScreen->PositionTranslationScreen;
  const float startDistance = positionScreen.Distance();
  EXPECT_NEAR(startDistance, 24.5, 0.2);
  // A distance beyond the maximum must neither grow nor jump back to the maximum. Swiping down
  // still shortens it, here by 2 m to about 22.5 m.
  DragUp(1);
  EXPECT_FLOAT_EQ(positionScreen.Distance(), startDistance) << "the tag is beyond the maximum distance already";
  DragUp(-2);
  EXPECT_FLOAT_EQ(positionScreen.Distance(), startDistance - 2);
  Rig.Wait(1);

  // A colleague moves the same tag. The user's own change is sent later, and must win.
  const TagsApiClient client(Server.Url(), SessionProperties());
  // 0.0005 degrees of latitude are about 56 m, so the colleague's location cannot be mistaken for
  // the user's.
  const GeoCoordinate locationSetByColleague(tag->GeoLocation.Latitude + 0.0005, tag->GeoLocation.Longitude, 1);
  Run(client.UpdateTag("acme", "north", tag->Id, {.Location = locationSetByColleague, .Comment = "Leak"})).Wait();
  positionScreen.NextButton->Click();
  ASSERT_TRUE(WaitUntilClosed());
  EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/tag_editing_success_message"));
  // The camera is at z = -20, so the marker belongs at about 24.5 - 2 - 20 = 2.5.
  EXPECT_NEAR(Scene->GetTagById(tag->Id)->Object().Position().z, startDistance - 2 - 20, 0.1);
}

TEST_F(TagScreensTest, ReloadsTagsAfterUnknownOutcome) {
  const TagPtr tag = AddTagOnServer();
  const char* unknownOutcomeKey = "SystemMessages/may_have_been_stored";
  OpenTagEditing(tag, true);
  WaitForState(State::PositionTranslation);
  TagScreen->PositionTranslationScreen->SetObjectDistance(2);
  Wait(0.7);
  // The server carries out the move, but its response gets lost. The screen cannot tell whether
  // the tag was moved and must say so instead of reporting a plain failure.
  Server.AddFault({.Path = "/tags/" + tag->Id.Text(), .IsResponseLost = true, .Times = 1});
  ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton, State::Submitting);
  WaitForState(State::PositionTranslation);
  EXPECT_EQ(Notifications->LastText(), Localise(unknownOutcomeKey));
  TagScreen->PositionTranslationScreen->CloseButton->Click();
  ConfirmDialog();
  ASSERT_TRUE(WaitUntilClosed());
  // The user has cancelled, yet the server has stored the move. The marker reaches z = 2 only if
  // the scene loads its tags again.
  EXPECT_TRUE(Rig.RunUntil([&] { return std::abs(Scene->GetTagById(tag->Id)->Object().Position().z - 2) < 0.05; }));

  // The same situation for a deletion: the tag is gone from the server, but the app receives a
  // gateway timeout. The marker must still disappear.
  Server.AddFault({.Path = "/teams/north/tags", .Status = 504, .IsResponseLost = true, .Times = 1});
  Scene->RemoveTag(tag->Id);
  ASSERT_TRUE(Rig.RunUntil([&] { return Notifications->LastText() == Localise(unknownOutcomeKey); }));
  EXPECT_TRUE(Rig.RunUntil([&] { return !Scene->GetTagById(tag->Id); }));
  Scene->RemoveTag(tag->Id);
  EXPECT_TRUE(
      Rig.RunUntil([&] { return Notifications->LastText() == Localise("SystemMessages/tag_resolved_message"); }));
}

// A colleague changes the tag on the server, but the scene still has the old tag. The user moves the tag, and then
// edits its type and comment. After an attempt with an unknown outcome, the user sends the old comment again.
TEST_F(TagScreensTest, KeepsColleaguesChangesInUnchangedFields) {
  const TagPtr tag = AddTagOnServer();
  const TagsApiClient client(Server.Url(), SessionProperties());
  const auto changeAsColleague = [&](const std::string& comment) {
    // An update replaces the whole tag on the server. Since the photo is left out here, the
    // colleague's change also removes it, which the last check of this test relies on.
    const TagsApiClient::Tag colleaguesTag{.Location = tag->GeoLocation.ToGeoCoordinate(), .Comment = comment};
    Run(client.UpdateTag("acme", "north", tag->Id, colleaguesTag)).Wait();
  };
  changeAsColleague("Gas leak: keep off");
  // Opens the screen with the old tag, whose comment is still "Leak". A move must not send this
  // comment, or it would overwrite the colleague's text.
  OpenTagEditing(tag, true);
  WaitForState(State::PositionTranslation);
  TagScreen->PositionTranslationScreen->SetObjectDistance(2);
  Wait(0.7);
  TagScreen->PositionTranslationScreen->NextButton->Click();
  ASSERT_TRUE(WaitUntilClosed());
  TagPtr changedTag = FindTagOnServer("Gas leak: keep off");
  ASSERT_TRUE(changedTag);
  EXPECT_NE(changedTag->GeoLocation.Latitude, tag->GeoLocation.Latitude);
  // The scene must also take over the colleague's comment from the server, not just the new
  // location.
  EXPECT_EQ(Scene->GetTagById(tag->Id)->TagModel->Comment, "Gas leak: keep off");

  OpenTagEditing(tag, false);
  WaitForState(State::ContentEditing);
  TagScreen->Toggles.at(2).Toggle->SetOn(true);
  TagScreen->Content->TextNoteInputField->SetText("Dry");
  // The server may have stored "Dry" although the app sees a timeout.
  Server.AddFault({.Path = "/tags/" + tag->Id.Text(), .Status = 504, .IsResponseLost = true, .Times = 1});
  ClickAndWaitFor(TagScreen->Content->SubmitButton, State::Submitting);
  WaitForState(State::ContentEditing);
  // The comment now equals the one in the old tag, so it looks unchanged. It must be sent
  // nevertheless, because the server may hold "Dry" since the last attempt.
  TagScreen->Content->TextNoteInputField->SetText(tag->Comment);
  TagScreen->Content->SubmitButton->Click();
  ASSERT_TRUE(WaitUntilClosed());
  changedTag = FindTagOnServer(tag->Comment);
  ASSERT_TRUE(changedTag);
  EXPECT_EQ(changedTag->Type, TagType::Warning);
  EXPECT_EQ(changedTag->Photo, "") << "the colleague has removed it";
}

TEST_F(TagScreensTest, KeepsInputAfterColleagueDeletedTag) {
  const TagPtr tag = AddTagOnServer();
  OpenTagEditing(tag, false);
  WaitForState(State::ContentEditing);
  TagScreen->Content->TextNoteInputField->SetText("Getting worse");
  // Deletes the tag behind the app's back while the form is open. The scene still shows the marker
  // until the submission reveals that the tag is gone.
  Run(TagsApiClient(Server.Url(), SessionProperties()).RemoveTag("acme", "north", tag->Id)).Wait();
  ClickAndWaitFor(TagScreen->Content->SubmitButton, State::Submitting);
  WaitForState(State::ContentEditing);
  EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/gone_from_record"));
  EXPECT_EQ(TagScreen->Content->TextNoteInputField->Text(), "Getting worse");
  EXPECT_FALSE(Scene->GetTagById(tag->Id));
  TagScreen->Content->Panel->CloseRequested.Invoke();
  ConfirmDialog();
  ASSERT_TRUE(WaitUntilClosed());
  // There is no marker left to select, so closing the form must not report a selection.
  EXPECT_FALSE(SelectedTag);
}

// The server stores the tag only after a gateway timeout, or after the user has closed the form. The tag must appear.
TEST_F(TagScreensTest, ShowsTagThatIsStoredLate) {
  for (const int gatewayStatus : {504, 0}) {
    SCOPED_TRACE(gatewayStatus);
    const std::string comment = Format("Cover {0}", gatewayStatus);
    OpenTagCreation();
    WaitForState(State::PositionTranslation);
    ClickAndWaitFor(TagScreen->PositionTranslationScreen->NextButton, State::ContentEditing);
    TagScreen->Content->TextNoteInputField->SetText(comment);
    // With status 504, the app gets a timeout and the server handles the request later. With 0,
    // the request itself is held back and the form stays in Submitting. The 600 s are far longer
    // than the test waits, so the tag is not stored before the faults are cleared.
    DemoServer::Fault fault{.Path = "/teams/north/tags", .Status = gatewayStatus, .Times = 1};
    fault.IsResponseLost = gatewayStatus != 0;
    (fault.IsResponseLost ? fault.HandledAfterSeconds : fault.DelaySeconds) = 600;
    Server.AddFault(fault);
    ClickAndWaitFor(TagScreen->Content->SubmitButton, State::Submitting);
    if (fault.IsResponseLost)
      WaitForState(State::ContentEditing);
    else
      while (Server.DelayedRequestCount() == 0) Rig.RunFrames(1, 0);
    // Removes the screen without its close request. In the second case, the request is still under
    // way at this moment, so showing the tag must not depend on the screen.
    Destroy(Ref<SceneObject>(&TagScreen->Object()));
    Rig.RunFrames(5);
    // Ends the delays, so the server can store the tag now, after the form has gone. The marker
    // must then appear within the following 17 s.
    Server.ClearFaults();
    Rig.Wait(17);
    const auto markers = FindComponents<TagPreviewController>();
    EXPECT_TRUE(std::ranges::any_of(markers, [&](auto* marker) { return marker->TagModel->Comment == comment; }));
  }
}

TEST_F(TagScreensTest, DeletingTagSucceedsAfterColleagueDeletedIt) {
  const TagPtr tag = AddTagOnServer();
  Run(TagsApiClient(Server.Url(), SessionProperties()).RemoveTag("acme", "north", tag->Id)).Wait();
  // The server no longer knows the tag, which is what the user wants. The app must therefore
  // report success and remove the marker.
  Scene->RemoveTag(tag->Id);
  ASSERT_TRUE(Rig.RunUntil([&] { return !Notifications->Texts.empty(); }));
  EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/tag_resolved_message"));
  Rig.RunFrames(5);
  EXPECT_FALSE(Scene->GetTagById(tag->Id));

  Notifications->Texts.clear();  // the user deletes the tag again, because its card is still open
  Scene->RemoveTag(tag->Id);
  ASSERT_TRUE(Rig.RunUntil([&] { return !Notifications->Texts.empty(); }));
  EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/tag_resolved_message"));
}

TEST_F(TagScreensTest, CardPlaysVoiceMessageAndDeletesTagOnce) {
  // Plays nothing and derives its progress from the app's clock. A clip of 2 s started at 10 s is
  // at 1.5 s when the clock shows 11.5 s, and it counts as finished from 12 s on. A negative start
  // time means that nothing plays.
  struct Speaker : ISpeaker {
    double StartedAt = -1;
    double Length = 0;
    int Play(const SoundClip& clip, float, bool) override {
      StartedAt = CurrentClock().MonotonicSeconds();
      Length = clip.DurationSeconds();
      return 1;
    }
    // Checks the start time first, because the position has no meaning while the speaker is
    // stopped.
    bool IsPlaying(int) const override { return StartedAt >= 0 && PositionSeconds(1) < Length; }
    double PositionSeconds(int) const override { return CurrentClock().MonotonicSeconds() - StartedAt; }
    void Stop(int) override { StartedAt = -1; }
  };
  CurrentPhone().Speaker = std::make_shared<Speaker>();
  const TagPtr tag = AddTagOnServer();
  // A fault needs the path alone, so the server's address is cut off the URL. The voice message
  // can only be played below if the app repeats its failed download.
  for (const std::string& fileUrl : {tag->Photo, tag->Recording})  // makes the first download of each file fail
    Server.AddFault({.Path = fileUrl.substr(Server.Url().size()), .Status = 502, .Times = 1});
  auto& menu = OpenScreen<TagMenuController>(BuildTagMenu, "TagMenu");
  menu.Initialize(tag);
  menu.VoiceMessagePlayer->StartPlayback();  // the voice message is not loaded yet
  EXPECT_FALSE(menu.VoiceMessagePlayer->IsPlaying());
  const TextGraphic& displayedTime = *menu.VoiceMessagePlayer->TimerText;
  ASSERT_TRUE(Rig.RunUntil([&] { return displayedTime.Text() == "00:02"; }));
  menu.VoiceMessagePlayer->StartPlayback();
  EXPECT_TRUE(Rig.RunUntil([&] { return displayedTime.Text() == "00:01"; }));
  EXPECT_TRUE(Rig.RunUntil([&] { return !menu.VoiceMessagePlayer->IsPlaying(); }, 3));
  // After playback, the display returns to the full length of the voice message.
  EXPECT_EQ(displayedTime.Text(), "00:02");

  menu.ResolveToggle->SetOn(true);
  // Closes the card twice in a row. The tag must be deleted once, so exactly one message is
  // expected.
  menu.Close();
  menu.Close();
  EXPECT_TRUE(Rig.RunUntil([&] { return !Notifications->Texts.empty(); }));
  EXPECT_EQ(Notifications->Texts, std::vector{Localise("SystemMessages/tag_resolved_message")});
  EXPECT_FALSE(FindTagOnServer("Leak"));
}

TEST_F(TagScreensTest, CannotEditTagMarkedForDeletion) {
  auto& menu = OpenScreen<TagMenuController>(BuildTagMenu, "TagMenu");
  menu.Initialize(AddTagOnServer());
  const SceneObject& buttonRow = *menu.ResolveToggle->Object().Parent()->Children().back();
  const auto canEdit = [&] {
    // For a row without buttons, all_of would return true. The check for false below therefore
    // also proves that the row has a button.
    return std::ranges::all_of(buttonRow.GetAllInChildren<Button>(), &Button::IsInteractable);
  };
  EXPECT_TRUE(canEdit());
  menu.ResolveToggle->SetOn(true);
  EXPECT_FALSE(canEdit());
  menu.ResolveToggle->SetOn(false);
  EXPECT_TRUE(canEdit());
}

// The card's content does not fit on a small phone. Scrolling back to the top must not close the card.
TEST_F(TagScreensTest, CardScrollsLongComment) {
  const TagPtr tag = AddTagOnServer();
  for (int i = 0; i < 40; ++i) tag->Comment += " Close valve 12 first.";
  tag->Comment += " Then valve 13, and never the other way round.";
  Phone.Screen->PixelsPerInch = 160;
  // Covers a small phone in portrait and in landscape format.
  for (const Vector2 screenSize : {Vector2(320, 480), Vector2(480, 320)}) {
    SCOPED_TRACE(screenSize.x);
    SetScreenSize(static_cast<int>(screenSize.x), static_cast<int>(screenSize.y));
    auto& menu = OpenScreen<TagMenuController>(BuildTagMenu, "TagMenu");
    const Ref<SceneObject> card = &menu.Object();
    int closeCount = 0;
    menu.PanelHidden.AddListener(&*RoutineHost, [&closeCount] { ++closeCount; });
    menu.Initialize(tag);
    DrawFrames(*card);
    EXPECT_EQ(menu.Comment->Text(), tag->Comment);
    const auto lowerEdgeOf = [](const auto& part) { return RectOf(part->Object()).ScreenRectangle().Minimum.y; };
    // The y axis points up, so the minimum is the lower edge. Content whose lower edge is less
    // than this value is cut off at the bottom.
    const float cardBottom = menu.Panel->ScreenRectangle().Minimum.y;
    EXPECT_LT(lowerEdgeOf(menu.Comment), cardBottom);
    // Swipes around y = 150, so the finger stays on the card in both directions: from 100 to 200
    // for 100 pixels, and from 200 to 100 for -100 pixels. The wait lets the scrolling come to
    // rest.
    const auto flickUp = [&](float pixels) {
      const Vector2 start(100, 150 - pixels / 2);
      Rig.Press(start);
      Rig.MoveTo(start + Vector2(0, pixels));
      Rig.Release(start + Vector2(0, pixels));
      Rig.Wait(1);
    };
    // Scrolls until the last control is visible. The limit of 20 swipes ends the loop if the card
    // does not scroll.
    for (int i = 0; i < 20 && lowerEdgeOf(menu.ResolveToggle) < cardBottom; ++i) flickUp(100);
    EXPECT_GT(lowerEdgeOf(menu.Comment), cardBottom);
    EXPECT_GT(lowerEdgeOf(menu.ResolveToggle), cardBottom);
    flickUp(-100);
    EXPECT_EQ(closeCount, 0);
    // Must happen within the loop, because the listener above refers to closeCount, which exists
    // only during this pass.
    Destroy(card);
    Rig.RunFrames(2);
  }
}

TEST_F(TagScreensTest, ShowsHeightOfTagUnderCursor) {
  // Must be set before the tag is added, because the marker is built at that time. The template is
  // static and would outlive the test, so the last line resets it.
  TagIndicatorController::DepthIndicatorTemplate = [](SceneObject& root) {
    root.Add<MobileDepthIndicatorController>();
  };
  const SceneObject& marker = Scene->GetTagById(AddTagOnServer()->Id)->Object();
  const auto& heightIndicator = *marker.Get<TagIndicatorController>();
  EXPECT_FALSE(heightIndicator.GetDepth());
  // Turns the camera straight to the marker. Before this, the camera looks along the ground and
  // passes below the tag, so there is no height yet.
  CameraObject->SetRotation(LookRotation(marker.Position() - CameraObject->Position()));
  Rig.RunFrames(3);
  ASSERT_TRUE(heightIndicator.GetDepth());
  // The height of 1 m comes from the altitude that AddTagOnServer gives the tag.
  EXPECT_NEAR(*heightIndicator.GetDepth(), 1, 0.01);
  CameraObject->SetEuler({0, 180, 0});
  Rig.RunFrames(3);
  EXPECT_FALSE(heightIndicator.GetDepth());
  TagIndicatorController::DepthIndicatorTemplate = nullptr;
}

TEST_F(TagScreensTest, LinksOnlyPlacemarkUnderCursor) {
  // Lets the test decide what is under the cursor, without moving the camera or casting rays.
  struct Cursor : Component, ICursorState {
    Ref<SceneObject> ObjectUnderCursor;
    RayHit Info;
    Vector3 GetFocusPoint() const override { return {}; }
    Ref<SceneObject> HitObject() const override { return ObjectUnderCursor; }
    const RayHit& HitInfo() const override { return Info; }
    bool IsGazingAtObject() const override { return static_cast<bool>(ObjectUnderCursor); }
  };
  const Ref<Cursor> cursor = &RoutineHost->Object().Add<Cursor>();
  const auto screenObject = SceneObject::Create("Screen");
  screenObject->Add<Canvas>();
  auto& linkScreen = AddPlacemarkPicker(*screenObject);
  linkScreen.Initialize(cursor);
  linkScreen.Object().SetActive(true);
  std::vector<PlacemarkPtr> selectedPlacemarks;
  linkScreen.PlacemarkSelected.AddListener(
      &*RoutineHost, [&](const PlacemarkPtr& placemark) { selectedPlacemarks.push_back(placemark); });
  const auto placemarks = SingletonOf<IPlacemarksManager>().GetAllPlacemasks();
  const PlacemarkRefPtr& placemark = placemarks.front();
  // Tries the button with nothing under the cursor, with an object that is not a placemark, and
  // with a placemark. Only the last click may select something, so one entry is expected.
  for (const Ref<SceneObject>& objectUnderCursor :
       {Ref<SceneObject>(), Ref(&RoutineHost->Object()), Ref(&placemark->Placemark())}) {
    cursor->ObjectUnderCursor = objectUnderCursor;
    Rig.RunFrames(2);
    linkScreen.SelectButton->Click();
  }
  EXPECT_EQ(selectedPlacemarks, std::vector{placemark->PlacemarkViewModel});
  EXPECT_TRUE(linkScreen.HighlightedCursor->IsActiveSelf());

  // Pressing the button shakes the phone, so the cursor leaves the placemark. This placemark must still be linked.
  selectedPlacemarks.clear();
  // In the first pass the cursor jumps to another placemark, and in the second it leaves for empty
  // space. What counts is the placemark at the time of the press, not of the release.
  for (const Ref<SceneObject>& nextObjectUnderCursor : {Ref(&placemarks.back()->Placemark()), Ref<SceneObject>()}) {
    cursor->ObjectUnderCursor = &placemark->Placemark();
    DrawFrames(*screenObject);
    // Is read after the frames were drawn, so that the press hits the button where it really is.
    const Vector2 buttonCentre = RectOf(linkScreen.SelectButton->Object()).ScreenRectangle().Centre();
    Rig.Press(buttonCentre);
    cursor->ObjectUnderCursor = nextObjectUnderCursor;
    Rig.MoveTo(buttonCentre);
    Rig.Release(buttonCentre);
  }
  // Two passes, each with the first placemark, give two equal entries.
  EXPECT_EQ(selectedPlacemarks, std::vector(2, placemark->PlacemarkViewModel));
}

}  // namespace
}  // namespace plom
