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

class TagScreensTest : public DemoSceneTest {
 protected:
  TagScreensTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    Scene->Tags().Marker = &BuildTagMarker;
    Eye->SetPosition({0, 0, 0});
    Scene->OnTagSelected.AddListener(&*Owner, [this](const TagPtr& tag) { Offered = tag; });
  }

  TagCreationController& OpenCreation() {
    auto& flow = OpenScreen<TagCreationController>(BuildTagCreation, "TagCreation");
    flow.Initialize(&SingletonOf<ICursorState>());
    return Begin(flow);
  }
  TagEditingController& OpenEditing(const TagPtr& tag, bool isMoved) {
    auto& flow = OpenScreen<TagEditingController>(BuildTagEditing, "TagEditing");
    const Ref<ICursorState> cursor = &SingletonOf<ICursorState>();
    isMoved ? flow.InitializePlacement(tag, cursor) : flow.InitializeEditing(tag, cursor);
    return Begin(flow);
  }
  template <class Controller>
  Controller& Begin(Controller& flow) {
    Flow = &flow;
    Offered = nullptr;
    flow.OnCloseRequested.AddListener(&*Owner, [this] {
      EXPECT_FALSE(Offered) << "the tag was offered before the scene's panels came back";
      Destroy(Ref<SceneObject>(&Flow->Object()));
    });
    return flow;
  }
  void Reach(State state) {
    ASSERT_TRUE(Rig.RunUntil([&] { return Flow->CurrentState() == state; })) << ToText(state);
  }
  void FailToMove(float metresAhead) {
    Reach(State::PositionTranslation);
    Flow->PositionTranslationScreen->SetDistance(metresAhead);
    Wait(0.7);  // until it stands there
    Server.Fail({.Path = "/teams/north/tags", .Status = 500, .Times = 1});
    Press(Flow->PositionTranslationScreen->NextButton, State::Submitting);
    Reach(State::PositionTranslation);
  }
  bool IsClosed() {
    const bool isClosed = Rig.RunUntil([&] { return !Flow; });
    Rig.RunFrames();
    return isClosed;
  }
  void Press(const Ref<Button>& button, State next) {
    button->Click();
    Reach(next);
  }
  void AnswerDialog(const char* layout = "Horizontal") const {
    Flow->Dialog->Object().FindChild(layout)->FindChild("Container")->Children().back()->Get<Button>()->Click();
  }

  void DrawFrames(SceneObject& screen) {
    for (int i = 0; i < 5; ++i) {
      Rig.Frame();
      LayOutNow(screen);
    }
  }
  void Drag(float centimetres) {  // up
    const Vector2 start(200, 400), end = start + Vector2(0, 100 * centimetres);
    Rig.Press(start);
    Rig.MoveTo(end);
    Rig.Lift(end);
  }

  // As the organisation has it.
  TagPtr Recorded(std::string_view comment, int radiusInMetres = 100) {
    const TagsApiClient client(Server.Url(), SessionProperties());
    for (const TagViewModel& tag : Run(client.GetTagsInRadius("acme", "north", Site, radiusInMetres)).Result())
      if (tag.Comment == comment) return std::make_shared<TagViewModel>(tag);
    return nullptr;
  }
  // With a photo that cannot be fetched and a message of 2 s.
  TagPtr AddStoredTag() {
    const MediaApiClient media(Server.Url(), SessionProperties());
    const SoundClip clip{.Samples = std::vector<float>(88200, 0.5f)};
    const std::string recording =
        Run(media.UploadFile("a.wav", EncodeWav(clip), "TagsAudio", "audio/vnd.wave")).Result();
    const TagsApiClient client(Server.Url(), SessionProperties());
    const GeoCoordinate place(Site.Latitude + 0.00004, Site.Longitude, 1);  // 4.4 m ahead
    const auto tag =
        std::make_shared<TagViewModel>(Run(client.CreateTag("acme", "north",
                                                            {.Location = place,
                                                             .Type = TagType::Critical,
                                                             .LinkedObject = FarPlacemark(),
                                                             .Comment = "Leak",
                                                             .PhotoUrl = Server.Url() + "/files/missing/photo.jpg",
                                                             .RecordingUrl = recording}))
                                           .Result());
    Scene->CreateTag(tag, place, Site);
    Rig.RunFrames(2);
    return tag;
  }
  static PlacemarkPtr FarPlacemark() {
    const auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
    placemark->Id = "far-1";
    placemark->ObjectType = ObjectType::Line;
    placemark->LayerName = "Gas";
    placemark->DataSourceId = *Guid::Parse("01234567-89ab-cdef-0123-456789abcdef");
    return placemark;
  }

  const std::shared_ptr<TestMicrophone> Microphone = TestMicrophone::Install();
  Ref<BaseTagCreationBehaviour> Flow;
  TagPtr Offered;
};

