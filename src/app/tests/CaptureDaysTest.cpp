// Random days on which the user sends objects, tags, notes and videos from the complete application. Requests fail, the
// phone ends the application, its disk is full, and other users sign in. After an unknown outcome, the user looks or
// asks whether the record was saved. At the end, the server must have each record exactly once.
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
  bool IsInterrupted = false;  // true: writes no file, as if the application had ended too early
  std::filesystem::path File;
  void Start(const std::filesystem::path& file, const VideoFormat&) override { File = file; }
  void AddFrame(const FrameView&, double) override {}
  void AddSamples(const std::vector<float>&, double) override {}
  void Finish(std::function<void(const std::string& failure)> onDone) override {
    if (IsInterrupted) return;
    ReplaceFile(File, Content);
    PostToMainThread([onDone = std::move(onDone)] { onDone(""); });
  }
};

class CaptureDayTest : public CaptureRig {
 protected:
  void RunDay(std::uint64_t seed) {
    Random = Dice(seed);
    _dayName = Format("day {0}", static_cast<int>(seed));
    _nameCount = 0;
    _objects.clear();
    _sentTexts.clear();
    _videos.clear();
    _objectCountBefore = StoredCount("/placemarks?", "");
    _requestCountBefore = Server.Requests().size();
    Rig.reset();
    std::filesystem::remove_all(Folder.Path);
    std::filesystem::create_directory(Folder.Path);
    Begin(Link("demo"));
    for (int i = 0; i < 10 && !HasFailure(); ++i) DoRandomTask();
    if (HasFailure()) return;
    RestoreServices();
    UploadRemainingVideos();
    CheckObjects();
    for (const auto& [text, path] : _sentTexts) EXPECT_EQ(StoredCount(path, text), 1) << text;
    CheckVideos();
  }

 private:
  struct Object {
    std::vector<std::string> SentNames;  // the newest is the last
    bool IsNewestNameSaved = true;       // false: the outcome is unknown
    bool IsDeleted = false;
    std::string Id;  // of its placemark; empty if it is unknown or deleted
  };

  std::string NewName() { return Format("{0} no. {1};", _dayName, ++_nameCount); }

  void Begin(const std::string& link = {}) {
    Restart(link);
    CurrentPhone().VideoRecorder = _recorder;
  }

  // Returns how many POST requests with these texts in path and body were successful, even if their response was lost.
  int StoredCount(std::string_view path, std::string_view text) const {
    const auto requests = Server.Requests();
    return static_cast<int>(std::ranges::count_if(requests, [&](const DemoServer::Request& request) {
      return request.Method == "POST" && request.Status == 200 && request.Target.find(path) != std::string::npos &&
             request.Body.find(text) != std::string::npos;
    }));
  }

