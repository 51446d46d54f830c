/*
 * Plays through the phone's card for one object of a demo scene: reading its attributes, editing
 * them in a form, moving the object and deleting it. OpenCard comes first, because it sets
 * ShownPlacemark and Card, which the other helpers dereference; OpenForm then leads to the form,
 * and the Done button or CancelForm leads out of it. The tests compare three views of the object:
 * what the card shows, what the scene shows, and what LoadRecord gets from the server. Faults
 * added to Server make requests fail, hang or lose their response, and ColleaguesApi changes
 * records behind the card's back. The last test needs no scene and checks how values are turned
 * into text.
 */
#include "DataCollectionUtils.h"
#include "DemoSceneTest.h"
#include "IPlacemarkSelector.h"
#include "Localisation.h"
#include "MobileInfocardController.h"
#include "Screens.h"
#include "ShownHeights.h"
#include "SmallDisplays.h"
#include "TemplatePointer.h"
#include "UnpausedClock.h"

namespace plom {
namespace {

// In metres. Serves as the tolerance for positions and heights that have been through drags and
// coordinate conversions.
constexpr double CENTIMETRE = 0.01;

class InfocardTest : public DemoSceneTest {
 protected:
  InfocardTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    SetFix(3, 4, 47.8, 5);
    CameraObject->SetEuler({40, 0, 0});
  }
  // Opens the card for the object with this title, which must be in the scene, as the result of
  // FindPlacemark is dereferenced unchecked. Pass false for isSceneRequest to open the card as if
  // it was not requested from the scene. The helper can be called again within a test, and
  // ShownPlacemark and Card then refer to the new object and card.
  void OpenCard(std::string_view title, bool isSceneRequest = true) {
    ShownPlacemark = FindPlacemark(title);
    ShownPlacemark->PlacemarkController->OnPointerClicked();
    const PlacemarkBaseDataViewModel& placemark = *ShownPlacemark->PlacemarkViewModel;
    const Vector3 placemarkPosition = ShownPlacemark->Placemark().Position();
    // Stands 2 m from the object along z, which is near enough for editing.
    // RefusesToEditDistantObjects shows that the card refuses from 18.1 m further back.
    CameraObject->SetPosition({placemarkPosition.x, 0, placemarkPosition.z - 2});
    Card = &OpenScreen<MobileInfocardController>(BuildInfocard, "InfoCard");
    // The card only asks to be closed, and this listener destroys it. That empties Card, which is
    // what WaitUntilCardCloses waits for.
    Card->CloseInfocardRequested.AddListener(&*RoutineHost, [this] { Destroy(Ref<SceneObject>(&Card->Object())); });
    Card->Initialize(Run(PlacemarkApi->GetPlacemark("acme", "north", placemark.DataSourceSlug, placemark.Id)).Result(),
                     nullptr, nullptr, nullptr, Options, isSceneRequest);
    Rig.Wait(1.4);
  }
  // Asks the server through a client of its own, so the tests compare against the stored record
  // and not against what the card or the scene holds. Needs ShownPlacemark, and blocks until the
  // response is there.
  PlacemarkFullPtr LoadRecord() {
    const PlacemarkBaseDataViewModel& placemark = *ShownPlacemark->PlacemarkViewModel;
    return Run(CompaniesApiClient(Server.Url(), SessionProperties())
                   .GetPlacemark("acme", "north", placemark.DataSourceSlug, placemark.Id))
        .Result();
  }
  // Returns once the card has reached the state Adjustment, as the form does not open within the
  // click itself. ASSERT_TRUE needs a function that returns void, and a failure leaves this
  // helper, not the test that called it.
  void OpenForm() {
    Card->RecordSheet->EditButton->Click();
    ASSERT_TRUE(Rig.RunUntil([&] { return Card->CurrentState() == MobileInfocardController::State::Adjustment; }));
    Rig.RunFrames(2);
  }
  // Taps the form's cross, and answers the question whether to discard the input: isConfirmed means yes.
  void CancelForm(bool isConfirmed = true) {
    Card->CancelButton->Click();
    // The question appears only if there is input to lose, so call this helper only after a
    // change. Without one, the cross closes the form at once, as AsksBeforeDiscardingInput shows.
    ASSERT_TRUE(Card->PlacementScreen->Dialog->Object().IsActive());
    const auto& answerButtons = Card->PlacementScreen->Dialog->HorizontalLayout->FindChild("Container")->Children();
    // Button 0 keeps the input, and button 1 discards it.
    answerButtons[isConfirmed ? 1 : 0]->Get<Button>()->Click();
  }
  // The fields are children named after their attribute's key. The key must exist in the form,
  // because the child is dereferenced unchecked; to test for a missing field, call FindChild
  // directly as UpdatesFormAfterAttributeWasRemoved does.
  InputField& FindField(const char* key) const {
    return *Card->PlacementScreen->Attributes->FieldsContainer->FindChild(key)->GetInChildren<InputField>(true);
  }
  // Reads the card's rows, not the form's fields. Returns the first match, or an empty text if no
  // row has the key, so a missing row and an empty value look the same to the caller.
  std::string RowValue(std::string_view key) const {
    for (const InfoRowController* row :
         Card->RecordSheet->Rows->Content->Object().GetAllInChildren<InfoRowController>())
      if (row->Key() == key) return row->Value();
    return "";
  }
  // Names the layer that holds ShownPlacemark, for requests made through ColleaguesApi.
  FeatureLayerAddress LayerAddress() const {
    const PlacemarkBaseDataViewModel& placemark = *ShownPlacemark->PlacemarkViewModel;
    return {"acme", "north", placemark.DataSourceSlug, placemark.FeatureLayerConfigurationId};
  }
  // Talks to the server directly, past the card and the scene. The app learns of such changes only
  // when it loads the data again.
  PlacemarkOperationsApi ColleaguesApi() const { return {Server.Url(), SessionProperties()}; }
  // The tap comes first because the form asks the user to tap, then drag. With the default start,
  // {0, 200} goes from (200, 500) over (200, 600) to (200, 700). The tests expect 200 pixels to
  // move an object by 1 m, and 100 pixels by 0.5 m.
  void TapAndDrag(const Vector2& pixels, const Vector2& from = {200, 500}) {
    Rig.Tap(from);
    Rig.Press(from);
    Rig.MoveTo(from + pixels / 2.0f);
    Rig.MoveTo(from + pixels);
    Rig.Release(from + pixels);
  }
  // Runs frames until the condition is true. The phone's clock stands still, even if the server needs much time.
  bool RunWithStoppedClock(const std::function<bool()>& condition) {
    // Frames of zero length let responses be processed without using up any of the app's time
    // limits. The number of frames is bounded so that a condition that never comes true ends in a
    // failed assertion instead of a hang. The condition is evaluated once more at the end, so it
    // must not have side effects.
    for (int frame = 0; frame < 500'000 && !condition(); ++frame) Rig.RunFrames(1, 0);
    return condition();
  }
  bool WaitUntilCardCloses() {
    return Rig.RunUntil([&] { return !Card; }, 40);
  }

  // The object as it was found when the card was opened. A reload of the layer can put another one
  // in its place, so tests that want the current state of the scene call FindPlacemark again.
  PlacemarkRefPtr ShownPlacemark;
  // Becomes empty when the card's object is destroyed, so it must be checked before use wherever
  // the card may have closed.
  Ref<MobileInfocardController> Card;
};

TEST_F(InfocardTest, ShowsAttributesAndHidesForbiddenMenu) {
  OpenCard("Hydrant 3");
  EXPECT_EQ(Card->RecordSheet->PlacemarkId->Text(), "Hydrant 3");
  std::vector<std::string> shownKeys;
  std::string inspectionDate;
  for (const InfoRowController* row :
       Card->RecordSheet->Rows->Content->Object().GetAllInChildren<InfoRowController>()) {
    shownKeys.push_back(row->Key());
    if (row->Key() == "Inspected") inspectionDate = row->Value();
  }
  EXPECT_TRUE(std::ranges::is_sorted(shownKeys));
  EXPECT_EQ(std::ranges::count(shownKeys, "Owner"), 0);  // attributes without a value are not shown
  EXPECT_EQ(std::ranges::count(shownKeys, "Serial number"), 1);
  EXPECT_EQ(inspectionDate, "2021-04-01");
  EXPECT_TRUE(Card->RecordSheet->MenuButton->Object().IsActive());
  // The menu is missing for two different reasons: the first card was not requested from the
  // scene, and the second one was, but its object does not permit the menu.
  for (const auto& [title, isSceneRequest] : {std::pair("Hydrant 4", false), std::pair("Survey mark 5", true)}) {
    OpenCard(title, isSceneRequest);
    EXPECT_FALSE(Card->RecordSheet->MenuButton->Object().IsActive()) << title;
  }
}

// First saves an untouched form, which must not send anything. Then changes an attribute and the
// position and lets the position fail once, so that the second tap on Done has only the position
// left to send.
TEST_F(InfocardTest, SendsOnlyChangesAndRetriesFailedOnes) {
  OpenCard("Hydrant 3");
  OpenForm();
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(WaitUntilCardCloses());
  EXPECT_EQ(Notifications->LastText(), "Nothing was changed.");
  EXPECT_EQ(RequestCount("/attributes?"), 0);
  EXPECT_EQ(RequestCount("/position"), 0);

  OpenCard("Hydrant 3");
  const auto recordBefore = LoadRecord();
  OpenForm();
  EXPECT_EQ(Card->PlacementScreen->Hints->Text->Text(), "Tap, then drag to move it.");
  FindField("Remarks").SetText("Leaks");
  TapAndDrag({0, 200});
  // Times = 1 uses the fault up with the first attempt, so the retry below reaches the server.
  Server.AddFault({.Path = "/position", .Status = 500, .Times = 1});
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->PlacementScreen->Object().IsActive(); }));
  EXPECT_EQ(Notifications->LastText(), "New position not saved. Try again.");
  EXPECT_EQ(LoadRecord()->Latitude, recordBefore->Latitude);
  // After the failure, the object the card was opened for and the one now in the scene must stand
  // at the same place.
  EXPECT_NEAR(ShownPlacemark->Placemark().Position().z, FindPlacemark("Hydrant 3")->Placemark().Position().z,
              CENTIMETRE);
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(WaitUntilCardCloses());
  // One request over both taps on Done: the attributes were stored the first time and must not be
  // sent again.
  EXPECT_EQ(RequestCount("/attributes?"), 1);

  const auto recordAfter = LoadRecord();
  EXPECT_EQ(*FindByKey(recordAfter->DynamicProperties, "Remarks"), "Leaks");
  // Owner had no value and its field was left alone, so it must still have none, rather than an
  // empty text.
  EXPECT_EQ(*FindByKey(recordAfter->DynamicProperties, "Owner"), std::nullopt);
  // The drag of 200 pixels amounts to 1 m.
  EXPECT_NEAR(DistanceBetween({recordBefore->Latitude, recordBefore->Longitude},
                              {recordAfter->Latitude, recordAfter->Longitude}),
              1, CENTIMETRE);
  EXPECT_EQ(recordAfter->Altitude, recordBefore->Altitude);
  const Vector3 shownPosition = FindPlacemark("Hydrant 3")->Placemark().Position();
  // The scene must show the object where the server has it, so the expected place is computed from
  // the stored coordinates.
  const Vector3 recordedPosition = Scene->GeoCoordinateToWorld({recordAfter->Latitude, recordAfter->Longitude});
  EXPECT_NEAR(shownPosition.x, recordedPosition.x, CENTIMETRE);
  EXPECT_NEAR(shownPosition.z, recordedPosition.z, CENTIMETRE);
}

