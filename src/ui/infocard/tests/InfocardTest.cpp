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

constexpr double CENTIMETRE = 0.01;

class InfocardTest : public DemoSceneTest {
 protected:
  InfocardTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    SetFix(3, 4, 47.8, 5);
    CameraObject->SetEuler({40, 0, 0});
  }
  void Open(std::string_view title, bool isSceneRequest = true) {
    Shown = FindPlacemark(title);
    Shown->PlacemarkController->OnPointerClicked();
    const PlacemarkBaseDataViewModel& placemark = *Shown->PlacemarkViewModel;
    const Vector3 position = Shown->Placemark().Position();
    CameraObject->SetPosition({position.x, 0, position.z - 2});
    Card = &OpenScreen<MobileInfocardController>(BuildInfocard, "InfoCard");
    Card->CloseInfocardRequested.AddListener(&*Owner, [this] { Destroy(Ref<SceneObject>(&Card->Object())); });
    Card->Initialize(Run(Facade->GetPlacemark("acme", "north", placemark.DataSourceSlug, placemark.Id)).Result(),
                     nullptr, nullptr, nullptr, Options, isSceneRequest);
    Rig.Wait(1.4);
  }
  PlacemarkFullPtr Recorded() {
    const PlacemarkBaseDataViewModel& placemark = *Shown->PlacemarkViewModel;
    return Run(CompaniesApiClient(Server.Url(), SessionProperties())
                   .GetPlacemark("acme", "north", placemark.DataSourceSlug, placemark.Id))
        .Result();
  }
  void OpenForm() {
    Card->Preview->EditButton->Click();
    ASSERT_TRUE(Rig.RunUntil([&] { return Card->CurrentState() == MobileInfocardController::State::Adjustment; }));
    Rig.RunFrames(2);
  }
  // Closes the form by its cross. Then answers the question whether to discard the input: yes if isConfirmed.
  void LeaveForm(bool isConfirmed = true) {
    Card->CancelButton->Click();
    ASSERT_TRUE(Card->Placement->Dialog->Object().IsActive());
    const auto& answers = Card->Placement->Dialog->HorizontalLayout->FindChild("Container")->Children();
    answers[isConfirmed ? 1 : 0]->Get<Button>()->Click();
  }
  InputField& Field(const char* key) const {
    return *Card->Placement->Attributes->FieldsContainer->FindChild(key)->GetInChildren<InputField>(true);
  }
  std::string Row(std::string_view key) const {
    for (const InfoRowController* row : Card->Preview->Rows->Content->Object().GetAllInChildren<InfoRowController>())
      if (row->Key() == key) return row->Value();
    return "";
  }
  FeatureLayerAddress Layer() const {
    const PlacemarkBaseDataViewModel& placemark = *Shown->PlacemarkViewModel;
    return {"acme", "north", placemark.DataSourceSlug, placemark.FeatureLayerConfigurationId};
  }
  PlacemarkOperationsApi Colleague() const { return {Server.Url(), SessionProperties()}; }
  void Drag(const Vector2& pixels, const Vector2& from = {200, 500}) {
    Rig.Tap(from);
    Rig.Press(from);
    Rig.MoveTo(from + pixels / 2.0f);
    Rig.MoveTo(from + pixels);
    Rig.Lift(from + pixels);
  }
  // Runs frames until the condition is true. The phone's clock does not advance, however long the server takes.
  bool RunWithoutTime(const std::function<bool()>& condition) {
    for (int frame = 0; frame < 500'000 && !condition(); ++frame) Rig.RunFrames(1, 0);
    return condition();
  }
  bool IsClosed() {
    return Rig.RunUntil([&] { return !Card; }, 40);
  }

  PlacemarkRefPtr Shown;
  Ref<MobileInfocardController> Card;
};

TEST_F(InfocardTest, ShowsRecordAndMenuWithPermissions) {
  Open("Hydrant 3");
  EXPECT_EQ(Card->Preview->PlacemarkId->Text(), "Hydrant 3");
  std::vector<std::string> keys;
  std::string date;
  for (const InfoRowController* row : Card->Preview->Rows->Content->Object().GetAllInChildren<InfoRowController>()) {
    keys.push_back(row->Key());
    if (row->Key() == "Inspected") date = row->Value();
  }
  EXPECT_TRUE(std::ranges::is_sorted(keys));
  EXPECT_EQ(std::ranges::count(keys, "Owner"), 0);  // attributes without a value are not shown
  EXPECT_EQ(std::ranges::count(keys, "Serial number"), 1);
  EXPECT_EQ(date, "2021-04-01");
  EXPECT_TRUE(Card->Preview->MenuButton->Object().IsActive());
  for (const auto& [title, isSceneRequest] : {std::pair("Hydrant 4", false), std::pair("Survey mark 5", true)}) {
    Open(title, isSceneRequest);
    EXPECT_FALSE(Card->Preview->MenuButton->Object().IsActive()) << title;
  }
}