  // Sends a form until it closes, at most 12 times. After an unknown outcome, also ends when isFound() is true: the
  // user sees that the record was saved.
  void SendUntilSaved(const std::string& path, const std::function<void()>& send, const std::function<bool()>& isOpen,
                      const std::function<bool()>& isClosed, const std::function<bool()>& isFound) {
    for (int tries = 0; tries < 12 && !HasFailure(); ++tries) {
      tries < 6 ? InjectRandomFault(path) : RestoreServices();
      ClearShownToasts();
      send();
      Rig->RunFrames(2, FRAME_SECONDS);
      ASSERT_TRUE(WaitUntil([&] { return isClosed() || isOpen(); })) << path;
      Wait(1);  // until toasts are visible
      if (isClosed()) return;
      if (!IsOutcomeUnknown()) continue;
      if (Random.Toss()) Wait(RandomBelow(20));
      if (isClosed() || WaitUntil([&] { return isClosed() || isFound(); }, 70)) return;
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

  // Returns the ids of all placemarks in the scene that the test has created.
  static std::set<std::string> CreatedObjectsInScene() {
    std::set<std::string> ids;
    for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks()) {
      const std::string& id = placemark->PlacemarkViewModel->Id;
      if (id.find("-new-") != std::string::npos) ids.insert(id);
    }
    return ids;
  }
  static void EnterName(const PlacemarkCreationMenuController& form, const std::string& name) {
    form.Attributes->FieldsContainer->FindChild("Serial")->GetInChildren<InputField>(true)->SetText(name);
  }

  static DataCollectionMenuController* CreationMenu() { return FindComponent<DataCollectionMenuController>(); }
  void OpenTemplate(const std::string& name) {
    Raise(Event::DataCollectionRequested, State::DataCollection);
    ASSERT_TRUE(WaitUntil([] { return CreationMenu() != nullptr; }));
    Wait(1);
    for (const TemplatePtr& entry : LoadTemplates())
      if (entry->FeatureLayerName == name) CreationMenu()->Selection->TemplateSelected.Invoke(entry, nullptr);
    Wait(0.5);
  }
  void CreateObject() {
    OpenTemplate("Hydrant");
    SendObject();
  }
  void SendObject() {
    const std::set<std::string> idsBefore = CreatedObjectsInScene();
    Object object;
    const auto enterNameAndSend = [&] {
      if (object.SentNames.empty() || Random.Toss()) object.SentNames.push_back(NewName());
      EnterName(*CreationMenu()->Placement, object.SentNames.back());
      PressDone(*CreationMenu()->Placement);
    };
    SendUntilSaved(
        "/placemarks?", enterNameAndSend,
        [] { return CreationMenu() && CreationMenu()->Placement->Object().IsActive(); },
        [&] { return Main->CurrentState() == State::Scene; },
        [&] { return CreatedObjectsInScene().size() > idsBefore.size(); });
    // The user has not noticed the new object, and sends it again.
    if (CreationMenu() && CreatedObjectsInScene().size() > idsBefore.size() && Random.Toss()) {
      PressDone(*CreationMenu()->Placement);
      ASSERT_TRUE(WaitUntil([&] { return Main->CurrentState() == State::Scene; }));
    }
    object.IsNewestNameSaved = Main->CurrentState() == State::Scene;
    for (const std::string& id : CreatedObjectsInScene())
      if (!idsBefore.contains(id)) object.Id = id;
    _objects.push_back(object);
    if (!object.IsNewestNameSaved) Raise(Event::CloseDataCollectionRequested, State::Scene);
  }
  std::vector<TemplatePtr> LoadTemplates() {
    const auto loading = AsTask(SingletonOf<TemplatesCacheProvider>().GetTemplatesForCompany("acme", "north"));
    RunCoroutine(loading, *Main);
    EXPECT_TRUE(WaitUntil([&] { return loading.IsCompleted(); }));
    return loading.Result();
  }

  static MobileInfocardController* Card() { return FindComponent<MobileInfocardController>(); }
  void OpenCard(const PlacemarkRefPtr& placemark) {
    SingletonOf<IPlacemarkSelector>().SelectPlacemark(placemark);
    ASSERT_TRUE(WaitUntil([] { return Card() != nullptr; }));
    Wait(2);
  }
  void OpenForm() {
    const auto isOpen = [] { return Card()->CurrentState() == MobileInfocardController::State::Adjustment; };
    for (int tries = 0; tries < 4 && !isOpen(); ++tries) {  // one try may time out on a busy machine
      Card()->Preview->EditButton->Click();
      WaitUntil(isOpen, 70);
    }
    ASSERT_TRUE(isOpen());
  }

  void EditOrDeleteObject() {
    const auto object = std::ranges::find_if(_objects, [](const Object& candidate) {
      return !candidate.Id.empty() && CreatedObjectsInScene().contains(candidate.Id);
    });
    if (object == _objects.end()) return;
    for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->Id == object->Id) {
        OpenCard(placemark);
        break;
      }
    if (RandomBelow(4) == 0) return DeleteObject(*object);
    OpenForm();
    bool isFirstTry = true;
    const auto sendNewName = [&] {
      if (!std::exchange(isFirstTry, false) && Random.Toss()) {  // closes the form first, and opens it again
        PressAndConfirm(*Card()->CancelButton, *Card()->Placement);
        Wait(RandomBelow(5));
        if (!Card()) return;
        OpenForm();
      }
      object->SentNames.push_back(NewName());
      EnterName(*Card()->Placement, object->SentNames.back());
      PressDone(*Card()->Placement);
    };
    SendUntilSaved(
        "/attributes?", sendNewName, [] { return Card() && Card()->Placement->Object().IsActive(); },
        [] { return !Card(); }, [] { return false; });
    object->IsNewestNameSaved = !Card();
    if (Card()) SingletonOf<IPlacemarkSelector>().DeselectPlacemark();
    Wait(1);
  }

  void DeleteObject(Object& object) {
    SendUntilSaved(
        "/deletions", [] { Card()->DeletePlacemark(); }, [] { return Card() && Card()->Preview->Object().IsActive(); },
        [] { return !Card(); }, [] { return false; });
    ASSERT_FALSE(Card());
    object.IsDeleted = true;
    object.Id.clear();
    Wait(1);
  }