// An attribute may define the object's depth, so the scene must show the layer with the new values.
TEST_F(InfocardTest, SavingAttributesReloadsLayer) {
  OpenCard("Hydrant 3");
  OpenForm();
  FindField("Remarks").SetText("Leaks");
  // Counted just before saving, so that searches made while the scene was loading or the form was
  // opening cannot satisfy the check below.
  const int searchCountBefore = RequestCount("/placemarks/inradius");
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(WaitUntilCardCloses());
  EXPECT_TRUE(Rig.RunUntil([&] { return RequestCount("/placemarks/inradius") > searchCountBefore; }))
      << "the scene shows the old state";
}

// A colleague has changed the record since the card was opened. The form must show the colleague's changes.
TEST_F(InfocardTest, OpensFormWithReloadedRecord) {
  OpenCard("Hydrant 3");
  const PlacemarkFullPtr recordBefore = LoadRecord();
  Run(ColleaguesApi().UpdatePlacemarkAttributes(LayerAddress(), recordBefore->Id, {{"Remarks", "Leaks"}})).Wait();
  // 1e-5 degrees of latitude are about 1.1 m, enough to tell the old place from the new one.
  const NewPosition colleaguesPosition{recordBefore->Latitude + 1e-5, recordBefore->Longitude, recordBefore->Altitude};
  Run(ColleaguesApi().EditPosition(LayerAddress(), recordBefore->Id,
                                   std::make_shared<PointDto>(colleaguesPosition, std::nullopt)))
      .Wait();
  OpenForm();
  EXPECT_EQ(FindField("Remarks").Text(), "Leaks");
  EXPECT_TRUE(Rig.RunUntil([&] {
    const PlacemarkRefPtr reloadedPlacemark = FindPlacemark("Hydrant 3");
    // Compares exactly, since the coordinate must come through the server and the scene unrounded.
    return reloadedPlacemark && reloadedPlacemark->PlacemarkViewModel->Latitude == colleaguesPosition.Lat;
  })) << "the scene shows the old position";
  FindField("Owner").SetText("City");
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(WaitUntilCardCloses());
  const PlacemarkFullPtr recordAfter = LoadRecord();
  // Only Owner was edited, so saving must leave the colleague's position as it is, to the last
  // digit.
  EXPECT_EQ(recordAfter->Latitude, colleaguesPosition.Lat);
  EXPECT_EQ(*FindByKey(recordAfter->DynamicProperties, "Remarks"), "Leaks");
  EXPECT_EQ(*FindByKey(recordAfter->DynamicProperties, "Owner"), "City");

  OpenCard("Hydrant 3");
  // Ten faults keep the record unavailable even if the card asks for it several times. The form
  // must then not open at all, since it would show outdated values.
  Server.AddFault({.Path = "/placemarks/" + recordBefore->Id, .Status = 500, .Times = 10});
  Card->RecordSheet->EditButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Notifications->LastText() == Localise("InfoCard/attributes_failed"); }));
  EXPECT_EQ(Card->CurrentState(), MobileInfocardController::State::Infocard);
}