TEST_F(TagScreensTest, ANewTagArrivesWithEverythingThoughTheFirstAttemptFails) {
  OpenCreation();
  Reach(State::PositionTranslation);
  Flow->PositionTranslationScreen->SetDistance(3);
  Wait(0.7);  // until it stands there
  Press(Flow->PositionTranslationScreen->NextButton, State::ContentEditing);
  EXPECT_FALSE(Flow->PositionTranslationScreen->Object().IsActive());
  Flow->Toggles.at(2).Toggle->SetOn(true);
  Flow->Content->TextNoteInputField->SetText("Cover rattles");
  Press(Flow->Content->PhotoButtonPairController->AddButton, State::CapturingPhoto);
  Press(Flow->MakePhotoButton, State::ContentEditing);
  Press(Flow->Content->AudioButtonPairController->AddButton, State::RecordingVoice);
  Rig.RunUntil([&] { return Flow->VoiceRecorder->Timer->Seconds() >= 2; });
  Press(Flow->VoiceRecorder->StopButton, State::ContentEditing);
  Press(Flow->Content->LinkedPlacemarkPreview->Pair->AddButton, State::LinkingTag);
  Flow->Linker->PlacemarkSelected.Invoke(FarPlacemark());
  Reach(State::ContentEditing);

  for (const char* path : {"/api/media/TagsAudio", "/teams/north/tags"}) {
    Server.Fail({.Path = path, .Status = 500, .Times = 1});
    Press(Flow->Content->SubmitButton, State::Submitting);
    Reach(State::ContentEditing);
    EXPECT_EQ(Notices->Last(), Localise("SystemMessages/tag_error_message"));
  }
  Flow->Content->SubmitButton->Click();
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(Notices->Last(), Localise("SystemMessages/tag_creation_success_message"));
  EXPECT_EQ(Requested("/api/media/TagsImage"), 1);
  EXPECT_EQ(Requested("/api/media/TagsAudio"), 2);

  const TagPtr tag = Recorded("Cover rattles");
  ASSERT_TRUE(tag);
  EXPECT_EQ(tag->Type, TagType::Warning);
  EXPECT_EQ(tag->ObjectId, "far-1");
  EXPECT_EQ(tag->CreatorDevice, "Model 7");
  EXPECT_NEAR(Run(LoadRecording(tag->Recording)).Result()->Seconds(), 2.1, 0.15);
  EXPECT_EQ(Run(LoadPhoto(tag->Photo)).Result()->Width(), 400);
  const Ref<TagPreviewController> marker = Scene->GetTagById(tag->Id);
  ASSERT_TRUE(marker);
  EXPECT_LT(glm::distance(marker->Object().Position(), Vector3(0, 0, 3)), 0.05f);
  EXPECT_NEAR(tag->GeoLocation.Altitude, Scene->HeightAboveTrueGround({0, 0, 3}), 0.05);
  EXPECT_FALSE(FindObject("TagPreview"));
}

TEST_F(TagScreensTest, ATagThatIsPlacedAtOnceLiesBeforeItsUser) {
  Eye->SetPosition({20, 1.5f, 10});
  OpenCreation();
  Reach(State::PositionTranslation);
  Press(Flow->PositionTranslationScreen->NextButton, State::ContentEditing);
  Flow->Content->TextNoteInputField->SetText("Here");
  Flow->Content->SubmitButton->Click();
  ASSERT_TRUE(IsClosed());
  const TagPtr tag = Recorded("Here");
  ASSERT_TRUE(tag);
  const GeoCoordinate place(tag->GeoLocation.Latitude, tag->GeoLocation.Longitude);
  EXPECT_LT(Between(place, Location->GetLocation({20, 0, 11})), 0.05);
}

// Its sign goes along with him then, and so does what he sees of the street.
TEST_F(TagScreensTest, WhileTrackingIsLostNoTagIsPlaced) {
  const auto setTracking = [&](bool works) {
    Ar->TrackingState = works ? ArTrackingState::SessionTracking : ArTrackingState::Limited;
    Rig.RunFrames(2);
  };
  const TagPtr tag = AddStoredTag();
  for (const bool isMoved : {false, true}) {
    isMoved ? void(OpenEditing(tag, true)) : void(OpenCreation());
    Reach(State::PositionTranslation);
    setTracking(false);
    Notices->Texts.clear();
    Flow->PositionTranslationScreen->NextButton->Click();
    Wait(0.7);
    ASSERT_EQ(Flow->CurrentState(), State::PositionTranslation);
    EXPECT_EQ(Notices->Last(), Localise("SystemMessages/does_not_count_while_lost"));
    setTracking(true);
    Eye->SetPosition({2, 0, 0});
    Wait(0.7);
    EXPECT_NEAR(FindObject("TagPreview")->Position().x, 2, 0.01);
    Press(Flow->PositionTranslationScreen->NextButton, isMoved ? State::Submitting : State::ContentEditing);
    Destroy(Ref<SceneObject>(&Flow->Object()));
    Rig.RunFrames(2);
  }
}