  // Returns the names that the server has for all objects created on this day, except deleted ones.
  std::vector<std::string> LoadSavedNames() {
    std::vector<std::string> names;
    const CompaniesApiClient client(Server.Url(), SessionProperties());
    for (int number = _objectCountBefore + 1; number <= StoredCount("/placemarks?", ""); ++number) {
      const auto loading = AsTask(client.GetPlacemark("acme", "north", "water", Format("water-new-{0}", number)));
      RunCoroutine(loading, *Main);
      EXPECT_TRUE(WaitUntil([&] { return loading.IsCompleted(); }));
      if (loading.IsFaulted()) continue;  // the object was deleted
      names.push_back(FindIn(loading.Result()->DynamicProperties, "Serial")->value_or(""));
    }
    return names;
  }
  void CheckObjects() {
    const std::vector<std::string> savedNames = LoadSavedNames();
    for (const Object& object : _objects) {
      std::vector<std::string> foundNames;
      for (const std::string& name : savedNames)
        if (std::ranges::count(object.SentNames, name) > 0) foundNames.push_back(name);
      ASSERT_EQ(foundNames.size(), object.IsDeleted ? 0u : 1u) << object.SentNames.front();
      EXPECT_TRUE(object.IsDeleted || !object.IsNewestNameSaved || foundNames.front() == object.SentNames.back())
          << foundNames.front();
    }
  }

  // ---- existing pipes ----

  using Vertices = std::vector<Vector2>;  // metres east and north of the site's origin

  Vector2 ToSitePosition(double latitude, double longitude) const {
    const GeoCoordinate& site = Phone->Walk->Site();
    const Enu position =
        GpsUtils::GeodeticToEnu(latitude, longitude, site.Altitude, site.Latitude, site.Longitude, site.Altitude);
    return {position.East, position.North};
  }
  // Requests the record from the server. Returns no vertices if it is not a line.
  Vertices LoadSavedVertices(const PlacemarkBaseDataViewModel& placemark) {
    const auto reply = Server.Ask("GET", Format("/api/companies/acme/teams/north/datasources/{0}/placemarks/{1}",
                                                placemark.DataSourceSlug, placemark.Id));
    const auto record = FromJson<PlacemarkFullDataViewModel>(reply.Body);
    if (record.ObjectType != ObjectType::Line) return {};
    Vertices vertices;
    for (const PointGeometry& point : PointsOf(record.Geometry))
      vertices.push_back(ToSitePosition(point.Latitude, point.Longitude));
    return vertices;
  }
  Vector2 TrueUserPosition() const {
    const Vector3 phone = Phone->Walk->Now().Position;
    return {phone.x, phone.z};
  }
  // Returns the position that the application has computed for the user.
  Vector2 ComputedUserPosition() const {
    const GeoCoordinate location = SingletonOf<UserLocationManager>().GetUserLocation();
    return ToSitePosition(location.Latitude, location.Longitude);
  }
  bool IsNearUser(const Vector2& position) const { return glm::distance(position, TrueUserPosition()) < 18; }
  // Returns a random line that has a vertex near the user, or null.
  PlacemarkRefPtr RandomPipeNearUser() {
    std::vector<PlacemarkRefPtr> lines = SingletonOf<PlacemarksManager>().GetAllPlacemasks();
    std::erase_if(lines,
                  [](const auto& placemark) { return placemark->PlacemarkViewModel->ObjectType != ObjectType::Line; });
    for (int tries = 0; tries < 50 && !lines.empty(); ++tries) {
      const PlacemarkRefPtr& line = Random.OneOf(lines);
      for (const Vector2& vertex : LoadSavedVertices(*line->PlacemarkViewModel))
        if (IsNearUser(vertex)) return line;
    }
    return nullptr;
  }

  // Returns the length that a new vertex at this index adds to the pipe.
  static float AddedLength(const Vertices& pipe, std::size_t index, const Vector2& vertex) {
    if (index == 0) return glm::distance(vertex, pipe.front());
    if (index == pipe.size()) return glm::distance(vertex, pipe.back());
    const Vector2 &before = pipe[index - 1], &after = pipe[index];
    return glm::distance(before, vertex) + glm::distance(vertex, after) - glm::distance(before, after);
  }
  // True if a new vertex adds clearly less length at this index than at all others. The application then inserts it
  // here.
  static bool IsBestIndex(const Vertices& pipe, std::size_t index, const Vector2& vertex) {
    constexpr float MIN_DIFFERENCE = 1;  // metres
    for (std::size_t other = 0; other <= pipe.size(); ++other)
      if (other != index && AddedLength(pipe, other, vertex) < AddedLength(pipe, index, vertex) + MIN_DIFFERENCE)
        return false;
    return true;
  }
  // True if the position is not near any vertex, except the one with this index.
  static bool IsFarFromOtherVertices(const Vertices& pipe, std::size_t index, const Vector2& position) {
    constexpr float MIN_DISTANCE = 5;  // metres
    for (std::size_t other = 0; other < pipe.size(); ++other)
      if (other != index && glm::distance(pipe[other], position) < MIN_DISTANCE) return false;
    return true;
  }
  Vector2 RandomOffset(double minMetres, double maxMetres) {
    const double direction = Random.Between(0, 2 * std::numbers::pi), metres = Random.Between(minMetres, maxMetres);
    return {metres * std::cos(direction), metres * std::sin(direction)};
  }