// Edits an attribute, and then each vertex, of records with missing or wrong heights, or with unusual colours and
// captions. All other values must stay the same.
TEST_F(InfocardTest, SavingKeepsUnchangedPartsOfRecord) {
  ApplicationOptionsViewModel options = Options->GetOptions();
  options.GnssMode = GnssMode::ExternalOnly;
  Options->UpdateOptions(options);
  // The records of this test lie hundreds of metres from Site;
  // PlacementPointerStartsAtHeightOfObject finds one of them near x = 376, z = -306. The origin is
  // moved there and the scene loaded anew, because OpenCard needs the objects to be in the scene.
  const GeoCoordinate streetOffset = GpsUtils::ConvertMetersToGeodetic(-300, 380, 0, Site.Latitude);
  const GeoCoordinate streetPosition(Site.Latitude + streetOffset.Latitude, Site.Longitude + streetOffset.Longitude);
  LocationManager->UpdateOriginLocation(streetPosition);
  ASSERT_TRUE(
      Run(Scene->LoadSceneAfterProcessesStop(
              {"acme", "north", streetPosition, 0, {}, {}, SingletonOf<SceneLayersManager>().GetSceneLayersOptions()}))
          .Result());
  for (const char* title : {"Flat main", "Flat valve", "Main with a gap", "Main with a false bend", "Pipe with a gap",
                            "Pipe without an end", "Pale main", "Old chamber"}) {
    SCOPED_TRACE(title);
    OpenCard(title);
    const PlacemarkFullPtr recordBefore = LoadRecord();
    // OpenCard leaves the camera at height 0. Here it is raised to the height of a user, 2 m from
    // the recorded position.
    CameraObject->SetPosition(Scene->GeoCoordinateToWorld({recordBefore->Latitude, recordBefore->Longitude}) +
                              Vector3(0, USER_HEIGHT, -2));
    OpenForm();
    FindField("Remarks").SetText("Seen");
    Card->PlacementScreen->DoneButton->Click();
    ASSERT_TRUE(WaitUntilCardCloses());
    PlacemarkFullPtr recordAfter = LoadRecord();
    EXPECT_EQ(*FindByKey(recordAfter->DynamicProperties, "Remarks"), "Seen");
    // Puts the old value of Remarks back into the new record, so that comparing the whole records
    // reveals any other difference. The attribute is held in two lists, and both must be restored.
    for (std::size_t i = 0; i < recordAfter->DynamicProperties.size(); ++i)
      if (recordAfter->DynamicProperties[i].first == "Remarks")
        recordAfter->DynamicProperties[i] = recordBefore->DynamicProperties[i];
    for (std::size_t i = 0; i < recordAfter->DescriptionData.size(); ++i)
      if (recordAfter->DescriptionData[i].Key == "Remarks")
        recordAfter->DescriptionData[i] = recordBefore->DescriptionData[i];
    EXPECT_EQ(ToJson(*recordAfter), ToJson(*recordBefore));

    // Gives lines and points the same form: a line yields its vertices, and a point a span of
    // length one, so the loop below runs once for it. The geometry must be one of these two types.
    // The span refers into the record, which must therefore outlive it, and writing through it
    // changes the record.
    const auto verticesOf = [](const PlacemarkFullPtr& record) {
      auto* line = dynamic_cast<LineGeometry*>(record->Geometry.get());
      auto* point = dynamic_cast<PointGeometry*>(record->Geometry.get());
      return line ? std::span(line->Points) : std::span(point, 1);
    };
    for (std::size_t vertexIndex = 0; vertexIndex < verticesOf(recordBefore).size(); ++vertexIndex) {
      SCOPED_TRACE(vertexIndex);
      // Loaded again for each vertex, because the earlier rounds have already moved other vertices
      // of the same record.
      const PlacemarkFullPtr recordBeforeMove = LoadRecord();
      const PointGeometry& vertexBeforeMove = verticesOf(recordBeforeMove)[vertexIndex];
      OpenCard(title);
      const Vector3 groundPosition =
          Scene->GeoCoordinateToWorld({vertexBeforeMove.Latitude, vertexBeforeMove.Longitude});
      CameraObject->SetPosition(groundPosition + Vector3(0, USER_HEIGHT, -2));
      OpenForm();
      if (auto* editedLine = FindComponent<TemplateLineRenderer>()) {
        // A vertex of a line is placed where the user stands, so the camera goes 0.5 m to the side
        // of it. A point is dragged by 100 pixels instead, which is also 0.5 m, so one check fits
        // both.
        CameraObject->SetPosition(groundPosition + Vector3(0.5f, USER_HEIGHT, 0));
        editedLine->PointSelectedEvent.Invoke(static_cast<int>(vertexIndex));
        Rig.Wait(15);  // by then, the placement pointer has followed the user
        Card->PlacementScreen->VertexButtons[1]->Click();
      } else {
        TapAndDrag({0, 100}, {40, 300});  // starts beside the handle that changes the height
      }
      Card->PlacementScreen->DoneButton->Click();
      ASSERT_TRUE(WaitUntilCardCloses());
      recordAfter = LoadRecord();
      PointGeometry& movedVertex = verticesOf(recordAfter)[vertexIndex];
      EXPECT_NEAR(DistanceBetween({movedVertex.Latitude, movedVertex.Longitude},
                                  {vertexBeforeMove.Latitude, vertexBeforeMove.Longitude}),
                  0.5, 2 * CENTIMETRE);
      // A usable height may change by no more than the slope of the street. A missing or wrong one
      // must stay exactly as it was, and not be replaced by a computed number.
      if (ValidHeight(vertexBeforeMove.Altitude))
        EXPECT_NEAR(*movedVertex.Altitude, *vertexBeforeMove.Altitude, CENTIMETRE);  // the street is nearly horizontal
      else
        EXPECT_EQ(movedVertex.Altitude, vertexBeforeMove.Altitude);
      // Undoes the intended changes before the whole records are compared. The record has
      // coordinates of its own besides those of its geometry, and they may change with the vertex.
      movedVertex = vertexBeforeMove;
      recordAfter->Latitude = recordBeforeMove->Latitude;
      recordAfter->Longitude = recordBeforeMove->Longitude;
      // The record's own height may change only if both it and the vertex had a usable one.
      // Otherwise it is not restored here, so the comparison below fails if saving has touched it.
      if (ValidHeight(recordBeforeMove->Altitude) && ValidHeight(vertexBeforeMove.Altitude))
        recordAfter->Altitude = recordBeforeMove->Altitude;
      EXPECT_EQ(ToJson(*recordAfter), ToJson(*recordBeforeMove));
    }
  }
}