// Where he aims, a sign right before him covers what he means.
TEST_F(TagScreensTest, WhoPlacesATagIsToldHowItGetsToWhatHeAimsAt) {
  const auto isTold = [&] {
    return std::ranges::any_of(
        Flow->PositionTranslationScreen->Object().GetAllInChildren<TextGraphic>(),
        [](const TextGraphic* text) { return text->Text() == "Drag up to move it away, down to bring it closer."; });
  };
  OpenCreation();
  Reach(State::PositionTranslation);
  Drag(3.4f);
  Wait(0.7);  // until it stands there
  EXPECT_TRUE(isTold());
  EXPECT_NEAR(FindObject("TagPreview")->Position().z, 4.4, 0.01);
  Flow->PositionTranslationScreen->NextButton->Click();
  Eye->SetEuler({50, 0, 0});  // to type
  Reach(State::ContentEditing);
  EXPECT_NEAR(FindObject("TagPreview")->Position().z, 4.4, 0.01);
  EXPECT_FALSE(isTold());
}

TEST_F(TagScreensTest, AnotherPhotoAfterARefusalIsTheOneThatIsSent) {
  OpenCreation();
  Reach(State::PositionTranslation);
  Press(Flow->PositionTranslationScreen->NextButton, State::ContentEditing);
  Flow->Content->TextNoteInputField->SetText("Cover rattles");
  const auto takePhoto = [&] {
    Press(Flow->Content->PhotoButtonPairController->AddButton, State::CapturingPhoto);
    Press(Flow->MakePhotoButton, State::ContentEditing);
  };
  const auto speak = [&](double seconds) {
    Press(Flow->Content->AudioButtonPairController->AddButton, State::RecordingVoice);
    Rig.RunUntil([&] { return Flow->VoiceRecorder->Timer->Seconds() >= seconds; });
    Press(Flow->VoiceRecorder->StopButton, State::ContentEditing);
  };
  takePhoto();
  speak(1);
  Server.Fail({.Path = "/teams/north/tags", .Status = 500, .Times = 1});
  Press(Flow->Content->SubmitButton, State::Submitting);
  Reach(State::ContentEditing);
  takePhoto();
  speak(3);
  Flow->Content->SubmitButton->Click();
  ASSERT_TRUE(IsClosed());
  const TagPtr tag = Recorded("Cover rattles");
  ASSERT_TRUE(tag);
  EXPECT_NE(tag->Photo.find("/files/3/"), std::string::npos) << tag->Photo << " is the former one";
  EXPECT_NEAR(Run(LoadRecording(tag->Recording)).Result()->Seconds(), 3.1, 0.15);
}

TEST_F(TagScreensTest, ANewTagStaysWhereItWasPlacedThoughTheSceneIsMovedWhileItsUserTypes) {
  ASSERT_TRUE(Scene->IsSurfaceFlat());
  OpenCreation();
  EXPECT_FALSE(Scene->IsSurfaceFlat());
  Reach(State::PositionTranslation);
  Flow->PositionTranslationScreen->SetDistance(3);
  Wait(0.7);
  const GeoCoordinate place = Location->GetLocation({0, 0, 3}).IgnoreAltitude();
  const float height = Scene->HeightAboveTrueGround({0, 0, 3});
  Press(Flow->PositionTranslationScreen->NextButton, State::ContentEditing);
  Scene->LiftSceneRoot(1);
  Scene->TranslateSceneRoot(Vector3(5, 0, 0), false);
  Flow->Content->TextNoteInputField->SetText("Here");
  Flow->Content->SubmitButton->Click();
  ASSERT_TRUE(IsClosed());
  const TagPtr tag = Recorded("Here");
  ASSERT_TRUE(tag);
  EXPECT_LT(GeoCoordinate::Distance(place, {tag->GeoLocation.Latitude, tag->GeoLocation.Longitude}), 0.05);
  EXPECT_NEAR(tag->GeoLocation.Altitude, height, 0.05);
  EXPECT_TRUE(Scene->IsSurfaceFlat());
}

// He has just unlocked his phone, after a call or at the next site.
TEST_F(TagScreensTest, ANewTagIsNotLeftAtTheLastSite) {
  auto& accuracy = Owner->Object().Add<PositionAccuracyManager>();
  accuracy.SetEnabled(false);  // it is told, and judges nothing
  accuracy.TrustScene();
  accuracy.MarkPositionUncertain();
  for (const double driven : {0, 250}) {
    SetFix(3, driven, 0, 4);
    OpenCreation();
    Reach(State::PositionTranslation);
    Press(Flow->PositionTranslationScreen->NextButton, State::ContentEditing);
    const std::string comment = Format("{0} m on", driven);
    Flow->Content->TextNoteInputField->SetText(comment);
    Flow->Content->SubmitButton->Click();
    ASSERT_TRUE(IsClosed());
    const TagPtr tag = Recorded(comment, 500);
    ASSERT_TRUE(tag);
    EXPECT_NEAR(Between({tag->GeoLocation.Latitude, tag->GeoLocation.Longitude}, Site), driven + 1, 0.2);
  }
}