  // Moves the user to the target at 3 m/s.
  void WalkTo(const Vector2& target) {
    constexpr float STEP = 0.3f;  // metres per frame
    TruePose pose = Phone->Walk->Now();
    pose.PitchDegrees = 40;
    for (float metres = glm::distance(target, TrueUserPosition()); metres > 0;
         metres = glm::distance(target, TrueUserPosition())) {
      const Vector2 offset = target - TrueUserPosition(),
                    next = metres > STEP ? TrueUserPosition() + offset * (STEP / metres) : target;
      pose.HeadingDegrees = glm::degrees(std::atan2(offset.x, offset.y));
      pose.Position.x = next.x;
      pose.Position.z = next.y;
      Phone->Walk->Place(pose);
      Rig->RunFrames(1, FRAME_SECONDS);
    }
  }

  static SceneObject& VertexMarkers() { return *FindComponent<TemplateLineRenderer>()->PointsContainer; }
  static std::vector<Vector3> MarkerPositions() {
    std::vector<Vector3> positions;
    for (const SceneObject* marker : VertexMarkers().Children()) positions.push_back(marker->LocalPosition());
    return positions;
  }
  // Turns the camera to the vertex and taps it.
  void TapVertex(std::size_t index) {
    const Vector3 marker = VertexMarkers().Children().at(index)->Position();
    const Vector3 direction = TrueSceneTransform(*Phone->Walk).ToStreet(marker - MainCamera().Position());
    TruePose pose = Phone->Walk->Now();
    pose.HeadingDegrees = glm::degrees(std::atan2(direction.x, direction.z));
    pose.PitchDegrees = glm::degrees(std::atan2(-direction.y, std::hypot(direction.x, direction.z)));
    Phone->Walk->Place(pose);
    Rig->RunFrames(3, FRAME_SECONDS);
    const Vector2 pixel(Camera::Main()->WorldToScreen(VertexMarkers().Children().at(index)->Position()));
    for (const TouchPhase phase : {TouchPhase::Began, TouchPhase::Ended}) {
      Phone->Touches->Put(0, phase, pixel);
      Rig->RunFrames(1, FRAME_SECONDS);
    }
  }
  // Returns the open form of a new or existing object.
  static PlacemarkCreationMenuController& Form() { return Card() ? *Card()->Placement : *CreationMenu()->Placement; }
  enum class Edit : std::uint8_t { Add, Move, Delete };  // in the order of their buttons
  // Presses the button that adds, moves or deletes a vertex. Returns true if the pipe has changed.
  static bool PressButtonOf(Edit edit) {
    const auto& placement = Form();
    const std::vector<Vector3> before = MarkerPositions();
    if (edit != Edit::Add && !placement.Menu->ButtonsContainer->IsActive()) placement.Menu->OpenButton->Click();
    PressAndConfirm(*placement.LineButtons[static_cast<std::size_t>(edit)], placement);
    return MarkerPositions() != before;
  }
  // Walks to this position, then moves or deletes the vertex. If isTappedFirst is false, presses the button without a
  // tap on the vertex, and taps the vertex only if nothing has changed.
  void EditVertex(Edit edit, std::size_t index, const Vector2& userPosition, bool isTappedFirst) {
    if (isTappedFirst) TapVertex(index);
    WalkTo(userPosition);
    if (PressButtonOf(edit)) return;
    TapVertex(index);
    EXPECT_TRUE(PressButtonOf(edit)) << "after a tap on the vertex";
  }
  // Moves the pointer to the receiver's or user's position, or lets it follow the camera for up to 2 s.
  void MovePointer() {
    const auto& placement = *Card()->Placement;
    if (Random.Toss()) return placement.GnssButton->Click();
    for (int i = 0; i < 2; ++i) {
      placement.AimButton->OnClickButtons();
      Wait(Random.Between(0, 2));
    }
  }