// The record has a height, but its geometry has none. The placement pointer must start at the height at which the scene
// shows the object.
TEST_F(InfocardTest, PlacementPointerStartsAtHeightOfObject) {
  // Goes near the valve first, and waits until the scene has loaded it, because OpenCard needs to
  // find it there.
  CameraObject->SetPosition({376, 0, -306});
  ASSERT_TRUE(Rig.RunUntil([&] { return FindPlacemark("Flat valve") != nullptr; }, 60));
  OpenCard("Flat valve");
  OpenForm();
  EXPECT_NEAR(FindComponent<TemplatePointer>()->Position().y, ShownPlacemark->Placemark().Position().y, 0.05);
}

// The request for the position hangs until the form gives up waiting and comes back. The user then
// cancels, and only afterwards does the failure arrive. It must be reported, but must not bring
// back the form.
TEST_F(InfocardTest, FormStaysClosedAfterLateSaveFailure) {
  OpenCard("Hydrant 3");
  OpenForm();
  FindField("Remarks").SetText("Leaks");
  TapAndDrag({0, 200});
  Server.AddFault({.Path = "/position", .Status = 500, .DelaySeconds = 600, .Times = 1});
  // Replaces the rig's clock so that time can pass while a request is still unanswered. Without
  // this, the form would not give up waiting in the frames below.
  SetCurrentClock(std::make_shared<UnpausedClock>(Rig.Clock()));
  Card->PlacementScreen->DoneButton->Click();
  // Waits without letting time pass until the server holds the request, so that the 50 seconds
  // that follow count from a request that is really under way.
  ASSERT_TRUE(RunWithStoppedClock([&] { return Server.DelayedRequestCount() > 0; }));
  // 50 frames of one second each: long enough for the form to return, but far less than the delay
  // of 600 seconds, so the response is still outstanding.
  Rig.RunFrames(50, 1);
  ASSERT_TRUE(Card->PlacementScreen->Object().IsActive());
  CancelForm();
  // Releases the response that was held back, so the test does not have to wait for the rest of
  // the 600 seconds.
  Server.ClearFaults();
  ASSERT_TRUE(RunWithStoppedClock([&] { return Notifications->LastText() == "New position not saved. Try again."; }));
  Rig.RunFrames(2);
  EXPECT_TRUE(Card->RecordSheet->Object().IsActive());
  EXPECT_FALSE(Card->PlacementScreen->Object().IsActive());
  EXPECT_FALSE(Card->CancelButton->Object().IsActive());

  std::vector<std::string> shownRemarks;  // the attribute was saved, so the card must show its new value
  for (const InfoRowController* row : Card->RecordSheet->Rows->Content->Object().GetAllInChildren<InfoRowController>())
    if (row->Key() == "Remarks") shownRemarks.push_back(row->Value());
  // Compares a list instead of calling RowValue, so that a second row for Remarks would also be
  // noticed.
  EXPECT_EQ(shownRemarks, std::vector<std::string>{"Leaks"});
}