TEST_F(TagScreensTest, ASecondTapOnThePlaceSendsNothing) {
  OpenCreation();
  Reach(State::PositionTranslation);
  for (int tap = 0; tap < 2; ++tap) Flow->PositionTranslationScreen->NextButton->Click();
  Rig.Wait(2);
  ASSERT_TRUE(Flow);
  EXPECT_EQ(Flow->CurrentState(), State::ContentEditing);
}

TEST_F(TagScreensTest, WhoPutsInALongTextAtOnceSeesItsEnd) {
  OpenCreation();
  Reach(State::PositionTranslation);
  Press(Flow->PositionTranslationScreen->NextButton, State::ContentEditing);
  InputField& comment = *Flow->Content->TextNoteInputField;
  comment.Focus();
  DrawFrames(Flow->Object());
  std::string text;
  for (int i = 0; i < 40; ++i) text += "Close valve 12 first. ";
  Rig.Type({.Text = text});
  DrawFrames(Flow->Object());
  const Rectangle seen = RectOf(*Flow->Content->List->Parent()).ScreenRectangle();
  const Rectangle caret = RectOf(comment.Caret->Object()).ScreenRectangle();
  EXPECT_GE(caret.Minimum.y, seen.Minimum.y - 1);
  EXPECT_LE(caret.Maximum.y, seen.Maximum.y + 1);
}

TEST_F(TagScreensTest, ARefusedMicrophoneLeadsBackToTheContent) {
  OpenCreation();
  Reach(State::PositionTranslation);
  Press(Flow->PositionTranslationScreen->NextButton, State::ContentEditing);
  Phone.Permissions->Answer = false;
  Flow->Content->AudioButtonPairController->AddButton->Click();
  Ref<PermissionScreenController> told;
  ASSERT_TRUE(Rig.RunUntil([&] { return static_cast<bool>(told = FindComponent<PermissionScreenController>()); }));
  EXPECT_FALSE(Flow->Content->Object().IsActiveSelf());
  told->HidePermissionScreen();
  EXPECT_TRUE(Flow->Content->Object().IsActiveSelf());
  EXPECT_FALSE(Flow->Content->AudioButtonPairController->IsMediaRecorded());

  Flow->Content->Panel->CloseRequested.Invoke();
  AnswerDialog();
  ASSERT_TRUE(IsClosed());
  EXPECT_FALSE(FindObject("TagPreview"));
}

TEST_F(TagScreensTest, AChangeKeepsWhatWasNotTouchedAndShowsOnceItIsAccepted) {
  const TagPtr tag = AddStoredTag();
  OpenEditing(tag, false);
  Reach(State::ContentEditing);
  Flow->Content->TextNoteInputField->SetText("Leak, getting worse");
  ASSERT_TRUE(Rig.RunUntil([&] { return Flow->VoiceRecorder->RecordedAudioClip.has_value(); }));
  EXPECT_EQ(Flow->Content->AudioButtonPairController->Text->Text(), "00:02");

  Server.Fail({.Path = "/teams/north/tags", .Status = 500, .Times = 1});
  Press(Flow->Content->SubmitButton, State::Submitting);
  Reach(State::ContentEditing);
  EXPECT_EQ(Scene->GetTagById(tag->Id)->TagModel->Comment, "Leak");

  Flow->Content->SubmitButton->Click();
  ASSERT_TRUE(IsClosed());
  const TagPtr changed = Recorded("Leak, getting worse");
  ASSERT_TRUE(changed);
  EXPECT_EQ(changed->Photo, tag->Photo);
  EXPECT_EQ(Run(LoadRecording(changed->Recording)).Result()->Seconds(), 2);
  EXPECT_EQ(changed->ObjectId, "far-1");
  EXPECT_EQ(changed->LayerName, "Gas");
  EXPECT_EQ(changed->Type, TagType::Critical);
  EXPECT_EQ(Scene->GetTagById(tag->Id)->TagModel->Comment, "Leak, getting worse");
  EXPECT_TRUE(Scene->GetTagById(tag->Id)->Object().IsActiveSelf());
  EXPECT_FALSE(Offered);
}

TEST_F(TagScreensTest, RemovedContentIsGoneAfterSaving) {
  const TagPtr tag = AddStoredTag();
  OpenEditing(tag, false);
  Reach(State::ContentEditing);
  for (const ButtonPairController* pair :
       {&*Flow->Content->PhotoButtonPairController, &*Flow->Content->AudioButtonPairController,
        &*Flow->Content->LinkedPlacemarkPreview->Pair}) {
    EXPECT_TRUE(pair->IsMediaRecorded());
    pair->RemoveButton->Click();
    AnswerDialog();
    EXPECT_FALSE(pair->IsMediaRecorded());
  }
  Flow->Content->SubmitButton->Click();
  ASSERT_TRUE(IsClosed());
  const TagPtr changed = Recorded("Leak");
  EXPECT_EQ(changed->Photo + changed->Recording + changed->ObjectId, "");
}