  // Adds, moves or deletes a random vertex, and changes the expected vertices in the same way. Returns a description,
  // or an empty string if this was not possible. isNewVertexSelected: the vertex that was added last is still selected.
  std::string EditRandomVertex(Vertices& expected, bool isNewVertexSelected) {
    const int vertexCount = static_cast<int>(expected.size());
    const auto nextEdit = Random.OneOf<Edit>({Edit::Add, Edit::Add, Edit::Move, Edit::Delete});
    const auto index = static_cast<std::size_t>(RandomBelow(nextEdit == Edit::Add ? vertexCount + 1 : vertexCount));
    const auto vertex = expected.begin() + static_cast<std::ptrdiff_t>(index);
    if (nextEdit == Edit::Add) {
      const bool isEnd = index == 0 || vertex == expected.end();
      const Vector2 position =
          isEnd ? (index == 0 ? expected.front() : expected.back()) + RandomOffset(5, 8)
                : glm::mix(*(vertex - 1), *vertex, static_cast<float>(Random.Between(0, 1))) + RandomOffset(0, 3);
      if (!IsNearUser(position) || !IsFarFromOtherVertices(expected, expected.size(), position)) return "";
      if (glm::distance(position, TrueUserPosition()) > 2 && RandomBelow(3) == 0) MovePointer();
      WalkTo(position);
      if (!IsBestIndex(expected, index, ComputedUserPosition())) return "";
      PressButtonOf(nextEdit);
      expected.insert(vertex, ComputedUserPosition());
      return Format("added {0}", index);
    }
    const bool isTappedFirst = (isNewVertexSelected && nextEdit == Edit::Move) || Random.Toss();
    const Vector2 position = *vertex + (nextEdit == Edit::Move ? RandomOffset(0.5, 4) : RandomOffset(0, 1));
    if (!IsNearUser(*vertex) || !IsFarFromOtherVertices(expected, index, position)) return "";
    if (nextEdit == Edit::Delete && vertexCount < 3) return "";
    EditVertex(nextEdit, index, position, isTappedFirst);
    if (nextEdit == Edit::Move)
      *vertex = ComputedUserPosition();
    else
      expected.erase(vertex);
    return Format("{0} {1}, {2}", nextEdit == Edit::Move ? "moved" : "deleted", index,
                  isTappedFirst ? "tapped" : "not tapped");
  }

  void ExpectSavedVertices(const PlacemarkBaseDataViewModel& pipe, const Vertices& expected, const std::string& edits) {
    constexpr float TOLERANCE = 0.1f;  // metres
    const Vertices saved = LoadSavedVertices(pipe);
    ASSERT_EQ(saved.size(), expected.size()) << edits;
    for (std::size_t i = 0; i < expected.size(); ++i)
      EXPECT_LT(glm::distance(saved[i], expected[i]), TOLERANCE) << edits << ": vertex " << i;
  }

  void EditPipe() {
    const PlacemarkRefPtr placemark = RandomPipeNearUser();
    if (!placemark) return;
    const PlacemarkPtr pipe = placemark->PlacemarkViewModel;
    const Vector2 startPosition = TrueUserPosition();
    OpenCard(placemark);
    OpenForm();
    Vertices expectedVertices = LoadSavedVertices(*pipe);
    std::string editLog = pipe->Title, lastEditText;
    for (int remaining = 1 + RandomBelow(3); remaining > 0 && !HasFailure();) {
      const std::string editText = EditRandomVertex(expectedVertices, lastEditText.starts_with("added"));
      if (editText.empty()) continue;
      lastEditText = editText;
      editLog += "; " + editText;
      --remaining;
    }
    SendUntilSaved(
        "/position", [] { PressDone(*Card()->Placement); },
        [] { return Card() && Card()->Placement->Object().IsActive(); }, [] { return !Card(); }, [] { return false; });
    ASSERT_FALSE(Card()) << editLog;
    ExpectSavedVertices(*pipe, expectedVertices, editLog);
    WalkTo(startPosition);  // returns to the objects that the test has created
  }

  // ---- new pipes ----