TEST_F(InfocardTest, SendsOnlyChangesAndRetriesFailedOnes) {
  Open("Hydrant 3");
  OpenForm();
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(Notices->Last(), "Nothing was changed.");
  EXPECT_EQ(Requested("/attributes?"), 0);
  EXPECT_EQ(Requested("/position"), 0);

  Open("Hydrant 3");
  const auto recordBefore = Recorded();
  OpenForm();
  EXPECT_EQ(Card->Placement->Hints->Text->Text(), "Tap, then drag to move it.");
  Field("Remarks").SetText("Leaks");
  Drag({0, 200});
  Server.Fail({.Path = "/position", .Status = 500, .Times = 1});
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->Placement->Object().IsActive(); }));
  EXPECT_EQ(Notices->Last(), "New position not saved. Try again.");
  EXPECT_EQ(Recorded()->Latitude, recordBefore->Latitude);
  EXPECT_NEAR(Shown->Placemark().Position().z, FindPlacemark("Hydrant 3")->Placemark().Position().z, CENTIMETRE);
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(Requested("/attributes?"), 1);

  const auto recordAfter = Recorded();
  EXPECT_EQ(*FindIn(recordAfter->DynamicProperties, "Remarks"), "Leaks");
  EXPECT_EQ(*FindIn(recordAfter->DynamicProperties, "Owner"), std::nullopt);
  EXPECT_NEAR(
      Between({recordBefore->Latitude, recordBefore->Longitude}, {recordAfter->Latitude, recordAfter->Longitude}), 1,
      CENTIMETRE);
  EXPECT_EQ(recordAfter->Altitude, recordBefore->Altitude);
  const Vector3 shownPosition = FindPlacemark("Hydrant 3")->Placemark().Position();
  const Vector3 recorded = Scene->GeoCoordinateToWorld({recordAfter->Latitude, recordAfter->Longitude});
  EXPECT_NEAR(shownPosition.x, recorded.x, CENTIMETRE);
  EXPECT_NEAR(shownPosition.z, recorded.z, CENTIMETRE);
}

// An attribute may define the object's depth, so the scene must show the layer with the new values.
TEST_F(InfocardTest, ReloadsLayerAfterSavingAttributes) {
  Open("Hydrant 3");
  OpenForm();
  Field("Remarks").SetText("Leaks");
  const int searches = Requested("/placemarks/inradius");
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(IsClosed());
  EXPECT_TRUE(Rig.RunUntil([&] { return Requested("/placemarks/inradius") > searches; }))
      << "the scene shows the old state";
}

// A colleague has changed the record since the card was opened. The form must show the colleague's changes.
TEST_F(InfocardTest, OpensFormWithReloadedRecord) {
  Open("Hydrant 3");
  const PlacemarkFullPtr recordBefore = Recorded();
  Run(Colleague().UpdatePlacemarkAttributes(Layer(), recordBefore->Id, {{"Remarks", "Leaks"}})).Wait();
  const NewPosition moved{recordBefore->Latitude + 1e-5, recordBefore->Longitude, recordBefore->Altitude};
  Run(Colleague().EditPosition(Layer(), recordBefore->Id, std::make_shared<PointDto>(moved, std::nullopt))).Wait();
  OpenForm();
  EXPECT_EQ(Field("Remarks").Text(), "Leaks");
  EXPECT_TRUE(Rig.RunUntil([&] {
    const PlacemarkRefPtr now = FindPlacemark("Hydrant 3");
    return now && now->PlacemarkViewModel->Latitude == moved.Lat;
  })) << "the scene shows the old position";
  Field("Owner").SetText("City");
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(IsClosed());
  const PlacemarkFullPtr recordAfter = Recorded();
  EXPECT_EQ(recordAfter->Latitude, moved.Lat);
  EXPECT_EQ(*FindIn(recordAfter->DynamicProperties, "Remarks"), "Leaks");
  EXPECT_EQ(*FindIn(recordAfter->DynamicProperties, "Owner"), "City");

  Open("Hydrant 3");
  Server.Fail({.Path = "/placemarks/" + recordBefore->Id, .Status = 500, .Times = 10});
  Card->Preview->EditButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Notices->Last() == Localise("InfoCard/attributes_failed"); }));
  EXPECT_EQ(Card->CurrentState(), MobileInfocardController::State::Infocard);
}