TEST_F(TagScreensTest, AMovedTagStandsElsewhereOnceItIsAccepted) {
  const TagPtr tag = AddStoredTag();
  const Vector3 before = Scene->GetTagById(tag->Id)->Object().Position();
  OpenEditing(tag, true);
  Reach(State::PositionTranslation);
  EXPECT_FALSE(Scene->GetTagById(tag->Id)->Object().IsActiveSelf());
  EXPECT_TRUE(FindObject("GhostTag"));
  Scene->CreateTag(tag, tag->GeoLocation.ToGeoCoordinate(), Site);  // as when the scene loads its tags again
  Rig.RunFrames(2);
  EXPECT_FALSE(Scene->GetTagById(tag->Id)->Object().IsActiveSelf());
  Flow->PositionTranslationScreen->CloseButton->Click();
  AnswerDialog();
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(Offered, tag);
  EXPECT_FALSE(FindObject("GhostTag") || FindObject("TagPreview"));
  EXPECT_TRUE(Scene->GetTagById(tag->Id)->Object().IsActiveSelf());

  OpenEditing(tag, true);
  FailToMove(2);
  EXPECT_LT(glm::distance(Scene->GetTagById(tag->Id)->Object().Position(), before), 0.02f);  // the relief is shown
  Scene->TranslateSceneRoot(Vector3(3, 0, 0), false);  // as when tracking was lost before the second try
  Flow->PositionTranslationScreen->NextButton->Click();
  ASSERT_TRUE(IsClosed());
  EXPECT_LT(glm::distance(Scene->GetTagById(tag->Id)->Object().Position(), Vector3(3, 0, 2)), 0.05f);
  ASSERT_TRUE(Offered);
  EXPECT_EQ(Offered->Recording, tag->Recording);
  EXPECT_NE(Offered->GeoLocation.Latitude, tag->GeoLocation.Latitude);
}

// Who waits for the answer has lowered the phone.
TEST_F(TagScreensTest, ATagThatCouldNotBeMovedStaysWhereItWasPutUntilItIsDragged) {
  OpenEditing(AddStoredTag(), true);
  FailToMove(2);
  Eye->SetEuler({0, 90, 0});
  Rig.Press({200, 300});
  Rig.MoveTo({200, 301});  // a tap that strays
  Rig.Lift({200, 301});
  Wait(0.7);
  const SceneObject& sign = *FindObject("TagPreview");
  EXPECT_LT(glm::distance(sign.Position(), Vector3(0, 0, 2)), 0.01f);
  Drag(1);
  Wait(0.7);
  EXPECT_LT(glm::distance(sign.Position(), Vector3(3, 0, 0)), 0.01f);
}

TEST_F(TagScreensTest, ATagThatStandsFarOffIsMovedFromThere) {
  const TagPtr tag = AddStoredTag();
  Eye->SetPosition({0, 0, -20});
  OpenEditing(tag, true);
  Reach(State::PositionTranslation);
  const auto& control = *Flow->PositionTranslationScreen;
  const float metres = control.Distance();
  EXPECT_NEAR(metres, 24.5, 0.2);
  Drag(1);
  EXPECT_FLOAT_EQ(control.Distance(), metres) << "it is out of reach already";
  Drag(-2);
  EXPECT_FLOAT_EQ(control.Distance(), metres - 2);
  Rig.Wait(1);

  // A colleague has carried it on.
  const TagsApiClient client(Server.Url(), SessionProperties());
  const GeoCoordinate farther(tag->GeoLocation.Latitude + 0.0005, tag->GeoLocation.Longitude, 1);
  Run(client.UpdateTag("acme", "north", tag->Id, {.Location = farther, .Comment = "Leak"})).Wait();
  control.NextButton->Click();
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(Notices->Last(), Localise("SystemMessages/tag_editing_success_message"));
  EXPECT_NEAR(Scene->GetTagById(tag->Id)->Object().Position().z, metres - 2 - 20, 0.1);
}

