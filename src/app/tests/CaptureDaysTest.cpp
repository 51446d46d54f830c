// Random days on which the user sends objects, tags, notes and videos from the complete application. Requests fail, the
// phone ends the application, its disk is full, and other users sign in. If the outcome of a request is unknown, the
// user checks whether the record was saved. At the end, the server must have each record exactly once.
#include <ranges>

#include "CaptureRig.h"
#include "DataCollectionMenuController.h"
#include "DataCollectionUtils.h"
#include "Files.h"
#include "GpsUtils.h"
#include "MainThread.h"
#include "Media.h"
#include "MobileInfocardController.h"
#include "Phone.h"
#include "PlacedGeometry.h"
#include "PlacemarkSelector.h"
#include "RealityCaptureMenuController.h"
#include "RealityCaptureScreens.h"
#include "ReportCreationController.h"
#include "SceneExtensions.h"
#include "TagCreationController.h"
#include "Truth.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

// Records no pictures, but writes the given content as the video file.
struct FakeVideoRecorder : IVideoRecorder {
  std::string Content;
  bool IsRecordingLost = false;  // writes no file, as if the application had ended before Finish()
  std::filesystem::path VideoFile;
  void Start(const std::filesystem::path& file, const VideoFormat&) override { VideoFile = file; }
  void AddFrame(const FrameView&, double) override {}
  void AddSoundSamples(const std::vector<float>&, double) override {}
  void Finish(std::function<void(const std::string& failure)> onDone) override {
    if (IsRecordingLost) return;
    ReplaceFile(VideoFile, Content);
    PostToMainThread([onDone = std::move(onDone)] { onDone(""); });
  }
};

class CaptureDayTest : public CaptureRig {
 protected:
  void RunDay(std::uint64_t seed) {
    Random = Dice(seed);
    _dayName = Format("day {0}", static_cast<int>(seed));
    _uniqueTextCount = 0;
    _sentObjects.clear();
    _sentTexts.clear();
    _recordedContents.clear();
    _earlierObjectCount = SuccessfulPostCount("/placemarks?", "");
    _earlierRequestCount = Server.Requests().size();
    Rig.reset();
    std::filesystem::remove_all(PhoneFolder.Path);
    std::filesystem::create_directory(PhoneFolder.Path);
    RestartWithRecorder(SignInLink("demo"));
    for (int i = 0; i < 10 && !HasFailure(); ++i) DoRandomTask();
    if (HasFailure()) return;
    ClearServerFaults();
    UploadRemainingVideos();
    CheckObjects();
    for (const auto& [text, path] : _sentTexts) EXPECT_EQ(SuccessfulPostCount(path, text), 1) << text;
    CheckVideos();
  }

 private:
  struct SentObject {
    std::vector<std::string> SentSerials;  // the newest is the last
    bool IsNewestSerialSaved = true;       // false: the server may have an older one instead
    bool IsDeleted = false;
    std::string Id;  // on the server; empty if it is unknown, or if the object was deleted
  };

  std::string NewUniqueText() { return Format("{0} no. {1};", _dayName, ++_uniqueTextCount); }

  void RestartWithRecorder(const std::string& link = {}) {
    Restart(link);
    CurrentPhone().VideoRecorder = _recorder;
  }

  // Returns the number of successful POST requests with these texts in path and body. Includes requests whose response
  // was lost.
  int SuccessfulPostCount(std::string_view path, std::string_view text) const {
    const auto requests = Server.Requests();
    return static_cast<int>(std::ranges::count_if(requests, [&](const DemoServer::Request& request) {
      return request.Method == "POST" && request.Status == 200 && request.Target.find(path) != std::string::npos &&
             request.Body.find(text) != std::string::npos;
    }));
  }

  // Sends a form until it closes, at most 12 times. Also stops if isRecordFound() is true after an unknown outcome,
  // because the user sees that the record was saved.
  void SendUntilSaved(const std::string& path, const std::function<void()>& send,
                      const std::function<bool()>& isFormOpen, const std::function<bool()>& isFormClosed,
                      const std::function<bool()>& isRecordFound) {
    for (int attempt = 0; attempt < 12 && !HasFailure(); ++attempt) {
      attempt < 6 ? InjectRandomFault(path) : ClearServerFaults();
      ClearShownToasts();
      send();
      Rig->RunFrames(2, FRAME_SECONDS);
      ASSERT_TRUE(WaitUntil([&] { return isFormClosed() || isFormOpen(); })) << path;
      Wait(1);  // until a toast reports the outcome
      if (isFormClosed()) return;
      if (!IsRequestOutcomeUnknown()) continue;
      if (Random.TossCoin()) Wait(RandomBelow(20));
      if (isFormClosed() || WaitUntil([&] { return isFormClosed() || isRecordFound(); }, 70)) return;
    }
  }

  void DoRandomTask() {
    switch (RandomBelow(12)) {
      case 0:
      case 1: return CreateObject();
      case 2: return EditOrDeleteObject();
      case 3: return CreateTag();
      case 4: return CreateNote();
      case 5: return RecordVideo();
      case 6: return ChangeUserDuringUploads();
      case 7:
      case 8: return EditPipe();
      case 9:
      case 10: return CreatePipe();
      default: return UploadVideos();
    }
  }

  // ---- objects ----