// Edits records whose heights are missing or wrong, or whose colours and captions are odd. Nothing else may change.
TEST_F(InfocardTest, KeepsUnchangedPartsOfRecord) {
  ApplicationOptionsViewModel options = Options->GetOptions();
  options.GnssMode = GnssMode::ExternalOnly;
  Options->UpdateOptions(options);
  const GeoCoordinate away = GpsUtils::ConvertMetersToGeodetic(-300, 380, 0, Site.Latitude);
  const GeoCoordinate street(Site.Latitude + away.Latitude, Site.Longitude + away.Longitude);
  Location->UpdateOriginLocation(street);
  ASSERT_TRUE(Run(Scene->LoadSceneAfterProcessesStop(
                      {"acme", "north", street, 0, {}, {}, SingletonOf<SceneLayersManager>().GetSceneLayersOptions()}))
                  .Result());
  for (const char* title : {"Flat main", "Flat valve", "Main with a gap", "Main with a false bend", "Pipe with a gap",
                            "Pipe without an end", "Pale main", "Old chamber"}) {
    SCOPED_TRACE(title);
    Open(title);
    const PlacemarkFullPtr recordBefore = Recorded();
    CameraObject->SetPosition(Scene->GeoCoordinateToWorld({recordBefore->Latitude, recordBefore->Longitude}) +
                              Vector3(0, USER_HEIGHT, -2));
    OpenForm();
    Field("Remarks").SetText("Seen");
    Card->Placement->DoneButton->Click();
    ASSERT_TRUE(IsClosed());
    PlacemarkFullPtr recordAfter = Recorded();
    EXPECT_EQ(*FindIn(recordAfter->DynamicProperties, "Remarks"), "Seen");
    for (std::size_t i = 0; i < recordAfter->DynamicProperties.size(); ++i)
      if (recordAfter->DynamicProperties[i].first == "Remarks")
        recordAfter->DynamicProperties[i] = recordBefore->DynamicProperties[i];
    for (std::size_t i = 0; i < recordAfter->DescriptionData.size(); ++i)
      if (recordAfter->DescriptionData[i].Key == "Remarks")
        recordAfter->DescriptionData[i] = recordBefore->DescriptionData[i];
    EXPECT_EQ(ToJson(*recordAfter), ToJson(*recordBefore));

    const auto verticesOf = [](const PlacemarkFullPtr& record) {
      auto* line = dynamic_cast<LineGeometry*>(record->Geometry.get());
      auto* point = dynamic_cast<PointGeometry*>(record->Geometry.get());
      return line ? std::span(line->Points) : std::span(point, 1);
    };
    for (std::size_t vertex = 0; vertex < verticesOf(recordBefore).size(); ++vertex) {
      SCOPED_TRACE(vertex);
      const PlacemarkFullPtr previousRecord = Recorded();
      const PointGeometry& oldVertex = verticesOf(previousRecord)[vertex];
      Open(title);
      const Vector3 ground = Scene->GeoCoordinateToWorld({oldVertex.Latitude, oldVertex.Longitude});
      CameraObject->SetPosition(ground + Vector3(0, USER_HEIGHT, -2));
      OpenForm();
      if (auto* line = FindComponent<TemplateLineRenderer>()) {
        CameraObject->SetPosition(ground + Vector3(0.5f, USER_HEIGHT, 0));
        line->PointSelectedEvent.Invoke(static_cast<int>(vertex));
        Rig.Wait(15);  // the pointer follows the user
        Card->Placement->LineButtons[1]->Click();
      } else {
        Drag({0, 100}, {40, 300});  // not on the handle for heights
      }
      Card->Placement->DoneButton->Click();
      ASSERT_TRUE(IsClosed());
      recordAfter = Recorded();
      PointGeometry& moved = verticesOf(recordAfter)[vertex];
      EXPECT_NEAR(Between({moved.Latitude, moved.Longitude}, {oldVertex.Latitude, oldVertex.Longitude}), 0.5,
                  2 * CENTIMETRE);
      if (ValidHeight(oldVertex.Altitude))
        EXPECT_NEAR(*moved.Altitude, *oldVertex.Altitude, CENTIMETRE);  // the street is nearly horizontal
      else
        EXPECT_EQ(moved.Altitude, oldVertex.Altitude);
      moved = oldVertex;
      recordAfter->Latitude = previousRecord->Latitude;
      recordAfter->Longitude = previousRecord->Longitude;
      if (ValidHeight(previousRecord->Altitude) && ValidHeight(oldVertex.Altitude))
        recordAfter->Altitude = previousRecord->Altitude;
      EXPECT_EQ(ToJson(*recordAfter), ToJson(*previousRecord));
    }
  }
}