// The response to the first save arrives after the user has cancelled, reopened the form and typed
// something else. It must neither close the card nor replace the new input.
TEST_F(InfocardTest, LateSaveResponseKeepsNewInput) {
  OpenCard("Hydrant 3");
  OpenForm();
  FindField("Remarks").SetText("Leaks");
  Server.AddFault({.Path = "/attributes?", .DelaySeconds = 600, .Times = 1});
  const auto clock = std::make_shared<UnpausedClock>(Rig.Clock());
  SetCurrentClock(clock);
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(RunWithStoppedClock([&] { return Server.DelayedRequestCount() > 0; }));
  Rig.RunFrames(50, 1);
  // The time limit has done its part. From here on the clock pauses during requests again, so that
  // reopening the form does not run into one too.
  clock->PausesWhileBusy = true;
  CancelForm();
  OpenForm();
  FindField("Remarks").SetText("Dry");
  Server.ClearFaults();
  ASSERT_TRUE(RunWithStoppedClock(
      [&] { return Notifications->LastText() == Localise("SystemMessages/placemark_attributes_update_success"); }));
  // Gives the card a few frames in which it could wrongly react to the late success.
  Rig.RunFrames(5);
  ASSERT_TRUE(Card);
  EXPECT_EQ(Card->CurrentState(), MobileInfocardController::State::Adjustment);
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(WaitUntilCardCloses());
  // The later input wins over the value that the delayed request has stored.
  EXPECT_EQ(*FindByKey(LoadRecord()->DynamicProperties, "Remarks"), "Dry");
}

// The user moves the object again while its first move is still being saved. Both moves must be saved, even if the
// first request fails.
TEST_F(InfocardTest, ReopensFormWithValuesBeingSaved) {
  // With status 0 the request is only delayed and then succeeds; with 500 it fails after the
  // delay.
  for (const int delayedResponseStatus : {0, 500}) {
    SCOPED_TRACE(delayedResponseStatus);
    OpenCard("Hydrant 3");
    const auto recordBefore = LoadRecord();
    OpenForm();
    // Removes the messages of the previous round, whose success text could otherwise end the wait
    // below too early.
    Notifications->Texts.clear();
    // The value differs between the rounds because the first one leaves "Leaks" in the record.
    // Typing the same again would be no change, and no request for the attributes would be sent.
    FindField("Remarks").SetText(delayedResponseStatus == 0 ? "Leaks" : "Dry");
    TapAndDrag({0, 200});
    Server.AddFault({.Path = "/position", .Status = delayedResponseStatus, .DelaySeconds = 600, .Times = 1});
    const auto clock = std::make_shared<UnpausedClock>(Rig.Clock());
    SetCurrentClock(clock);
    Rig.RunFrames(1, 0);
    Card->PlacementScreen->DoneButton->Click();
    // At this point the attributes are stored, and the position is still on its way.
    ASSERT_TRUE(RunWithStoppedClock([&] {
      return Notifications->LastText() == Localise("SystemMessages/placemark_attributes_update_success") &&
             Server.DelayedRequestCount() > 0;
    }));
    Rig.RunFrames(50, 1);
    EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/may_have_been_stored"));
    clock->PausesWhileBusy = true;
    CancelForm();
    // Cancelling the form does not call back a request that has been sent, so the record still
    // counts as being changed.
    EXPECT_TRUE(Card->IsRecordBeingChanged());
    OpenForm();
    EXPECT_EQ(FindField("Remarks").Text(), delayedResponseStatus == 0 ? "Leaks" : "Dry");
    TapAndDrag({0, 200});
    // Tapped while the first move is still held back. The card may close only after the outcome of
    // that move is known and the second one is stored.
    Card->PlacementScreen->DoneButton->Click();
    Server.ClearFaults();
    ASSERT_TRUE(RunWithStoppedClock([&] { return !Card; }));
    const auto recordAfter = LoadRecord();
    // Two drags of 200 pixels make 2 m. If the form had reopened at the old place, or the failed
    // move had been dropped, it would be 1 m.
    EXPECT_NEAR(DistanceBetween({recordBefore->Latitude, recordBefore->Longitude},
                                {recordAfter->Latitude, recordAfter->Longitude}),
                2, 0.05);
    EXPECT_EQ(*FindByKey(recordAfter->DynamicProperties, "Remarks"), delayedResponseStatus == 0 ? "Leaks" : "Dry");
  }
}