  // Returns the ids of all objects in the scene that were created by users. The demo's own objects have other ids.
  static std::set<std::string> CreatedObjectIds() {
    std::set<std::string> ids;
    for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks()) {
      const std::string& id = placemark->PlacemarkViewModel->Id;
      if (id.find("-new-") != std::string::npos) ids.insert(id);
    }
    return ids;
  }
  static void EnterSerial(const PlacemarkCreationMenuController& form, const std::string& serial) {
    form.Attributes->FieldsContainer->FindChild("Serial")->GetInChildren<InputField>(true)->SetText(serial);
  }

  static DataCollectionMenuController* FindCreationMenu() { return FindComponent<DataCollectionMenuController>(); }
  void OpenTemplateForm(const std::string& templateName) {
    TriggerEventAndWait(Event::DataCollectionRequested, State::DataCollection);
    ASSERT_TRUE(WaitUntil([] { return FindCreationMenu() != nullptr; }));
    Wait(1);
    for (const TemplatePtr& objectTemplate : LoadTemplates())
      if (objectTemplate->FeatureLayerName == templateName)
        FindCreationMenu()->TemplateMenu->TemplateSelected.Invoke(objectTemplate, nullptr);
    Wait(0.5);
  }
  void CreateObject() {
    OpenTemplateForm("Hydrant");
    SendObject();
  }
  void SendObject() {
    const std::set<std::string> objectIdsBefore = CreatedObjectIds();
    SentObject object;
    const auto enterSerialAndSend = [&] {
      if (object.SentSerials.empty() || Random.TossCoin()) object.SentSerials.push_back(NewUniqueText());
      EnterSerial(*FindCreationMenu()->PlacementScreen, object.SentSerials.back());
      PressDoneAndConfirm(*FindCreationMenu()->PlacementScreen);
    };
    SendUntilSaved(
        "/placemarks?", enterSerialAndSend,
        [] { return FindCreationMenu() && FindCreationMenu()->PlacementScreen->Object().IsActive(); },
        [&] { return MainScene->CurrentState() == State::Scene; },
        [&] { return CreatedObjectIds().size() > objectIdsBefore.size(); });
    // Sometimes, the user does not notice that the object was saved, and sends the form again.
    if (FindCreationMenu() && CreatedObjectIds().size() > objectIdsBefore.size() && Random.TossCoin()) {
      PressDoneAndConfirm(*FindCreationMenu()->PlacementScreen);
      ASSERT_TRUE(WaitUntil([&] { return MainScene->CurrentState() == State::Scene; }));
    }
    object.IsNewestSerialSaved = MainScene->CurrentState() == State::Scene;
    for (const std::string& id : CreatedObjectIds())
      if (!objectIdsBefore.contains(id)) object.Id = id;
    _sentObjects.push_back(object);
    if (!object.IsNewestSerialSaved) TriggerEventAndWait(Event::CloseDataCollectionRequested, State::Scene);
  }
  std::vector<TemplatePtr> LoadTemplates() {
    const auto loadingTask = AsTask(SingletonOf<TemplatesCacheProvider>().GetTemplatesForCompany("acme", "north"));
    RunCoroutine(loadingTask, *MainScene);
    EXPECT_TRUE(WaitUntil([&] { return loadingTask.IsCompleted(); }));
    return loadingTask.Result();
  }

  static MobileInfocardController* FindInfoCard() { return FindComponent<MobileInfocardController>(); }
  void OpenInfoCard(const PlacemarkRefPtr& placemark) {
    SingletonOf<IPlacemarkSelector>().SelectPlacemark(placemark);
    ASSERT_TRUE(WaitUntil([] { return FindInfoCard() != nullptr; }));
    Wait(2);
  }
  void OpenEditForm() {
    const auto isFormOpen = [] {
      return FindInfoCard()->CurrentState() == MobileInfocardController::State::Adjustment;
    };
    for (int attempt = 0; attempt < 4 && !isFormOpen(); ++attempt) {  // an attempt may time out on a busy machine
      FindInfoCard()->RecordSheet->EditButton->Click();
      WaitUntil(isFormOpen, 70);
    }
    ASSERT_TRUE(isFormOpen());
  }

  void EditOrDeleteObject() {
    const auto object = std::ranges::find_if(_sentObjects, [](const SentObject& candidate) {
      return !candidate.Id.empty() && CreatedObjectIds().contains(candidate.Id);
    });
    if (object == _sentObjects.end()) return;
    for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->Id == object->Id) {
        OpenInfoCard(placemark);
        break;
      }
    if (RandomBelow(4) == 0) return DeleteObject(*object);
    OpenEditForm();
    bool isFirstAttempt = true;
    const auto sendNewSerial = [&] {
      if (!std::exchange(isFirstAttempt, false) && Random.TossCoin()) {  // reopens the form before this attempt
        PressAndConfirm(*FindInfoCard()->CancelButton, *FindInfoCard()->PlacementScreen);
        Wait(RandomBelow(5));
        if (!FindInfoCard()) return;
        OpenEditForm();
      }
      object->SentSerials.push_back(NewUniqueText());
      EnterSerial(*FindInfoCard()->PlacementScreen, object->SentSerials.back());
      PressDoneAndConfirm(*FindInfoCard()->PlacementScreen);
    };
    SendUntilSaved(
        "/attributes?", sendNewSerial,
        [] { return FindInfoCard() && FindInfoCard()->PlacementScreen->Object().IsActive(); },
        [] { return !FindInfoCard(); }, [] { return false; });
    object->IsNewestSerialSaved = !FindInfoCard();
    if (FindInfoCard()) SingletonOf<IPlacemarkSelector>().DeselectPlacemark();
    Wait(1);
  }

  void DeleteObject(SentObject& object) {
    SendUntilSaved(
        "/deletions", [] { FindInfoCard()->DeletePlacemark(); },
        [] { return FindInfoCard() && FindInfoCard()->RecordSheet->Object().IsActive(); },
        [] { return !FindInfoCard(); }, [] { return false; });
    ASSERT_FALSE(FindInfoCard());
    object.IsDeleted = true;
    object.Id.clear();
    Wait(1);
  }

  // Returns the serial numbers of all objects that were created on this day and still exist on the server.
  std::vector<std::string> LoadSavedSerials() {
    std::vector<std::string> serials;
    const CompaniesApiClient client(Server.Url(), SessionProperties());
    for (int objectNumber = _earlierObjectCount + 1; objectNumber <= SuccessfulPostCount("/placemarks?", "");
         ++objectNumber) {
      const auto loadingTask =
          AsTask(client.GetPlacemark("acme", "north", "water", Format("water-new-{0}", objectNumber)));
      RunCoroutine(loadingTask, *MainScene);
      EXPECT_TRUE(WaitUntil([&] { return loadingTask.IsCompleted(); }));
      if (loadingTask.IsFaulted()) continue;  // the object was deleted
      serials.push_back(FindByKey(loadingTask.Result()->DynamicProperties, "Serial")->value_or(""));
    }
    return serials;
  }
  void CheckObjects() {
    const std::vector<std::string> savedSerials = LoadSavedSerials();
    for (const SentObject& object : _sentObjects) {
      std::vector<std::string> foundSerials;
      for (const std::string& serial : savedSerials)
        if (std::ranges::count(object.SentSerials, serial) > 0) foundSerials.push_back(serial);
      ASSERT_EQ(foundSerials.size(), object.IsDeleted ? 0u : 1u) << object.SentSerials.front();
      EXPECT_TRUE(object.IsDeleted || !object.IsNewestSerialSaved || foundSerials.front() == object.SentSerials.back())
          << foundSerials.front();
    }
  }

  // ---- existing pipes ----

  using Vertices = std::vector<Vector2>;  // metres east and north of the site's origin

  Vector2 ToSitePosition(double latitude, double longitude) const {
    const GeoCoordinate& siteOrigin = Phone->Walk->SiteOrigin();
    const Enu position = GpsUtils::GeodeticToEnu(latitude, longitude, siteOrigin.Altitude, siteOrigin.Latitude,
                                                 siteOrigin.Longitude, siteOrigin.Altitude);
    return {position.East, position.North};
  }
  // Returns the vertices that the server has for this pipe or other line. Returns none if the placemark is not a line.
  Vertices LoadSavedVertices(const PlacemarkBaseDataViewModel& placemark) {
    const auto reply =
        Server.SendColleagueRequest("GET", Format("/api/companies/acme/teams/north/datasources/{0}/placemarks/{1}",
                                                  placemark.DataSourceSlug, placemark.Id));
    const auto record = FromJson<PlacemarkFullDataViewModel>(reply.Body);
    if (record.ObjectType != ObjectType::Line) return {};
    Vertices vertices;
    for (const PointGeometry& point : PointsOf(record.Geometry))
      vertices.push_back(ToSitePosition(point.Latitude, point.Longitude));
    return vertices;
  }
  Vector2 TrueUserPosition() const {
    const Vector3 phonePosition = Phone->Walk->CurrentPose().Position;
    return {phonePosition.x, phonePosition.z};
  }
  // Returns the user's position as computed by the application.
  Vector2 ComputedUserPosition() const {
    const GeoCoordinate location = SingletonOf<UserLocationManager>().GetUserLocation();
    return ToSitePosition(location.Latitude, location.Longitude);
  }
  bool IsNearUser(const Vector2& position) const { return glm::distance(position, TrueUserPosition()) < 18; }
  // Returns a random pipe or other line that has a vertex near the user, or null.
  PlacemarkRefPtr RandomPipeNearUser() {
    std::vector<PlacemarkRefPtr> linePlacemarks = SingletonOf<PlacemarksManager>().GetAllPlacemasks();
    std::erase_if(linePlacemarks,
                  [](const auto& placemark) { return placemark->PlacemarkViewModel->ObjectType != ObjectType::Line; });
    for (int attempt = 0; attempt < 50 && !linePlacemarks.empty(); ++attempt) {
      const PlacemarkRefPtr& linePlacemark = Random.OneOf(linePlacemarks);
      for (const Vector2& vertex : LoadSavedVertices(*linePlacemark->PlacemarkViewModel))
        if (IsNearUser(vertex)) return linePlacemark;
    }
    return nullptr;
  }

  // Returns the length that a new vertex at this index adds to the pipe.
  static float AddedLength(const Vertices& pipe, std::size_t index, const Vector2& vertex) {
    if (index == 0) return glm::distance(vertex, pipe.front());
    if (index == pipe.size()) return glm::distance(vertex, pipe.back());
    const Vector2 &previousVertex = pipe[index - 1], &nextVertex = pipe[index];
    return glm::distance(previousVertex, vertex) + glm::distance(vertex, nextVertex) -
           glm::distance(previousVertex, nextVertex);
  }
  // True if the application certainly inserts a new vertex at this index, because the vertex would make the pipe
  // clearly longer at any other index.
  static bool IsBestInsertionIndex(const Vertices& pipe, std::size_t index, const Vector2& vertex) {
    constexpr float MIN_LENGTH_DIFFERENCE = 1;  // metres
    for (std::size_t otherIndex = 0; otherIndex <= pipe.size(); ++otherIndex)
      if (otherIndex != index &&
          AddedLength(pipe, otherIndex, vertex) < AddedLength(pipe, index, vertex) + MIN_LENGTH_DIFFERENCE)
        return false;
    return true;
  }
  // True if the position is far from all vertices. Ignores the vertex with this index.
  static bool IsFarFromOtherVertices(const Vertices& pipe, std::size_t index, const Vector2& position) {
    constexpr float MIN_VERTEX_DISTANCE = 5;  // metres
    for (std::size_t otherIndex = 0; otherIndex < pipe.size(); ++otherIndex)
      if (otherIndex != index && glm::distance(pipe[otherIndex], position) < MIN_VERTEX_DISTANCE) return false;
    return true;
  }
  Vector2 RandomOffset(double minMetres, double maxMetres) {
    const double angle = Random.Between(0, 2 * std::numbers::pi), metres = Random.Between(minMetres, maxMetres);
    return {metres * std::cos(angle), metres * std::sin(angle)};
  }

  // Moves the user to the target at 3 m/s.
  void WalkTo(const Vector2& target) {
    constexpr float METRES_PER_FRAME = 0.3f;
    TruePose pose = Phone->Walk->CurrentPose();
    pose.PitchDegrees = 40;
    for (float remainingDistance = glm::distance(target, TrueUserPosition()); remainingDistance > 0;
         remainingDistance = glm::distance(target, TrueUserPosition())) {
      const Vector2 vectorToTarget = target - TrueUserPosition(),
                    nextPosition = remainingDistance > METRES_PER_FRAME
                                       ? TrueUserPosition() + vectorToTarget * (METRES_PER_FRAME / remainingDistance)
                                       : target;
      pose.HeadingDegrees = glm::degrees(std::atan2(vectorToTarget.x, vectorToTarget.y));
      pose.Position.x = nextPosition.x;
      pose.Position.z = nextPosition.y;
      Phone->Walk->PlacePhone(pose);
      Rig->RunFrames(1, FRAME_SECONDS);
    }
  }

  static SceneObject& VertexMarkerContainer() { return *FindComponent<TemplateLineRenderer>()->PointsContainer; }
  // Turns the camera to the vertex and taps it.
  void TapVertex(std::size_t index) {
    const Vector3 markerPosition = VertexMarkerContainer().Children().at(index)->Position();
    const Vector3 directionToVertex =
        TrueSceneTransform(*Phone->Walk).ToStreetVector(markerPosition - MainCamera().Position());
    TruePose pose = Phone->Walk->CurrentPose();
    pose.HeadingDegrees = glm::degrees(std::atan2(directionToVertex.x, directionToVertex.z));
    pose.PitchDegrees =
        glm::degrees(std::atan2(-directionToVertex.y, std::hypot(directionToVertex.x, directionToVertex.z)));
    Phone->Walk->PlacePhone(pose);
    Rig->RunFrames(3, FRAME_SECONDS);
    const Vector2 markerPixel(Camera::Main()->WorldToScreen(VertexMarkerContainer().Children().at(index)->Position()));
    for (const TouchPhase touchPhase : {TouchPhase::Began, TouchPhase::Ended}) {
      Phone->Touches->AddTouch(0, touchPhase, markerPixel);
      Rig->RunFrames(1, FRAME_SECONDS);
    }
  }
  // Returns the form that is open, for a new or an existing object.
  static PlacemarkCreationMenuController& PlacementScreen() {
    return FindInfoCard() ? *FindInfoCard()->PlacementScreen : *FindCreationMenu()->PlacementScreen;
  }
  enum class VertexEdit : std::uint8_t { Add, Move, Delete };  // in the order of their buttons
  // Presses the button that adds, moves or deletes a vertex. Returns true if the pipe has changed.
  static bool PressVertexButton(VertexEdit edit) {
    const auto& placementScreen = PlacementScreen();
    const std::vector<Vector3> positionsBefore = VertexMarkerPositions();
    if (edit != VertexEdit::Add && !placementScreen.Menu->ButtonsContainer->IsActive())
      placementScreen.Menu->OpenButton->Click();
    PressAndConfirm(*placementScreen.VertexButtons[static_cast<std::size_t>(edit)], placementScreen);
    return VertexMarkerPositions() != positionsBefore;
  }
  // Walks to this position, then presses the button that moves or deletes the vertex. If that changes nothing, taps the
  // vertex and presses the button again. isVertexTappedFirst: also taps the vertex before the walk.
  void EditVertex(VertexEdit edit, std::size_t index, const Vector2& userPosition, bool isVertexTappedFirst) {
    if (isVertexTappedFirst) TapVertex(index);
    WalkTo(userPosition);
    if (PressVertexButton(edit)) return;
    TapVertex(index);
    EXPECT_TRUE(PressVertexButton(edit)) << "after a tap on the vertex";
  }
  // Taps the receiver's button, which moves the placement pointer to the user. Or taps the aim button, so that the
  // placement pointer follows the camera for up to 2 s.
  void MovePlacementPointer() {
    const auto& placementScreen = *FindInfoCard()->PlacementScreen;
    if (Random.TossCoin()) return placementScreen.GnssButton->Click();
    for (int i = 0; i < 2; ++i) {
      placementScreen.AimButton->OnClickButtons();
      Wait(Random.Between(0, 2));
    }
  }

  // Adds, moves or deletes a random vertex of the pipe, and changes expectedVertices in the same way. Returns a
  // description of the edit, or an empty string if it was not possible. isNewVertexSelected: the vertex that was added
  // last is still selected.
  std::string EditRandomVertex(Vertices& expectedVertices, bool isNewVertexSelected) {
    const int vertexCount = static_cast<int>(expectedVertices.size());
    const auto vertexEdit =
        Random.OneOf<VertexEdit>({VertexEdit::Add, VertexEdit::Add, VertexEdit::Move, VertexEdit::Delete});
    const auto vertexIndex =
        static_cast<std::size_t>(RandomBelow(vertexEdit == VertexEdit::Add ? vertexCount + 1 : vertexCount));
    const auto vertex = expectedVertices.begin() + static_cast<std::ptrdiff_t>(vertexIndex);
    if (vertexEdit == VertexEdit::Add) {
      const bool isAtPipeEnd = vertexIndex == 0 || vertex == expectedVertices.end();
      const Vector2 targetPosition =
          isAtPipeEnd ? (vertexIndex == 0 ? expectedVertices.front() : expectedVertices.back()) + RandomOffset(5, 8)
                      : glm::mix(*(vertex - 1), *vertex, static_cast<float>(Random.Between(0, 1))) + RandomOffset(0, 3);
      if (!IsNearUser(targetPosition) ||
          !IsFarFromOtherVertices(expectedVertices, expectedVertices.size(), targetPosition))
        return "";
      if (glm::distance(targetPosition, TrueUserPosition()) > 2 && RandomBelow(3) == 0) MovePlacementPointer();
      WalkTo(targetPosition);
      if (!IsBestInsertionIndex(expectedVertices, vertexIndex, ComputedUserPosition())) return "";
      PressVertexButton(vertexEdit);
      expectedVertices.insert(vertex, ComputedUserPosition());
      return Format("added {0}", vertexIndex);
    }
    const bool isVertexTappedFirst = (isNewVertexSelected && vertexEdit == VertexEdit::Move) || Random.TossCoin();
    const Vector2 targetPosition =
        *vertex + (vertexEdit == VertexEdit::Move ? RandomOffset(0.5, 4) : RandomOffset(0, 1));
    if (!IsNearUser(*vertex) || !IsFarFromOtherVertices(expectedVertices, vertexIndex, targetPosition)) return "";
    if (vertexEdit == VertexEdit::Delete && vertexCount < 3) return "";
    EditVertex(vertexEdit, vertexIndex, targetPosition, isVertexTappedFirst);
    if (vertexEdit == VertexEdit::Move)
      *vertex = ComputedUserPosition();
    else
      expectedVertices.erase(vertex);
    return Format("{0} {1}, {2}", vertexEdit == VertexEdit::Move ? "moved" : "deleted", vertexIndex,
                  isVertexTappedFirst ? "tapped" : "not tapped");
  }

  void ExpectSavedVertices(const PlacemarkBaseDataViewModel& pipe, const Vertices& expectedVertices,
                           const std::string& editLog) {
    constexpr float MAX_POSITION_ERROR = 0.1f;  // metres
    const Vertices savedVertices = LoadSavedVertices(pipe);
    ASSERT_EQ(savedVertices.size(), expectedVertices.size()) << editLog;
    for (std::size_t i = 0; i < expectedVertices.size(); ++i)
      EXPECT_LT(glm::distance(savedVertices[i], expectedVertices[i]), MAX_POSITION_ERROR)
          << editLog << ": vertex " << i;
  }

  void EditPipe() {
    const PlacemarkRefPtr placemark = RandomPipeNearUser();
    if (!placemark) return;
    const PlacemarkPtr pipe = placemark->PlacemarkViewModel;
    const Vector2 userStartPosition = TrueUserPosition();
    OpenInfoCard(placemark);
    OpenEditForm();
    Vertices expectedVertices = LoadSavedVertices(*pipe);
    std::string editLog = pipe->Title, lastEditDescription;
    for (int remainingEditCount = 1 + RandomBelow(3); remainingEditCount > 0 && !HasFailure();) {
      const std::string editDescription = EditRandomVertex(expectedVertices, lastEditDescription.starts_with("added"));
      if (editDescription.empty()) continue;
      lastEditDescription = editDescription;
      editLog += "; " + editDescription;
      --remainingEditCount;
    }
    SendUntilSaved(
        "/position", [] { PressDoneAndConfirm(*FindInfoCard()->PlacementScreen); },
        [] { return FindInfoCard() && FindInfoCard()->PlacementScreen->Object().IsActive(); },
        [] { return !FindInfoCard(); }, [] { return false; });
    ASSERT_FALSE(FindInfoCard()) << editLog;
    ExpectSavedVertices(*pipe, expectedVertices, editLog);
    WalkTo(userStartPosition);  // back to the objects that the test has created
  }

  // ---- new pipes ----

  // True if the application certainly adds a new vertex in this position at the end of the pipe.
  static bool WouldBeLastVertex(const Vertices& pipe, const Vector2& position) {
    return pipe.size() < 2 || IsBestInsertionIndex(pipe, pipe.size(), position);
  }
  // Points the camera at the target on the ground, without walking.
  void AimAt(const Vector2& target) {
    TruePose pose = Phone->Walk->CurrentPose();
    const Vector2 vectorToTarget = target - TrueUserPosition();
    pose.HeadingDegrees = glm::degrees(std::atan2(vectorToTarget.x, vectorToTarget.y));
    pose.PitchDegrees = glm::degrees(std::atan2(pose.Position.y, glm::length(vectorToTarget)));
    Phone->Walk->PlacePhone(pose);
    Wait(2);
  }
  // Adds a vertex in the wrong position. Then moves it, or removes it by "Undo" or "Delete" and adds it in the right
  // position.
  void AddAndCorrectVertex(std::size_t index, const Vector2& wrongPosition, const Vector2& correctPosition) {
    WalkTo(wrongPosition);
    PressVertexButton(VertexEdit::Add);
    const int correctionMethod = RandomBelow(3);
    if (correctionMethod == 2) return EditVertex(VertexEdit::Move, index, correctPosition, false);
    correctionMethod == 0 ? PlacementScreen().UndoRedo->UndoButton->Click()
                          : void(PressVertexButton(VertexEdit::Delete));
    WalkTo(correctPosition);
    EXPECT_TRUE(PressVertexButton(VertexEdit::Add)) << correctionMethod;
  }
  // Adds the next vertex of a new pipe. Returns the position that must be saved for this vertex.
  Vector2 AddVertex(const Vertices& pipe, const Vector2& vertexPosition, std::string& editLog) {
    const int inputMethod = RandomBelow(6);
    if (inputMethod == 0 && !pipe.empty()) {  // the user aims at the position from 3 m away
      WalkTo(vertexPosition - glm::normalize(vertexPosition - TrueUserPosition()) * 3.0f);
      PlacementScreen().AimButton->OnClickButtons();
      AimAt(vertexPosition);
      PressVertexButton(VertexEdit::Add);
      editLog += "; added a vertex by aiming";
      const Vector3 pointerPosition = FindComponent<TemplatePointer>()->Position();
      PlacementScreen().AimButton->OnClickButtons();
      const GeoCoordinate coordinate = DataCollectionUtils::GetCoordinates(pointerPosition);
      const Vector2 addedVertex = ToSitePosition(coordinate.Latitude, coordinate.Longitude);
      // The placement pointer has the position error of the scene, because the pointer is placed in the scene.
      const Vector2 aimedPosition = ComputedUserPosition() + vertexPosition - TrueUserPosition();
      EXPECT_LT(glm::distance(addedVertex, aimedPosition), 0.5f) << editLog;
      return addedVertex;
    }
    const Vector2 wrongPosition =
        glm::mix(TrueUserPosition(), vertexPosition, static_cast<float>(Random.Between(0.6, 0.8)));
    if (inputMethod == 1 && WouldBeLastVertex(pipe, wrongPosition)) {
      AddAndCorrectVertex(pipe.size(), wrongPosition, vertexPosition);
      editLog += "; added and corrected a vertex";
    } else {
      WalkTo(vertexPosition);
      PressVertexButton(VertexEdit::Add);
      editLog += "; added a vertex";
    }
    return ComputedUserPosition();
  }
  void CreatePipe() {
    const Vector2 userStartPosition = TrueUserPosition();
    OpenTemplateForm("Service pipe");
    Vertices expectedVertices;
    std::string editLog = "a new pipe";
    const std::size_t vertexCount = 2 + static_cast<std::size_t>(RandomBelow(4));
    for (int attempt = 0; attempt < 200 && expectedVertices.size() < vertexCount && !HasFailure(); ++attempt) {
      const Vector2 vertexPosition =
          (expectedVertices.empty() ? userStartPosition : expectedVertices.back()) + RandomOffset(4, 8);
      if (!IsFarFromOtherVertices(expectedVertices, expectedVertices.size(), vertexPosition) ||
          !WouldBeLastVertex(expectedVertices, vertexPosition))
        continue;
      expectedVertices.push_back(AddVertex(expectedVertices, vertexPosition, editLog));
      if (expectedVertices.size() < 3 || RandomBelow(3) > 0) continue;
      const auto movedVertexIndex = static_cast<std::size_t>(RandomBelow(static_cast<int>(expectedVertices.size())));
      const Vector2 targetPosition = expectedVertices[movedVertexIndex] + RandomOffset(0.5, 2);
      if (!IsFarFromOtherVertices(expectedVertices, movedVertexIndex, targetPosition)) continue;
      EditVertex(VertexEdit::Move, movedVertexIndex, targetPosition, Random.TossCoin());
      expectedVertices[movedVertexIndex] = ComputedUserPosition();
      editLog += Format("; moved {0}", static_cast<int>(movedVertexIndex));
    }
    SendObject();
    for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->Id == _sentObjects.back().Id) {
        ExpectSavedVertices(*placemark->PlacemarkViewModel, expectedVertices, editLog);
        break;
      }
    WalkTo(userStartPosition);
  }

  // ---- tags and notes ----

  void CreateTag() {
    MainScene->TriggerEvent(Event::TagCreationRequested);
    const auto findTagScreen = [] { return FindComponent<TagCreationController>(); };
    ASSERT_TRUE(WaitUntil([&] { return findTagScreen() != nullptr; }));
    Wait(1);
    findTagScreen()->PositionTranslationScreen->NextButton->Click();
    const auto isTextFormOpen = [&] {
      return findTagScreen() && findTagScreen()->CurrentState() == TagCreationState::ContentEditing;
    };
    ASSERT_TRUE(WaitUntil(isTextFormOpen));
    const std::string tagText = NewUniqueText();
    findTagScreen()->Content->TextNoteInputField->SetText(tagText);
    SendUntilSaved(
        "/teams/north/tags", [&] { findTagScreen()->Content->SubmitButton->Click(); }, isTextFormOpen,
        [&] { return !findTagScreen(); },
        [&] {
          return std::ranges::any_of(FindComponents<TagPreviewController>(), [&](auto* preview) {
            return preview->TagModel && preview->TagModel->Comment == tagText;
          });
        });
    _sentTexts.emplace_back(tagText, "/teams/north/tags");
    if (!findTagScreen()) return;
    MainScene->TriggerEvent(Event::CloseTagCreationRequested);
    ASSERT_TRUE(WaitUntil([&] { return !findTagScreen(); }));
  }

  void CreateNote() {
    TriggerEventAndWait(Event::ReportRequested, State::Reporting);
    const auto findNoteScreen = [] { return FindComponent<ReportCreationController>(); };
    const auto hasNoteState = [&](ReportState state) {
      return [=] { return findNoteScreen() && findNoteScreen()->State() == state; };
    };
    const auto isCameraOpen = [&] { return findNoteScreen() && findNoteScreen()->CapturingScreen->IsActive(); };
    ASSERT_TRUE(WaitUntil(isCameraOpen));
    findNoteScreen()->MakePhotoButtonPressed();
    ASSERT_TRUE(WaitUntil(hasNoteState(ReportState::ReportEditing)));
    if (Random.TossCoin()) {  // starts to take another photo and cancels that, so the first photo stays
      findNoteScreen()->RetakePhotoRequested();
      ASSERT_TRUE(WaitUntil(isCameraOpen));
      findNoteScreen()->CancelButtonPressed();
      ASSERT_TRUE(WaitUntil(hasNoteState(ReportState::ReportEditing)));
    }
    const std::string noteText = NewUniqueText();
    findNoteScreen()->CommentScreen->TextNoteInputField->SetText(noteText);
    if (RandomBelow(4) == 0) {  // a phone call interrupts the user
      Engine::Current().NotifyPause(true);
      Wait(60);
      Engine::Current().NotifyPause(false);
    }
    SendUntilSaved(
        "/api/reports", [&] { findNoteScreen()->SubmitButtonPressed(); }, hasNoteState(ReportState::ReportEditing),
        [&] { return MainScene->CurrentState() == State::Scene; },
        // After an unknown outcome, the user asks the office if the note was saved.
        [&] { return SuccessfulPostCount("/api/reports", noteText) > 0; });
    _sentTexts.emplace_back(noteText, "/api/reports");
    if (MainScene->CurrentState() == State::Reporting) TriggerEventAndWait(Event::ExitReport, State::Scene);
  }

  // ---- videos ----

  static IRealityCapturesUploadHistory& UploadHistory() {
    return *SingletonOf<RealityCaptureScreens>().UploadHistory();
  }

  void RecordVideo() {
    TriggerEventAndWait(Event::RealityCaptureRequested, State::RealityCapture);
    const auto findCaptureMenu = [] { return FindComponent<RealityCaptureMenuController>(); };
    const auto hasCaptureState = [&](RealityCaptureState state) {
      return [=] { return findCaptureMenu() && findCaptureMenu()->State() == state; };
    };
    ASSERT_TRUE(WaitUntil(hasCaptureState(RealityCaptureState::StartScreen)));
    Wait(0.5);
    _recorder->Content = NewUniqueText();
    _recorder->IsRecordingLost = false;
    findCaptureMenu()->StartVideoRecord();
    ASSERT_TRUE(WaitUntil(hasCaptureState(RealityCaptureState::RecordVideo)));
    Wait(0.5);
    const int recordingEndKind = RandomBelow(5);
    if (recordingEndKind < 2) {  // a phone call, after which the system ends the application
      _recorder->IsRecordingLost = recordingEndKind == 0;
      Engine::Current().NotifyPause(true);
      if (recordingEndKind == 1) _recordedContents.push_back(_recorder->Content);
      ClearShownToasts();
      RestartWithRecorder();
      Wait(3);
      EXPECT_EQ(WasToastShown("RealityCapture/recording_lost"), recordingEndKind == 0);
      return;
    }
    _recordedContents.push_back(_recorder->Content);
    // Simulates a full disk: the history cannot be saved, because a folder has the name of its temporary file.
    const std::filesystem::path temporaryHistoryFile = PhoneFolder.Path / "videos_history.json.new";
    if (recordingEndKind == 2) {
      std::filesystem::create_directory(temporaryHistoryFile);
      ReplaceFile(temporaryHistoryFile / "x", "x");
    }
    findCaptureMenu()->StopVideoRecord();
    Wait(RandomBelow(20));
    if (recordingEndKind == 2) {  // the disk has space again
      std::filesystem::remove_all(temporaryHistoryFile);
      Wait(6);
    }
    if (Random.TossCoin()) return RestartWithRecorder();
    findCaptureMenu()->CloseMenu();
    ASSERT_TRUE(WaitUntil([&] { return MainScene->CurrentState() == State::Scene; }));
  }

  static void StartAllUploads() {
    for (const CapturePtr& video : UploadHistory().GetHistory())
      if (!video->MayBeOnServer && video->UploadingState != UploadingState::Queued)
        UploadHistory().StartVideoUploading(video);
  }
  void UploadVideos() {
    InjectRandomFault(Random.TossCoin() ? "/api/media/Quorv" : "reality-captures");
    StartAllUploads();
    Wait(Random.Between(0, 3));
    const int interruptionKind = RandomBelow(4);
    if (interruptionKind == 0) return RestartWithRecorder();
    if (interruptionKind == 1) {
      Phone->DeepLinks->LinkReceived.Invoke(SignInLink("demo"));
      Wait(10);
      ASSERT_TRUE(WaitUntil([&] { return MainScene->CurrentState() == State::Scene && IsSceneLoaded(); }));
    }
    Wait(RandomBelow(60));
  }

  // Another user signs in while videos are uploaded. When the first user is back, the uploads must continue without
  // further input. Afterwards, the history may only contain videos whose upload has an unknown outcome.
  void ChangeUserDuringUploads() {
    ClearServerFaults();
    StartAllUploads();
    Wait(Random.Between(0, 1));
    const auto isTeamActive = [&](const char* team) {
      return [this, team] {
        return ExecutionContext::Instance().ActiveCompany()->TeamSlug == team && MainScene->Allows(Activity::Leaving);
      };
    };
    if (Random.TossCoin()) TriggerEventAndWait(Event::SignOutRequested, State::Authentication);
    Phone->DeepLinks->LinkReceived.Invoke(SignInLink("field"));
    ASSERT_TRUE(WaitUntil(isTeamActive("field")));
    Wait(RandomBelow(20));
    Phone->DeepLinks->LinkReceived.Invoke(SignInLink("demo"));
    ASSERT_TRUE(WaitUntil(isTeamActive("north")));
    EXPECT_TRUE(WaitUntil([] {
      return std::ranges::all_of(UploadHistory().GetHistory(),
                                 [](const CapturePtr& video) { return video->MayBeOnServer; });
    }));
    RestartWithRecorder();
  }

  bool IsVideoOnServer(const std::string& fileName) const {
    return SuccessfulPostCount("reality-captures", fileName) > 0;
  }

  // Uploads all videos that are still on the phone. If the outcome of an earlier upload is unknown, the user first asks
  // the office, and removes the video from the phone if it was saved.
  void UploadRemainingVideos() {
    for (int i = 0; i < 5 && UploadHistory().RealityCapturesCount() > 0; ++i) {
      for (const CapturePtr& video : UploadHistory().GetHistory()) {
        if (video->UploadingState == UploadingState::Queued || video->UploadingState == UploadingState::InProgress)
          continue;
        const bool isVideoSaved = video->MayBeOnServer && IsVideoOnServer(video->FileName());
        isVideoSaved ? UploadHistory().RemoveVideoFromHistory(video) : UploadHistory().StartVideoUploading(video);
      }
      WaitUntil([] { return UploadHistory().RealityCapturesCount() == 0; }, 60);
    }
    EXPECT_EQ(UploadHistory().RealityCapturesCount(), 0);
  }

  std::string Download(const std::string& url) {
    const auto httpCall = SendHttp({.Url = url});
    EXPECT_TRUE(WaitUntil([&] { return httpCall->IsDone(); }));
    return httpCall->Response().Body;
  }
  void CheckVideos() {
    std::vector<std::string> uploadedContents;
    for (const DemoServer::Request& request : Server.Requests() | std::views::drop(_earlierRequestCount)) {
      if (request.Target.find("reality-captures") == std::string::npos || request.Status != 200) continue;
      const JsonDocument body(request.Body);
      uploadedContents.push_back(Download(PercentDecode(std::string(body.Root().RequiredMember("FileUrl").AsText()))));
    }
    std::ranges::sort(uploadedContents);
    std::ranges::sort(_recordedContents);
    EXPECT_EQ(uploadedContents, _recordedContents);
  }

  const std::shared_ptr<FakeVideoRecorder> _recorder = std::make_shared<FakeVideoRecorder>();
  std::string _dayName;
  int _uniqueTextCount = 0;              // number of serial numbers and other texts of this day
  int _earlierObjectCount = 0;           // objects that were created on earlier days
  std::size_t _earlierRequestCount = 0;  // requests on earlier days
  std::vector<SentObject> _sentObjects;
  std::vector<std::pair<std::string, std::string>> _sentTexts;  // of tags and notes, with the paths of their requests
  std::vector<std::string> _recordedContents;                   // content of all complete recordings
};

TEST_F(CaptureDayTest, SavesEachRecordExactlyOnce) {
  RunForSeeds([this](std::uint64_t seed) { RunDay(seed); });
}

}  // namespace
}  // namespace plom