// The record has a height, but its geometry has none. The pointer must start where the object is shown.
TEST_F(InfocardTest, StartsPointerAtShownPosition) {
  CameraObject->SetPosition({376, 0, -306});
  ASSERT_TRUE(Rig.RunUntil([&] { return FindPlacemark("Flat valve") != nullptr; }, 60));
  Open("Flat valve");
  OpenForm();
  EXPECT_NEAR(FindComponent<TemplatePointer>()->Position().y, Shown->Placemark().Position().y, 0.05);
}

TEST_F(InfocardTest, KeepsFormClosedAfterLateFailure) {
  Open("Hydrant 3");
  OpenForm();
  Field("Remarks").SetText("Leaks");
  Drag({0, 200});
  Server.Fail({.Path = "/position", .Status = 500, .DelaySeconds = 600, .Times = 1});
  SetCurrentClock(std::make_shared<UnpausedClock>(Rig.Clock()));
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(RunWithoutTime([&] { return Server.DelayedRequests() > 0; }));
  Rig.RunFrames(50, 1);
  ASSERT_TRUE(Card->Placement->Object().IsActive());
  LeaveForm();
  Server.ClearFaults();
  ASSERT_TRUE(RunWithoutTime([&] { return Notices->Last() == "New position not saved. Try again."; }));
  Rig.RunFrames(2);
  EXPECT_TRUE(Card->Preview->Object().IsActive());
  EXPECT_FALSE(Card->Placement->Object().IsActive());
  EXPECT_FALSE(Card->CancelButton->Object().IsActive());

  std::vector<std::string> remarks;  // the card shows the saved values at once
  for (const InfoRowController* row : Card->Preview->Rows->Content->Object().GetAllInChildren<InfoRowController>())
    if (row->Key() == "Remarks") remarks.push_back(row->Value());
  EXPECT_EQ(remarks, std::vector<std::string>{"Leaks"});
}

TEST_F(InfocardTest, KeepsInputAfterLateResponse) {
  Open("Hydrant 3");
  OpenForm();
  Field("Remarks").SetText("Leaks");
  Server.Fail({.Path = "/attributes?", .DelaySeconds = 600, .Times = 1});
  const auto clock = std::make_shared<UnpausedClock>(Rig.Clock());
  SetCurrentClock(clock);
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(RunWithoutTime([&] { return Server.DelayedRequests() > 0; }));
  Rig.RunFrames(50, 1);
  clock->PausesWhileBusy = true;
  LeaveForm();
  OpenForm();
  Field("Remarks").SetText("Dry");
  Server.ClearFaults();
  ASSERT_TRUE(RunWithoutTime(
      [&] { return Notices->Last() == Localise("SystemMessages/placemark_attributes_update_success"); }));
  Rig.RunFrames(5);
  ASSERT_TRUE(Card);
  EXPECT_EQ(Card->CurrentState(), MobileInfocardController::State::Adjustment);
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(*FindIn(Recorded()->DynamicProperties, "Remarks"), "Dry");
}