// The server carries out the move and then the deletion, but its responses get lost. The app
// cannot know the outcome, so it says that the change may have been stored, and finds out by
// loading the data again.
TEST_F(InfocardTest, ReloadsRecordAfterLostResponse) {
  OpenCard("Hydrant 3");
  const Vector3 positionBeforeMove = ShownPlacemark->Placemark().Position();
  OpenForm();
  TapAndDrag({0, 200});
  Server.AddFault({.Path = "/position", .IsResponseLost = true, .Times = 1});
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->PlacementScreen->Object().IsActive(); }));
  EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/may_have_been_stored"));
  EXPECT_TRUE(Rig.RunUntil([&] {
    const PlacemarkRefPtr reloadedPlacemark = FindPlacemark("Hydrant 3");
    // The move is in effect although it was never confirmed: 200 pixels are 1 m, so the distance
    // from the old place must be within a centimetre of 1.
    return reloadedPlacemark &&
           std::abs(glm::distance(reloadedPlacemark->Placemark().Position(), positionBeforeMove) - 1) < CENTIMETRE;
  }));
  CancelForm();

  Server.AddFault({.Path = "/deletions", .Status = 502, .IsResponseLost = true, .Times = 1});
  Card->DeletePlacemark();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->RecordSheet->Object().IsActive(); }));
  EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/may_have_been_stored"));
  // Nobody taps anything here. The card closes by itself once it turns out that the object is
  // gone.
  ASSERT_TRUE(WaitUntilCardCloses());
  EXPECT_FALSE(FindPlacemark("Hydrant 3"));
  EXPECT_EQ(Notifications->LastText(), "The object was deleted.");
}

// Here the colleague's changes come after the form was opened, so the form still holds the old
// values. Saving must send just what the user changed, or it would overwrite Remarks and the
// lowered height.
TEST_F(InfocardTest, SavingFormKeepsColleaguesChanges) {
  OpenCard("Hydrant 3");
  OpenForm();
  const PlacemarkFullPtr recordBefore = LoadRecord();
  Run(ColleaguesApi().UpdatePlacemarkAttributes(LayerAddress(), recordBefore->Id, {{"Remarks", "Leaks"}})).Wait();
  const NewPosition loweredPosition{recordBefore->Latitude, recordBefore->Longitude,
                                    recordBefore->Altitude.value_or(0) - 0.7};
  Run(ColleaguesApi().EditPosition(LayerAddress(), recordBefore->Id,
                                   std::make_shared<PointDto>(loweredPosition, std::nullopt)))
      .Wait();
  FindField("Owner").SetText("City");
  TapAndDrag({0, 200});
  // The server stores both changes although the app receives errors. The second tap on Done
  // therefore repeats changes that are already in effect, and must not add the move a second time:
  // the record ends up 1 m away, not 2 m.
  for (const char* path : {"/attributes?", "/position"})
    Server.AddFault({.Path = path, .Status = 504, .IsResponseLost = true, .Times = 1});
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->PlacementScreen->Object().IsActive(); }));
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(WaitUntilCardCloses());
  const PlacemarkFullPtr recordAfter = LoadRecord();
  EXPECT_EQ(*FindByKey(recordAfter->DynamicProperties, "Remarks"), "Leaks");
  EXPECT_EQ(*FindByKey(recordAfter->DynamicProperties, "Owner"), "City");
  EXPECT_NEAR(DistanceBetween({recordBefore->Latitude, recordBefore->Longitude},
                              {recordAfter->Latitude, recordAfter->Longitude}),
              1, CENTIMETRE);
  // The drag is horizontal, so the colleague's 0.7 m must still be in the height.
  EXPECT_NEAR(recordAfter->Altitude.value_or(0), *loweredPosition.AltOrNull, CENTIMETRE);
  OpenCard("Hydrant 3");
  EXPECT_EQ(RowValue("Remarks"), "Leaks");
}

// The error arrives at once, but the server handles the request later. The card must pick up the
// new value by itself, even though the user has already cancelled.
TEST_F(InfocardTest, ShowsChangesStoredAfterGatewayTimeout) {
  OpenCard("Hydrant 3");
  OpenForm();
  FindField("Remarks").SetText("Leaks");
  Server.AddFault(
      {.Path = "/attributes?", .Status = 504, .IsResponseLost = true, .HandledAfterSeconds = 600, .Times = 1});
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->PlacementScreen->Object().IsActive(); }));
  CancelForm();
  Rig.Wait(5);
  // Still the old value, which proves that the change was not yet stored and that the check at the
  // end sees a later reload.
  EXPECT_NE(RowValue("Remarks"), "Leaks");
  // Lets the server handle the request it was holding back.
  Server.ClearFaults();
  Rig.Wait(15);
  EXPECT_EQ(RowValue("Remarks"), "Leaks");
}