  // True if a new vertex at this position certainly becomes the last one.
  static bool IsAddedAtEnd(const Vertices& pipe, const Vector2& position) {
    return pipe.size() < 2 || IsBestIndex(pipe, pipe.size(), position);
  }
  // Points the camera at the target on the ground, without walking.
  void AimAt(const Vector2& target) {
    TruePose pose = Phone->Walk->Now();
    const Vector2 offset = target - TrueUserPosition();
    pose.HeadingDegrees = glm::degrees(std::atan2(offset.x, offset.y));
    pose.PitchDegrees = glm::degrees(std::atan2(pose.Position.y, glm::length(offset)));
    Phone->Walk->Place(pose);
    Wait(2);
  }
  // Adds a vertex in the wrong position. Then moves it to the right one, or removes it by "Undo" or "Delete" and adds
  // it again.
  void AddAndCorrectVertex(std::size_t index, const Vector2& wrongPosition, const Vector2& position) {
    WalkTo(wrongPosition);
    PressButtonOf(Edit::Add);
    const int correctionMethod = RandomBelow(3);
    if (correctionMethod == 2) return EditVertex(Edit::Move, index, position, false);
    correctionMethod == 0 ? Form().UndoRedo->UndoButton->Click() : void(PressButtonOf(Edit::Delete));
    WalkTo(position);
    EXPECT_TRUE(PressButtonOf(Edit::Add)) << correctionMethod;
  }
  // Adds the next vertex of a new pipe. Returns the position that must be saved for it.
  Vector2 AddVertex(const Vertices& pipe, const Vector2& position, std::string& edits) {
    const int inputMethod = RandomBelow(6);
    if (inputMethod == 0 && !pipe.empty()) {  // the user aims at the position from 3 m away
      WalkTo(position - glm::normalize(position - TrueUserPosition()) * 3.0f);
      Form().AimButton->OnClickButtons();
      AimAt(position);
      PressButtonOf(Edit::Add);
      edits += "; added a vertex by aiming";
      const Vector3 pointerPosition = FindComponent<TemplatePointer>()->Position();
      Form().AimButton->OnClickButtons();
      const GeoCoordinate coordinate = DataCollectionUtils::GetCoordinates(pointerPosition);
      const Vector2 addedVertex = ToSitePosition(coordinate.Latitude, coordinate.Longitude);
      // The scene may have a small position error. The pointer is placed in the scene, so it has the same error.
      const Vector2 aimedAt = ComputedUserPosition() + position - TrueUserPosition();
      EXPECT_LT(glm::distance(addedVertex, aimedAt), 0.5f) << edits;
      return addedVertex;
    }
    const Vector2 tooEarly = glm::mix(TrueUserPosition(), position, static_cast<float>(Random.Between(0.6, 0.8)));
    if (inputMethod == 1 && IsAddedAtEnd(pipe, tooEarly)) {
      AddAndCorrectVertex(pipe.size(), tooEarly, position);
      edits += "; added and corrected a vertex";
    } else {
      WalkTo(position);
      PressButtonOf(Edit::Add);
      edits += "; added a vertex";
    }
    return ComputedUserPosition();
  }
  void CreatePipe() {
    const Vector2 startPosition = TrueUserPosition();
    OpenTemplate("Service pipe");
    Vertices expectedVertices;
    std::string editLog = "a new pipe";
    const std::size_t vertexCount = 2 + static_cast<std::size_t>(RandomBelow(4));
    for (int tries = 0; tries < 200 && expectedVertices.size() < vertexCount && !HasFailure(); ++tries) {
      const Vector2 position =
          (expectedVertices.empty() ? startPosition : expectedVertices.back()) + RandomOffset(4, 8);
      if (!IsFarFromOtherVertices(expectedVertices, expectedVertices.size(), position) ||
          !IsAddedAtEnd(expectedVertices, position))
        continue;
      expectedVertices.push_back(AddVertex(expectedVertices, position, editLog));
      if (expectedVertices.size() < 3 || RandomBelow(3) > 0) continue;
      const auto movedIndex = static_cast<std::size_t>(RandomBelow(static_cast<int>(expectedVertices.size())));
      const Vector2 newPosition = expectedVertices[movedIndex] + RandomOffset(0.5, 2);
      if (!IsFarFromOtherVertices(expectedVertices, movedIndex, newPosition)) continue;
      EditVertex(Edit::Move, movedIndex, newPosition, Random.Toss());
      expectedVertices[movedIndex] = ComputedUserPosition();
      editLog += Format("; moved {0}", static_cast<int>(movedIndex));
    }
    SendObject();
    for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->Id == _objects.back().Id) {
        ExpectSavedVertices(*placemark->PlacemarkViewModel, expectedVertices, editLog);
        break;
      }
    WalkTo(startPosition);
  }

  // ---- tags and notes ----

  void CreateTag() {
    Main->TriggerEvent(Event::TagCreationRequested);
    const auto tagScreen = [] { return FindComponent<TagCreationController>(); };
    ASSERT_TRUE(WaitUntil([&] { return tagScreen() != nullptr; }));
    Wait(1);
    tagScreen()->PositionTranslationScreen->NextButton->Click();
    const auto isOpen = [&] { return tagScreen() && tagScreen()->CurrentState() == TagCreationState::ContentEditing; };
    ASSERT_TRUE(WaitUntil(isOpen));
    const std::string text = NewName();
    tagScreen()->Content->TextNoteInputField->SetText(text);
    SendUntilSaved(
        "/teams/north/tags", [&] { tagScreen()->Content->SubmitButton->Click(); }, isOpen, [&] { return !tagScreen(); },
        [&] {
          return std::ranges::any_of(FindComponents<TagPreviewController>(), [&](auto* preview) {
            return preview->TagModel && preview->TagModel->Comment == text;
          });
        });
    _sentTexts.emplace_back(text, "/teams/north/tags");
    if (!tagScreen()) return;
    Main->TriggerEvent(Event::CloseTagCreationRequested);
    ASSERT_TRUE(WaitUntil([&] { return !tagScreen(); }));
  }

  void CreateNote() {
    Raise(Event::ReportRequested, State::Reporting);
    const auto noteScreen = [] { return FindComponent<ReportCreationController>(); };
    const auto isIn = [&](ReportState state) { return [=] { return noteScreen() && noteScreen()->State() == state; }; };
    const auto isAtCamera = [&] { return noteScreen() && noteScreen()->CapturingScreen->IsActive(); };
    ASSERT_TRUE(WaitUntil(isAtCamera));
    noteScreen()->MakePhotoButtonPressed();
    ASSERT_TRUE(WaitUntil(isIn(ReportState::ReportEditing)));
    if (Random.Toss()) {  // cancels taking another photo, so the first one stays
      noteScreen()->RetakePhotoRequested();
      ASSERT_TRUE(WaitUntil(isAtCamera));
      noteScreen()->CancelButtonPressed();
      ASSERT_TRUE(WaitUntil(isIn(ReportState::ReportEditing)));
    }
    const std::string text = NewName();
    noteScreen()->CommentScreen->TextNoteInputField->SetText(text);
    if (RandomBelow(4) == 0) {  // a phone call interrupts the user
      Engine::Current().NotifyPause(true);
      Wait(60);
      Engine::Current().NotifyPause(false);
    }
    SendUntilSaved(
        "/api/reports", [&] { noteScreen()->SubmitButtonPressed(); }, isIn(ReportState::ReportEditing),
        [&] { return Main->CurrentState() == State::Scene; },
        [&] { return StoredCount("/api/reports", text) > 0; });  // the user asks the office if the note was saved
    _sentTexts.emplace_back(text, "/api/reports");
    if (Main->CurrentState() == State::Reporting) Raise(Event::ExitReport, State::Scene);
  }

  // ---- videos ----

  static IRealityCapturesUploadHistory& Uploads() { return *SingletonOf<RealityCaptureScreens>().Uploads(); }

  void RecordVideo() {
    Raise(Event::RealityCaptureRequested, State::RealityCapture);
    const auto captureMenu = [] { return FindComponent<RealityCaptureMenuController>(); };
    const auto isIn = [&](RealityCaptureState state) {
      return [=] { return captureMenu() && captureMenu()->State() == state; };
    };
    ASSERT_TRUE(WaitUntil(isIn(RealityCaptureState::StartScreen)));
    Wait(0.5);
    _recorder->Content = NewName();
    _recorder->IsInterrupted = false;
    captureMenu()->StartVideoRecord();
    ASSERT_TRUE(WaitUntil(isIn(RealityCaptureState::RecordVideo)));
    Wait(0.5);
    const int endOfRecording = RandomBelow(5);
    if (endOfRecording < 2) {  // a phone call, after which the system ends the application
      _recorder->IsInterrupted = endOfRecording == 0;
      Engine::Current().NotifyPause(true);
      if (endOfRecording == 1) _videos.push_back(_recorder->Content);
      ClearShownToasts();
      Begin();
      Wait(3);
      EXPECT_EQ(WasToastShown("RealityCapture/recording_lost"), endOfRecording == 0);
      return;
    }
    _videos.push_back(_recorder->Content);
    // A folder with the name of this temporary file prevents that the history is saved, as a full disk does.
    const std::filesystem::path temporaryFile = Folder.Path / "videos_history.json.new";
    if (endOfRecording == 2) {
      std::filesystem::create_directory(temporaryFile);
      ReplaceFile(temporaryFile / "x", "x");
    }
    captureMenu()->StopVideoRecord();
    Wait(RandomBelow(20));
    if (endOfRecording == 2) {  // the disk has space again
      std::filesystem::remove_all(temporaryFile);
      Wait(6);
    }
    if (Random.Toss()) return Begin();
    captureMenu()->CloseMenu();
    ASSERT_TRUE(WaitUntil([&] { return Main->CurrentState() == State::Scene; }));
  }

  static void StartAllUploads() {
    for (const CapturePtr& capture : Uploads().GetHistory())
      if (!capture->MayBeStored && capture->UploadingState != UploadingState::Queued)
        Uploads().StartVideoUploading(capture);
  }
  void UploadVideos() {
    InjectRandomFault(Random.Toss() ? "/api/media/Quorv" : "reality-captures");
    StartAllUploads();
    Wait(Random.Between(0, 3));
    const int interruption = RandomBelow(4);
    if (interruption == 0) return Begin();
    if (interruption == 1) {
      Phone->Links->LinkReceived.Invoke(Link("demo"));
      Wait(10);
      ASSERT_TRUE(WaitUntil([&] { return Main->CurrentState() == State::Scene && IsSceneLoaded(); }));
    }
    Wait(RandomBelow(60));
  }

  // Another user signs in while videos are uploaded. Once the first user is back, all uploads must finish by
  // themselves. Only videos with an unknown outcome may remain.
  void ChangeUserDuringUploads() {
    RestoreServices();
    StartAllUploads();
    Wait(Random.Between(0, 1));
    const auto isIn = [&](const char* team) {
      return [this, team] {
        return ExecutionContext::Instance().ActiveCompany()->TeamSlug == team && Main->Allows(Activity::Leaving);
      };
    };
    if (Random.Toss()) Raise(Event::SignOutRequested, State::Authentication);
    Phone->Links->LinkReceived.Invoke(Link("field"));
    ASSERT_TRUE(WaitUntil(isIn("field")));
    Wait(RandomBelow(20));
    Phone->Links->LinkReceived.Invoke(Link("demo"));
    ASSERT_TRUE(WaitUntil(isIn("north")));
    EXPECT_TRUE(WaitUntil([] {
      return std::ranges::all_of(Uploads().GetHistory(),
                                 [](const CapturePtr& capture) { return capture->MayBeStored; });
    }));
    Begin();
  }

  bool IsRegistered(const std::string& fileName) const { return StoredCount("reality-captures", fileName) > 0; }

  // Uploads all videos. If the outcome of an earlier upload is unknown, the user first asks the office, and removes the
  // video from the phone if it was saved.
  void UploadRemainingVideos() {
    for (int i = 0; i < 5 && Uploads().RealityCapturesCount() > 0; ++i) {
      for (const CapturePtr& capture : Uploads().GetHistory()) {
        if (capture->UploadingState == UploadingState::Queued || capture->UploadingState == UploadingState::InProgress)
          continue;
        const bool isSaved = capture->MayBeStored && IsRegistered(capture->FileName());
        isSaved ? Uploads().RemoveVideoFromHistory(capture) : Uploads().StartVideoUploading(capture);
      }
      WaitUntil([] { return Uploads().RealityCapturesCount() == 0; }, 60);
    }
    EXPECT_EQ(Uploads().RealityCapturesCount(), 0);
  }

  std::string Download(const std::string& url) {
    const auto call = SendHttp({.Url = url});
    EXPECT_TRUE(WaitUntil([&] { return call->IsDone(); }));
    return call->Response().Body;
  }
  void CheckVideos() {
    std::vector<std::string> uploadedVideos;
    for (const DemoServer::Request& request : Server.Requests() | std::views::drop(_requestCountBefore)) {
      if (request.Target.find("reality-captures") == std::string::npos || request.Status != 200) continue;
      const JsonDocument body(request.Body);
      uploadedVideos.push_back(Download(PercentDecode(std::string(body.Root().Required("FileUrl").AsText()))));
    }
    std::ranges::sort(uploadedVideos);
    std::ranges::sort(_videos);
    EXPECT_EQ(uploadedVideos, _videos);
  }

  const std::shared_ptr<FakeVideoRecorder> _recorder = std::make_shared<FakeVideoRecorder>();
  std::string _dayName;
  int _nameCount = 0;                   // number of names that were given on this day
  int _objectCountBefore = 0;           // number of objects that were created on earlier days
  std::size_t _requestCountBefore = 0;  // number of requests on earlier days
  std::vector<Object> _objects;
  std::vector<std::pair<std::string, std::string>> _sentTexts;  // of tags and notes, with the paths of their requests
  std::vector<std::string> _videos;                             // content of all complete recordings
};

TEST_F(CaptureDayTest, SavesEachRecordExactlyOnce) {
  RunDays([this](std::uint64_t seed) { RunDay(seed); });
}

}  // namespace
}  // namespace plom