TEST_F(TagScreensTest, WhatMayHaveChangedOnRecordIsReadAgain) {
  const TagPtr tag = AddStoredTag();
  const char* perhaps = "SystemMessages/may_have_been_stored";
  OpenEditing(tag, true);
  Reach(State::PositionTranslation);
  Flow->PositionTranslationScreen->SetDistance(2);
  Wait(0.7);
  Server.Fail({.Path = "/tags/" + tag->Id.Text(), .IsResponseLost = true, .Times = 1});
  Press(Flow->PositionTranslationScreen->NextButton, State::Submitting);
  Reach(State::PositionTranslation);
  EXPECT_EQ(Notices->Last(), Localise(perhaps));
  Flow->PositionTranslationScreen->CloseButton->Click();
  AnswerDialog();
  ASSERT_TRUE(IsClosed());
  EXPECT_TRUE(Rig.RunUntil([&] { return std::abs(Scene->GetTagById(tag->Id)->Object().Position().z - 2) < 0.05; }));

  Server.Fail({.Path = "/teams/north/tags", .Status = 504, .IsResponseLost = true, .Times = 1});
  Scene->RemoveTag(tag->Id);
  ASSERT_TRUE(Rig.RunUntil([&] { return Notices->Last() == Localise(perhaps); }));
  EXPECT_TRUE(Rig.RunUntil([&] { return !Scene->GetTagById(tag->Id); }));
  Scene->RemoveTag(tag->Id);
  EXPECT_TRUE(Rig.RunUntil([&] { return Notices->Last() == Localise("SystemMessages/tag_resolved_message"); }));
}

// The scene does not know of that yet. The first try gets no answer, and he takes one of his own changes back.
TEST_F(TagScreensTest, WhatAColleagueHasWrittenStaysUnlessTheUserHasChangedItHimself) {
  const TagPtr tag = AddStoredTag();
  const TagsApiClient client(Server.Url(), SessionProperties());
  const auto writeElsewhere = [&](const std::string& comment) {
    const TagsApiClient::Tag warning{.Location = tag->GeoLocation.ToGeoCoordinate(), .Comment = comment};
    Run(client.UpdateTag("acme", "north", tag->Id, warning)).Wait();
  };
  writeElsewhere("Gas leak: keep off");
  OpenEditing(tag, true);
  Reach(State::PositionTranslation);
  Flow->PositionTranslationScreen->SetDistance(2);
  Wait(0.7);
  Flow->PositionTranslationScreen->NextButton->Click();
  ASSERT_TRUE(IsClosed());
  TagPtr changed = Recorded("Gas leak: keep off");
  ASSERT_TRUE(changed);
  EXPECT_NE(changed->GeoLocation.Latitude, tag->GeoLocation.Latitude);
  EXPECT_EQ(Scene->GetTagById(tag->Id)->TagModel->Comment, "Gas leak: keep off");

  OpenEditing(tag, false);
  Reach(State::ContentEditing);
  Flow->Toggles.at(2).Toggle->SetOn(true);
  Flow->Content->TextNoteInputField->SetText("Dry");
  Server.Fail({.Path = "/tags/" + tag->Id.Text(), .Status = 504, .IsResponseLost = true, .Times = 1});
  Press(Flow->Content->SubmitButton, State::Submitting);
  Reach(State::ContentEditing);
  Flow->Content->TextNoteInputField->SetText(tag->Comment);
  Flow->Content->SubmitButton->Click();
  ASSERT_TRUE(IsClosed());
  changed = Recorded(tag->Comment);
  ASSERT_TRUE(changed);
  EXPECT_EQ(changed->Type, TagType::Warning);
  EXPECT_EQ(changed->Photo, "") << "the colleague has taken it away";
}

TEST_F(TagScreensTest, AFormOfATagThatAColleagueHasResolvedKeepsWhatWasTyped) {
  const TagPtr tag = AddStoredTag();
  OpenEditing(tag, false);
  Reach(State::ContentEditing);
  Flow->Content->TextNoteInputField->SetText("Getting worse");
  Run(TagsApiClient(Server.Url(), SessionProperties()).RemoveTag("acme", "north", tag->Id)).Wait();
  Press(Flow->Content->SubmitButton, State::Submitting);
  Reach(State::ContentEditing);
  EXPECT_EQ(Notices->Last(), Localise("SystemMessages/gone_from_record"));
  EXPECT_EQ(Flow->Content->TextNoteInputField->Text(), "Getting worse");
  EXPECT_FALSE(Scene->GetTagById(tag->Id));
  Flow->Content->Panel->CloseRequested.Invoke();
  AnswerDialog();
  ASSERT_TRUE(IsClosed());
  EXPECT_FALSE(Offered);
}