// The card is gone before the server confirms the deletion. Removing the object from the scene
// must therefore not depend on the card.
TEST_F(InfocardTest, RemovesDeletedObjectAfterCardWasClosed) {
  OpenCard("Hydrant 3");
  Server.AddFault({.Path = "/deletions", .DelaySeconds = 600, .Times = 1});
  Card->DeletePlacemark();
  ASSERT_TRUE(RunWithStoppedClock([&] { return Server.DelayedRequestCount() > 0; }));
  // Destroys the card directly, without the request to close it, while the deletion is still
  // unanswered.
  Destroy(Ref<SceneObject>(&Card->Object()));
  Rig.RunFrames(5);
  Server.ClearFaults();
  Rig.Wait(17);
  EXPECT_FALSE(FindPlacemark("Hydrant 3"));
}

// Goes through three moments at which the user can find out about the deletion. Tapping Edit
// closes the card. Saving keeps the form open, so that the input is not lost. Deleting counts as a
// success, because the object is gone as the user wished.
TEST_F(InfocardTest, KeepsFormOfObjectDeletedByColleague) {
  const std::string deletedMessage = Localise("SystemMessages/gone_from_record");
  // Looks up ShownPlacemark when it is called, so it deletes the object of the card opened last.
  const auto deleteAsColleague = [&] {
    Run(ColleaguesApi().DeletePlacemark(LayerAddress(), ShownPlacemark->PlacemarkViewModel->Id)).Wait();
  };
  OpenCard("Hydrant 3");
  deleteAsColleague();
  Card->RecordSheet->EditButton->Click();
  ASSERT_TRUE(WaitUntilCardCloses());
  EXPECT_EQ(Notifications->LastText(), deletedMessage);
  EXPECT_FALSE(FindPlacemark("Hydrant 3"));

  OpenCard("Hydrant 4");
  OpenForm();
  FindField("Remarks").SetText("Leaks");
  deleteAsColleague();
  // Tries twice, because the form must behave the same if the user taps Done again.
  for (int attempt = 0; attempt < 2; ++attempt) {
    Notifications->Texts.clear();
    Card->PlacementScreen->DoneButton->Click();
    ASSERT_TRUE(Rig.RunUntil([&] { return Card->PlacementScreen->Object().IsActive(); }));
    Rig.Wait(1);
    // Checks the first message of this attempt, as others may follow it during the wait. This
    // relies on the list having been cleared above.
    EXPECT_EQ(Notifications->Texts.front(), deletedMessage);
    EXPECT_EQ(FindField("Remarks").Text(), "Leaks");
    EXPECT_FALSE(FindPlacemark("Hydrant 4"));
  }
  // CancelForm does not fit here: it expects to return to the card, whereas now the cross closes
  // the whole card, as there is no object left to show.
  Card->CancelButton->Click();
  ASSERT_TRUE(WaitUntilCardCloses());

  OpenCard("Hydrant 5");
  deleteAsColleague();
  Card->DeletePlacemark();
  ASSERT_TRUE(WaitUntilCardCloses());
  EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/placemark_deletion_success"));
  EXPECT_FALSE(FindPlacemark("Hydrant 5"));
}

// Gives the form a field that the server does not know, as if the attribute had been removed after
// the form was opened. The first save fails, the form then drops the field but keeps the other
// input, and the second save succeeds.
TEST_F(InfocardTest, UpdatesFormAfterAttributeWasRemoved) {
  OpenCard("Hydrant 3");
  OpenForm();
  PlacemarkFullDataViewModel record = *LoadRecord();
  // The attribute must be added to the values, the descriptions and the attribute infos alike, so
  // that the form treats it as a normal field.
  record.DynamicProperties.insert(record.DynamicProperties.begin(), {"Gone", "x"});
  record.DescriptionData.insert(record.DescriptionData.begin(), {"Gone", "x"});
  JsonMap<AttributeInfoViewModel> attributesInfos = Card->PlacementScreen->Model().AttributesInfos;
  attributesInfos.insert(attributesInfos.begin(), {"Gone", {.FieldType = "string", .IsDisplayable = true}});
  Card->PlacementScreen->ReplaceFormFields(attributesInfos, record);
  FindField("Gone").SetText("y");
  FindField("Remarks").SetText("Leaks");
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->PlacementScreen->Object().IsActive(); }));
  EXPECT_EQ(Notifications->LastText(), Localise("SystemMessages/placemark_attributes_update_failed"));
  // The form returns before its fields have been renewed, so the removal has to be waited for.
  ASSERT_TRUE(Rig.RunUntil([&] { return !Card->PlacementScreen->Attributes->FieldsContainer->FindChild("Gone"); }));
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(WaitUntilCardCloses());
  EXPECT_EQ(*FindByKey(LoadRecord()->DynamicProperties, "Remarks"), "Leaks");
}

TEST_F(InfocardTest, KeepsObjectIfDeletionFails) {
  OpenCard("Hydrant 3");
  Server.AddFault({.Path = "/deletions", .Status = 409, .Times = 1});
  Card->DeletePlacemark();
  ASSERT_TRUE(Rig.RunUntil([&] { return Notifications->LastText() == "Object not deleted. Try again."; }));
  EXPECT_TRUE(Card->RecordSheet->Object().IsActive());
  EXPECT_TRUE(FindPlacemark("Hydrant 3"));
  // The same card must allow another attempt. The fault was used up by the first one.
  Card->DeletePlacemark();
  ASSERT_TRUE(WaitUntilCardCloses());
  EXPECT_EQ(Notifications->LastText(), "The object was deleted.");
  EXPECT_FALSE(FindPlacemark("Hydrant 3"));
}