// The first move of the object must not be lost, even if its response is late or a failure.
TEST_F(InfocardTest, ReopensFormWithValuesBeingSaved) {
  for (const int lateStatus : {0, 500}) {
    SCOPED_TRACE(lateStatus);
    Open("Hydrant 3");
    const auto recordBefore = Recorded();
    OpenForm();
    Notices->Texts.clear();
    Field("Remarks").SetText(lateStatus == 0 ? "Leaks" : "Dry");
    Drag({0, 200});
    Server.Fail({.Path = "/position", .Status = lateStatus, .DelaySeconds = 600, .Times = 1});
    const auto clock = std::make_shared<UnpausedClock>(Rig.Clock());
    SetCurrentClock(clock);
    Rig.RunFrames(1, 0);
    Card->Placement->DoneButton->Click();
    ASSERT_TRUE(RunWithoutTime([&] {
      return Notices->Last() == Localise("SystemMessages/placemark_attributes_update_success") &&
             Server.DelayedRequests() > 0;
    }));
    Rig.RunFrames(50, 1);
    EXPECT_EQ(Notices->Last(), Localise("SystemMessages/may_have_been_stored"));
    clock->PausesWhileBusy = true;
    LeaveForm();
    EXPECT_TRUE(Card->IsBeingChanged());
    OpenForm();
    EXPECT_EQ(Field("Remarks").Text(), lateStatus == 0 ? "Leaks" : "Dry");
    Drag({0, 200});
    Card->Placement->DoneButton->Click();
    Server.ClearFaults();
    ASSERT_TRUE(RunWithoutTime([&] { return !Card; }));
    const auto recordAfter = Recorded();
    EXPECT_NEAR(
        Between({recordBefore->Latitude, recordBefore->Longitude}, {recordAfter->Latitude, recordAfter->Longitude}), 2,
        0.05);
    EXPECT_EQ(*FindIn(recordAfter->DynamicProperties, "Remarks"), lateStatus == 0 ? "Leaks" : "Dry");
  }
}

TEST_F(InfocardTest, ReloadsRecordIfOutcomeIsUnknown) {
  Open("Hydrant 3");
  const Vector3 positionBefore = Shown->Placemark().Position();
  OpenForm();
  Drag({0, 200});
  Server.Fail({.Path = "/position", .IsResponseLost = true, .Times = 1});
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->Placement->Object().IsActive(); }));
  EXPECT_EQ(Notices->Last(), Localise("SystemMessages/may_have_been_stored"));
  EXPECT_TRUE(Rig.RunUntil([&] {
    const PlacemarkRefPtr now = FindPlacemark("Hydrant 3");
    return now && std::abs(glm::distance(now->Placemark().Position(), positionBefore) - 1) < CENTIMETRE;
  }));
  LeaveForm();

  Server.Fail({.Path = "/deletions", .Status = 502, .IsResponseLost = true, .Times = 1});
  Card->DeletePlacemark();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->Preview->Object().IsActive(); }));
  EXPECT_EQ(Notices->Last(), Localise("SystemMessages/may_have_been_stored"));
  ASSERT_TRUE(IsClosed());
  EXPECT_FALSE(FindPlacemark("Hydrant 3"));
  EXPECT_EQ(Notices->Last(), "The object was deleted.");
}

TEST_F(InfocardTest, KeepsColleaguesChangesWhileFormIsOpen) {
  Open("Hydrant 3");
  OpenForm();
  const PlacemarkFullPtr recordBefore = Recorded();
  Run(Colleague().UpdatePlacemarkAttributes(Layer(), recordBefore->Id, {{"Remarks", "Leaks"}})).Wait();
  const NewPosition movedDown{recordBefore->Latitude, recordBefore->Longitude,
                              recordBefore->Altitude.value_or(0) - 0.7};
  Run(Colleague().EditPosition(Layer(), recordBefore->Id, std::make_shared<PointDto>(movedDown, std::nullopt))).Wait();
  Field("Owner").SetText("City");
  Drag({0, 200});
  for (const char* path : {"/attributes?", "/position"})
    Server.Fail({.Path = path, .Status = 504, .IsResponseLost = true, .Times = 1});
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->Placement->Object().IsActive(); }));
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(IsClosed());
  const PlacemarkFullPtr recordAfter = Recorded();
  EXPECT_EQ(*FindIn(recordAfter->DynamicProperties, "Remarks"), "Leaks");
  EXPECT_EQ(*FindIn(recordAfter->DynamicProperties, "Owner"), "City");
  EXPECT_NEAR(
      Between({recordBefore->Latitude, recordBefore->Longitude}, {recordAfter->Latitude, recordAfter->Longitude}), 1,
      CENTIMETRE);
  EXPECT_NEAR(recordAfter->Altitude.value_or(0), *movedDown.AltOrNull, CENTIMETRE);
  Open("Hydrant 3");
  EXPECT_EQ(Row("Remarks"), "Leaks");
}