// Its gateway has given up; or a link has led the user away before any answer came.
TEST_F(TagScreensTest, WhatIsStoredLateStandsInTheSceneThoughTheFormIsClosed) {
  for (const int gatewayStatus : {504, 0}) {
    SCOPED_TRACE(gatewayStatus);
    const std::string comment = Format("Cover {0}", gatewayStatus);
    OpenCreation();
    Reach(State::PositionTranslation);
    Press(Flow->PositionTranslationScreen->NextButton, State::ContentEditing);
    Flow->Content->TextNoteInputField->SetText(comment);
    DemoServer::Fault late{.Path = "/teams/north/tags", .Status = gatewayStatus, .Times = 1};
    late.IsResponseLost = gatewayStatus != 0;
    (late.IsResponseLost ? late.StoredAfterSeconds : late.DelaySeconds) = 600;
    Server.Fail(late);
    Press(Flow->Content->SubmitButton, State::Submitting);
    if (late.IsResponseLost)
      Reach(State::ContentEditing);
    else
      while (Server.DelayedRequests() == 0) Rig.RunFrames(1, 0);
    Destroy(Ref<SceneObject>(&Flow->Object()));
    Rig.RunFrames(5);
    Server.ClearFaults();
    Rig.Wait(17);
    const auto standing = FindComponents<TagPreviewController>();
    EXPECT_TRUE(std::ranges::any_of(standing, [&](auto* one) { return one->TagModel->Comment == comment; }));
  }
}

TEST_F(TagScreensTest, WhatAColleagueHasResolvedDoesNotRiseAgain) {
  const TagPtr tag = AddStoredTag();
  Run(TagsApiClient(Server.Url(), SessionProperties()).RemoveTag("acme", "north", tag->Id)).Wait();
  Scene->RemoveTag(tag->Id);
  ASSERT_TRUE(Rig.RunUntil([&] { return !Notices->Texts.empty(); }));
  EXPECT_EQ(Notices->Last(), Localise("SystemMessages/tag_resolved_message"));
  Rig.RunFrames(5);
  EXPECT_FALSE(Scene->GetTagById(tag->Id));

  Notices->Texts.clear();  // the card was open all the while
  Scene->RemoveTag(tag->Id);
  ASSERT_TRUE(Rig.RunUntil([&] { return !Notices->Texts.empty(); }));
  EXPECT_EQ(Notices->Last(), Localise("SystemMessages/tag_resolved_message"));
}

TEST_F(TagScreensTest, ThePreviewPlaysTheMessageAndResolvesTheTagOnce) {
  struct Speaker : ISpeaker {
    double Since = -1;
    double Length = 0;
    int Play(const SoundClip& clip, float, bool) override {
      Since = CurrentClock().MonotonicSeconds();
      Length = clip.Seconds();
      return 1;
    }
    bool IsPlaying(int) const override { return Since >= 0 && PositionSeconds(1) < Length; }
    double PositionSeconds(int) const override { return CurrentClock().MonotonicSeconds() - Since; }
    void Stop(int) override { Since = -1; }
  };
  CurrentPhone().Speaker = std::make_shared<Speaker>();
  const TagPtr tag = AddStoredTag();
  for (const std::string& file : {tag->Photo, tag->Recording})  // each is asked for again
    Server.Fail({.Path = file.substr(Server.Url().size()), .Status = 502, .Times = 1});
  auto& menu = OpenScreen<TagMenuController>(BuildTagMenu, "TagMenu");
  menu.Initialize(tag);
  menu.Player->StartPlayback();  // nothing has come yet
  EXPECT_FALSE(menu.Player->IsPlaying());
  const TextGraphic& time = *menu.Player->TimerText;
  ASSERT_TRUE(Rig.RunUntil([&] { return time.Text() == "00:02"; }));
  menu.Player->StartPlayback();
  EXPECT_TRUE(Rig.RunUntil([&] { return time.Text() == "00:01"; }));
  EXPECT_TRUE(Rig.RunUntil([&] { return !menu.Player->IsPlaying(); }, 3));
  EXPECT_EQ(time.Text(), "00:02");

  menu.ResolveToggle->SetOn(true);
  menu.Close();
  menu.Close();
  EXPECT_TRUE(Rig.RunUntil([&] { return !Notices->Texts.empty(); }));
  EXPECT_EQ(Notices->Texts, std::vector{Localise("SystemMessages/tag_resolved_message")});
  EXPECT_FALSE(Recorded("Leak"));
}

TEST_F(TagScreensTest, WhatIsMarkedAsResolvedIsNeitherEditedNorMoved) {
  auto& menu = OpenScreen<TagMenuController>(BuildTagMenu, "TagMenu");
  menu.Initialize(AddStoredTag());
  const SceneObject& buttons = *menu.ResolveToggle->Object().Parent()->Children().back();
  const auto mayBeChanged = [&] {
    return std::ranges::all_of(buttons.GetAllInChildren<Button>(), &Button::IsInteractable);
  };
  EXPECT_TRUE(mayBeChanged());
  menu.ResolveToggle->SetOn(true);
  EXPECT_FALSE(mayBeChanged());
  menu.ResolveToggle->SetOn(false);
  EXPECT_TRUE(mayBeChanged());
}