// The user may have tapped the cross instead of the button beside it, so the form asks before it discards input.
TEST_F(InfocardTest, AsksBeforeDiscardingInput) {
  OpenCard("Hydrant 3");
  OpenForm();
  Card->CancelButton->Click();
  EXPECT_EQ(Card->CurrentState(), MobileInfocardController::State::Infocard) << "nothing was changed";
  OpenForm();
  FindField("Remarks").SetText("Leaks");
  // Input whose save has failed is still unsaved, so the question must appear after a failure as
  // well.
  Server.AddFault({.Path = "/attributes?", .Status = 500, .Times = 1});
  Card->PlacementScreen->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->PlacementScreen->Object().IsActive(); }));
  CancelForm(false);
  EXPECT_EQ(FindField("Remarks").Text(), "Leaks");
  CancelForm();
  EXPECT_EQ(Card->CurrentState(), MobileInfocardController::State::Infocard);
}

// If another user takes over the phone, the card is destroyed without being closed. Its placement pointer must also
// disappear.
TEST_F(InfocardTest, DestroyingCardRemovesPlacementPointer) {
  OpenCard("Hydrant 3");
  OpenForm();
  EXPECT_TRUE(FindComponent<TemplatePointer>());
  Destroy(Ref<SceneObject>(&Card->Object()));
  Rig.RunFrames(2);
  EXPECT_FALSE(FindComponent<TemplatePointer>());
}

// Records with the object type Unknown must be as editable as points and lines.
TEST_F(InfocardTest, EditsObjectsOfUnknownType) {
  for (const char* title : {"Unknown cable", "Unsorted record 3"}) {
    SCOPED_TRACE(title);
    OpenCard(title);
    const PlacemarkFullPtr recordBefore = LoadRecord();
    // Stands 0.5 m beside the recorded position. Both buttons used below place something where the
    // user is, so the cable's vertex and the point each move by 0.5 m.
    CameraObject->SetPosition(Scene->GeoCoordinateToWorld({recordBefore->Latitude, recordBefore->Longitude}) +
                              Vector3(0.5f, USER_HEIGHT, 0));
    OpenForm();
    FindField("Remarks").SetText("Seen");
    if (title == std::string_view("Unknown cable")) {
      FindComponent<TemplateLineRenderer>()->PointSelectedEvent.Invoke(0);
      Card->PlacementScreen->VertexButtons[1]->Click();
    } else {
      Card->PlacementScreen->GnssButton->Click();
    }
    Card->PlacementScreen->DoneButton->Click();
    ASSERT_TRUE(WaitUntilCardCloses());
    const PlacemarkFullPtr recordAfter = LoadRecord();
    EXPECT_EQ(*FindByKey(recordAfter->DynamicProperties, "Remarks"), "Seen");
    // For the cable, this also shows that the position of the record follows its vertex 0.
    EXPECT_NEAR(DistanceBetween({recordBefore->Latitude, recordBefore->Longitude},
                                {recordAfter->Latitude, recordAfter->Longitude}),
                0.5, CENTIMETRE);
    EXPECT_EQ(recordAfter->ObjectType, ObjectType::Unknown);
  }
}

TEST_F(InfocardTest, RefusesToEditDistantObjects) {
  OpenCard("Hydrant 3");
  // Together with the 2 m from OpenCard, the camera is now 20.1 m away along z.
  CameraObject->SetPosition(CameraObject->Position() + Vector3(0, 0, -18.1f));
  Card->OnEditButtonClick();
  const std::string tooFarMessage = Localise("SystemMessages/placemark_adjust_placing_on_far_distance");
  EXPECT_EQ(Notifications->LastText(), tooFarMessage);
  // The distance is checked before the form's data is requested.
  EXPECT_EQ(RequestCount("attributesinfo"), 0);
  Notifications->Texts.clear();
  // The object is no longer in the scene, as if the scene had been reloaded at another place.
  SingletonOf<IPlacemarksManager>().DeletePlacemark(*ShownPlacemark);
  Card->OnEditButtonClick();
  // This time the message may take some frames to appear, so it is waited for.
  EXPECT_TRUE(Rig.RunUntil([&] { return Notifications->LastText() == tooFarMessage; }));
  EXPECT_EQ(Card->CurrentState(), MobileInfocardController::State::Infocard);

  OpenCard("Sewer");  // 180 m long, with vertices only at its ends
  CameraObject->SetPosition({0, 0, 0});
  Card->OnEditButtonClick();
  EXPECT_EQ(Notifications->LastText(), Localise("InfoCard/edit_at_a_corner"));
}

// Numbers are read as milliseconds since 1970, but only if they look like a timestamp.
// 1617235200000 becomes 2021-04-01, while the same time in seconds, a number of 14 digits, letters
// and a leading zero are left as they are. Negative values lie before 1970: -86400000000 is 1000
// days earlier, 1967-04-07. For 2000012345678, the date is shown with the number behind it.
TEST(InfoCardValueTest, ShowsTimestampsAsDates) {
  const std::pair<const char*, const char*> cases[] = {{"1617235200000", "2021-04-01"},
                                                       {"16172352000000", "16172352000000"},
                                                       {"1617235200", "1617235200"},
                                                       {"abcdefghijk", "abcdefghijk"},
                                                       {"-86400000000", "1967-04-07"},
                                                       {"-1546300800000", "1921-01-01"},
                                                       {"1617235200123", "2021-04-01"},  // with milliseconds
                                                       {"08001111999", "08001111999"},   // a phone number
                                                       {"2000012345678", "2033-05-18 (2000012345678)"}};
  for (const auto& [value, expectedText] : cases) EXPECT_EQ(InfoCard::FormatValue(value), expectedText);
}

}  // namespace
}  // namespace plom