TEST_F(InfocardTest, ShowsChangesStoredAfterGatewayTimeout) {
  Open("Hydrant 3");
  OpenForm();
  Field("Remarks").SetText("Leaks");
  Server.Fail({.Path = "/attributes?", .Status = 504, .IsResponseLost = true, .StoredAfterSeconds = 600, .Times = 1});
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->Placement->Object().IsActive(); }));
  LeaveForm();
  Rig.Wait(5);
  EXPECT_NE(Row("Remarks"), "Leaks");
  Server.ClearFaults();
  Rig.Wait(15);
  EXPECT_EQ(Row("Remarks"), "Leaks");
}

TEST_F(InfocardTest, RemovesDeletedObjectAfterCardWasClosed) {
  Open("Hydrant 3");
  Server.Fail({.Path = "/deletions", .DelaySeconds = 600, .Times = 1});
  Card->DeletePlacemark();
  ASSERT_TRUE(RunWithoutTime([&] { return Server.DelayedRequests() > 0; }));
  Destroy(Ref<SceneObject>(&Card->Object()));
  Rig.RunFrames(5);
  Server.ClearFaults();
  Rig.Wait(17);
  EXPECT_FALSE(FindPlacemark("Hydrant 3"));
}

TEST_F(InfocardTest, KeepsFormOfObjectDeletedByColleague) {
  const std::string deletedMessage = Localise("SystemMessages/gone_from_record");
  const auto deleteByColleague = [&] {
    Run(Colleague().DeletePlacemark(Layer(), Shown->PlacemarkViewModel->Id)).Wait();
  };
  Open("Hydrant 3");
  deleteByColleague();
  Card->Preview->EditButton->Click();
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(Notices->Last(), deletedMessage);
  EXPECT_FALSE(FindPlacemark("Hydrant 3"));

  Open("Hydrant 4");
  OpenForm();
  Field("Remarks").SetText("Leaks");
  deleteByColleague();
  for (int attempt = 0; attempt < 2; ++attempt) {
    Notices->Texts.clear();
    Card->Placement->DoneButton->Click();
    ASSERT_TRUE(Rig.RunUntil([&] { return Card->Placement->Object().IsActive(); }));
    Rig.Wait(1);
    EXPECT_EQ(Notices->Texts.front(), deletedMessage);
    EXPECT_EQ(Field("Remarks").Text(), "Leaks");
    EXPECT_FALSE(FindPlacemark("Hydrant 4"));
  }
  Card->CancelButton->Click();
  ASSERT_TRUE(IsClosed());

  Open("Hydrant 5");
  deleteByColleague();
  Card->DeletePlacemark();
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(Notices->Last(), Localise("SystemMessages/placemark_deletion_success"));
  EXPECT_FALSE(FindPlacemark("Hydrant 5"));
}

TEST_F(InfocardTest, UpdatesFormAfterAttributeWasRemoved) {
  Open("Hydrant 3");
  OpenForm();
  PlacemarkFullDataViewModel then = *Recorded();
  then.DynamicProperties.insert(then.DynamicProperties.begin(), {"Gone", "x"});
  then.DescriptionData.insert(then.DescriptionData.begin(), {"Gone", "x"});
  JsonMap<AttributeInfoViewModel> infos = Card->Placement->Model().AttributesInfos;
  infos.insert(infos.begin(), {"Gone", {.FieldType = "string", .IsDisplayable = true}});
  Card->Placement->UpdateAttributes(infos, then);
  Field("Gone").SetText("y");
  Field("Remarks").SetText("Leaks");
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->Placement->Object().IsActive(); }));
  EXPECT_EQ(Notices->Last(), Localise("SystemMessages/placemark_attributes_update_failed"));
  ASSERT_TRUE(Rig.RunUntil([&] { return !Card->Placement->Attributes->FieldsContainer->FindChild("Gone"); }));
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(*FindIn(Recorded()->DynamicProperties, "Remarks"), "Leaks");
}

TEST_F(InfocardTest, KeepsObjectIfDeletionFails) {
  Open("Hydrant 3");
  Server.Fail({.Path = "/deletions", .Status = 409, .Times = 1});
  Card->DeletePlacemark();
  ASSERT_TRUE(Rig.RunUntil([&] { return Notices->Last() == "Object not deleted. Try again."; }));
  EXPECT_TRUE(Card->Preview->Object().IsActive());
  EXPECT_TRUE(FindPlacemark("Hydrant 3"));
  Card->DeletePlacemark();
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(Notices->Last(), "The object was deleted.");
  EXPECT_FALSE(FindPlacemark("Hydrant 3"));
}