// With a photo, a message and a link beside it, on a small phone. Its reader goes back to the beginning.
TEST_F(TagScreensTest, ACommentIsReadToItsEndHoweverLongItIs) {
  const TagPtr tag = AddStoredTag();
  for (int i = 0; i < 40; ++i) tag->Comment += " Close valve 12 first.";
  tag->Comment += " Then valve 13, and never the other way round.";
  Phone.Screen->PixelsPerInch = 160;
  for (const Vector2 screen : {Vector2(320, 480), Vector2(480, 320)}) {
    SCOPED_TRACE(screen.x);
    SetScreenSize(static_cast<int>(screen.x), static_cast<int>(screen.y));
    auto& menu = OpenScreen<TagMenuController>(BuildTagMenu, "TagMenu");
    const Ref<SceneObject> card = &menu.Object();
    int closed = 0;
    menu.PanelHidden.AddListener(&*Owner, [&closed] { ++closed; });
    menu.Initialize(tag);
    DrawFrames(*card);
    EXPECT_EQ(menu.Comment->Text(), tag->Comment);
    const auto lowestOf = [](const auto& part) { return RectOf(part->Object()).ScreenRectangle().Minimum.y; };
    const float lowerEdge = menu.Panel->ScreenRectangle().Minimum.y;
    EXPECT_LT(lowestOf(menu.Comment), lowerEdge);
    const auto flick = [&](float way) {
      const Vector2 start(100, 150 - way / 2);
      Rig.Press(start);
      Rig.MoveTo(start + Vector2(0, way));
      Rig.Lift(start + Vector2(0, way));
      Rig.Wait(1);
    };
    for (int i = 0; i < 20 && lowestOf(menu.ResolveToggle) < lowerEdge; ++i) flick(100);
    EXPECT_GT(lowestOf(menu.Comment), lowerEdge);
    EXPECT_GT(lowestOf(menu.ResolveToggle), lowerEdge);
    flick(-100);
    EXPECT_EQ(closed, 0);
    Destroy(card);
    Rig.RunFrames(2);
  }
}

TEST_F(TagScreensTest, TellsItsHeightAboveTheGroundWhileTheEyeRestsOnIt) {
  TagIndicatorController::DepthIndicator = [](SceneObject& root) { root.Add<MobileDepthIndicatorController>(); };
  const SceneObject& marker = Scene->GetTagById(AddStoredTag()->Id)->Object();
  const auto& indicator = *marker.Get<TagIndicatorController>();
  EXPECT_FALSE(indicator.GetDepth());
  Eye->SetRotation(LookRotation(marker.Position() - Eye->Position()));
  Rig.RunFrames(3);
  ASSERT_TRUE(indicator.GetDepth());
  EXPECT_NEAR(*indicator.GetDepth(), 1, 0.01);
  Eye->SetEuler({0, 180, 0});
  Rig.RunFrames(3);
  EXPECT_FALSE(indicator.GetDepth());
  TagIndicatorController::DepthIndicator = nullptr;
}

TEST_F(TagScreensTest, OnlyAPlacemarkUnderTheCursorCanBeLinked) {
  struct Cursor : Component, ICursorState {
    Ref<SceneObject> Hit;
    RayHit Info;
    Vector3 GetFocusPoint() const override { return {}; }
    Ref<SceneObject> HitObject() const override { return Hit; }
    const RayHit& HitInfo() const override { return Info; }
    bool IsGazingAtObject() const override { return static_cast<bool>(Hit); }
  };
  const Ref<Cursor> cursor = &Owner->Object().Add<Cursor>();
  const auto screen = SceneObject::Create("Screen");
  screen->Add<Canvas>();
  auto& linker = AddPlacemarkPicker(*screen);
  linker.Initialize(cursor);
  linker.Object().SetActive(true);
  std::vector<PlacemarkPtr> selected;
  linker.PlacemarkSelected.AddListener(&*Owner, [&](const PlacemarkPtr& placemark) { selected.push_back(placemark); });
  const auto placemarks = SingletonOf<IPlacemarksManager>().GetAllPlacemasks();
  const PlacemarkRefPtr& placemark = placemarks.front();
  for (const Ref<SceneObject>& hit : {Ref<SceneObject>(), Ref(&Owner->Object()), Ref(&placemark->Placemark())}) {
    cursor->Hit = hit;
    Rig.RunFrames(2);
    linker.SelectButton->Click();
  }
  EXPECT_EQ(selected, std::vector{placemark->PlacemarkViewModel});
  EXPECT_TRUE(linker.HighlightedCursor->IsActiveSelf());

  selected.clear();  // the thumb that taps the button shakes the phone
  for (const Ref<SceneObject>& beside : {Ref(&placemarks.back()->Placemark()), Ref<SceneObject>()}) {
    cursor->Hit = &placemark->Placemark();
    DrawFrames(*screen);
    const Vector2 button = RectOf(linker.SelectButton->Object()).ScreenRectangle().Centre();
    Rig.Press(button);
    cursor->Hit = beside;
    Rig.MoveTo(button);
    Rig.Lift(button);
  }
  EXPECT_EQ(selected, std::vector(2, placemark->PlacemarkViewModel));
}

}  // namespace
}  // namespace plom