// The user may have tapped the cross instead of the button beside it, so the form asks before it discards input.
TEST_F(InfocardTest, AsksBeforeDiscardingInput) {
  Open("Hydrant 3");
  OpenForm();
  Card->CancelButton->Click();
  EXPECT_EQ(Card->CurrentState(), MobileInfocardController::State::Infocard) << "nothing was changed";
  OpenForm();
  Field("Remarks").SetText("Leaks");
  Server.Fail({.Path = "/attributes?", .Status = 500, .Times = 1});
  Card->Placement->DoneButton->Click();
  ASSERT_TRUE(Rig.RunUntil([&] { return Card->Placement->Object().IsActive(); }));
  LeaveForm(false);
  EXPECT_EQ(Field("Remarks").Text(), "Leaks");
  LeaveForm();
  EXPECT_EQ(Card->CurrentState(), MobileInfocardController::State::Infocard);
}

// If another user takes over the phone, the card is destroyed without being closed. Its pointer must also disappear.
TEST_F(InfocardTest, DestroysPointerWithCard) {
  Open("Hydrant 3");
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
    Open(title);
    const PlacemarkFullPtr recordBefore = Recorded();
    CameraObject->SetPosition(Scene->GeoCoordinateToWorld({recordBefore->Latitude, recordBefore->Longitude}) +
                              Vector3(0.5f, USER_HEIGHT, 0));
    OpenForm();
    Field("Remarks").SetText("Seen");
    if (title == std::string_view("Unknown cable")) {
      FindComponent<TemplateLineRenderer>()->PointSelectedEvent.Invoke(0);
      Card->Placement->LineButtons[1]->Click();
    } else {
      Card->Placement->GnssButton->Click();
    }
    Card->Placement->DoneButton->Click();
    ASSERT_TRUE(IsClosed());
    const PlacemarkFullPtr recordAfter = Recorded();
    EXPECT_EQ(*FindIn(recordAfter->DynamicProperties, "Remarks"), "Seen");
    EXPECT_NEAR(
        Between({recordBefore->Latitude, recordBefore->Longitude}, {recordAfter->Latitude, recordAfter->Longitude}),
        0.5, CENTIMETRE);
    EXPECT_EQ(recordAfter->ObjectType, ObjectType::Unknown);
  }
}

TEST_F(InfocardTest, RefusesToEditDistantObjects) {
  Open("Hydrant 3");
  CameraObject->SetPosition(CameraObject->Position() + Vector3(0, 0, -18.1f));
  Card->OnEditButtonClick();
  const std::string tooFarMessage = Localise("SystemMessages/placemark_adjust_placing_on_far_distance");
  EXPECT_EQ(Notices->Last(), tooFarMessage);
  EXPECT_EQ(Requested("attributesinfo"), 0);
  Notices->Texts.clear();
  SingletonOf<IPlacemarksManager>().DeletePlacemark(*Shown);  // as if the scene had been reloaded at another place
  Card->OnEditButtonClick();
  EXPECT_TRUE(Rig.RunUntil([&] { return Notices->Last() == tooFarMessage; }));
  EXPECT_EQ(Card->CurrentState(), MobileInfocardController::State::Infocard);

  Open("Sewer");  // 180 m long, with vertices only at its ends
  CameraObject->SetPosition({0, 0, 0});
  Card->OnEditButtonClick();
  EXPECT_EQ(Notices->Last(), Localise("InfoCard/edit_at_a_corner"));
}

TEST(InfoCardValueTest, ShowsTimestampsAsDates) {
  const std::pair<const char*, const char*> cases[] = {{"1617235200000", "2021-04-01"},
                                                       {"16172352000000", "16172352000000"},
                                                       {"1617235200", "1617235200"},
                                                       {"abcdefghijk", "abcdefghijk"},
                                                       {"-86400000000", "1967-04-07"},
                                                       {"-1546300800000", "1921-01-01"},
                                                       {"1617235200123", "2021-04-01"},  // from a computer's clock
                                                       {"08001111999", "08001111999"},   // a phone number
                                                       {"2000012345678", "2033-05-18 (2000012345678)"}};
  for (const auto& [value, shown] : cases) EXPECT_EQ(InfoCard::ShownValue(value), shown);
}

}  // namespace
}  // namespace plom
