// Days of capture in the whole application. Gateways give up after storing, services are silent or refuse, calls come,
// the phone ends the application, its disk is full, links are tapped and others use the phone meanwhile. The user
// believes what he is told. In the end the organisation has all of it as he knows it, and nothing twice.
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

// Writes what it is told to, and nothing when the application ends before the film is whole.
struct Recorder : IVideoRecorder {
  std::string Content;
  bool IsCutOff = false;
  std::filesystem::path File;
  void Start(const std::filesystem::path& file, const VideoFormat&) override { File = file; }
  void AddFrame(const FrameView&, double) override {}
  void AddSamples(const std::vector<float>&, double) override {}
  void Finish(std::function<void(const std::string& failure)> onDone) override {
    if (IsCutOff) return;
    ReplaceFile(File, Content);
    PostToMainThread([onDone = std::move(onDone)] { onDone(""); });
  }
};

class CaptureDayTest : public CaptureRig {
 protected:
  void Live(std::uint64_t seed) {
    Chance = Dice(seed);
    _name = Format("day {0}", static_cast<int>(seed));
    _number = 0;
    _objects.clear();
    _sent.clear();
    _films.clear();
    _recordsBefore = Stored("/placemarks?", "");
    _requestsBefore = Server.Requests().size();
    Rig.reset();
    std::filesystem::remove_all(Folder.Path);
    std::filesystem::create_directory(Folder.Path);
    Begin(Link("demo"));
    for (int i = 0; i < 10 && !HasFailure(); ++i) SomethingIsMade();
    if (HasFailure()) return;
    RestoreServices();
    SendWhatIsLeft();
    CheckObjects();
    for (const auto& [text, path] : _sent) EXPECT_EQ(Stored(path, text), 1) << text;
    CheckFilms();
  }

 private:
  struct Object {
    std::vector<std::string> Names;  // that were sent for it, the newest at the end
    bool IsNewestKnown = true;       // to be on record
    bool IsDeleted = false;
    std::string Id;  // of its placemark; empty: he does not know it
  };

  std::string NewName() { return Format("{0} no. {1};", _name, ++_number); }

  void Begin(const std::string& link = {}) {
    Restart(link);
    CurrentPhone().VideoRecorder = _recorder;
  }

  // What the organisation has stored of that text, whatever its sender has learnt.
  int Stored(std::string_view path, std::string_view text) const {
    const auto requests = Server.Requests();
    return static_cast<int>(std::ranges::count_if(requests, [&](const DemoServer::Request& request) {
      return request.Method == "POST" && request.Status == 200 && request.Target.find(path) != std::string::npos &&
             request.Body.find(text) != std::string::npos;
    }));
  }

  // Sends until the form is gone, or until he finds after a doubt that it has arrived.
  void Insist(const std::string& path, const std::function<void()>& send, const std::function<bool()>& isOpen,
              const std::function<bool()>& isGone, const std::function<bool()>& isFound) {
    for (int tries = 0; tries < 12 && !HasFailure(); ++tries) {
      tries < 6 ? InjectRandomFault(path) : RestoreServices();  // no trouble lasts for ever
      ClearShownToasts();
      send();
      Rig->RunFrames(2, FRAME);
      ASSERT_TRUE(Await([&] { return isGone() || isOpen(); })) << path;
      Pass(1);  // to read what he is told
      if (isGone()) return;
      if (!IsOutcomeUnknown()) continue;
      if (Chance.Toss()) Pass(Any(20));
      if (isGone() || Await([&] { return isGone() || isFound(); }, 70)) return;
    }
  }

  void SomethingIsMade() {
    switch (Any(12)) {
      case 0:
      case 1: return PutObject();
      case 2: return CorrectObject();
      case 3: return PutTag();
      case 4: return WriteNote();
      case 5: return Film();
      case 6: return HandOver();
      case 7:
      case 8: return CorrectPipe();
      case 9:
      case 10: return LayPipe();
      default: return SendFilms();
    }
  }

  // ---- objects ----

  // Of those that were made on these days.
  static std::set<std::string> ObjectsInScene() {
    std::set<std::string> ids;
    for (const PlacemarkRefPtr& one : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (one->PlacemarkViewModel->Id.find("-new-") != std::string::npos) ids.insert(one->PlacemarkViewModel->Id);
    return ids;
  }
  static void Write(const PlacemarkCreationMenuController& form, const std::string& name) {
    form.Attributes->FieldsContainer->FindChild("Serial")->GetInChildren<InputField>(true)->SetText(name);
  }

  static DataCollectionMenuController* Menu() { return FindComponent<DataCollectionMenuController>(); }
  void OpenTemplate(const std::string& name) {
    Raise(Event::DataCollectionRequested, State::DataCollection);
    ASSERT_TRUE(Await([] { return Menu() != nullptr; }));
    Pass(1);
    for (const TemplatePtr& entry : Templates())
      if (entry->FeatureLayerName == name) Menu()->Selection->TemplateSelected.Invoke(entry, nullptr);
    Pass(0.5);
  }
  void PutObject() {
    OpenTemplate("Hydrant");
    SendObject();
  }
  void SendObject() {
    const std::set<std::string> before = ObjectsInScene();
    Object object;
    const auto send = [&] {
      if (object.Names.empty() || Chance.Toss()) object.Names.push_back(NewName());
      Write(*Menu()->Placement, object.Names.back());
      PressDone(*Menu()->Placement);
    };
    Insist(
        "/placemarks?", send, [] { return Menu() && Menu()->Placement->Object().IsActive(); },
        [&] { return Main->CurrentState() == State::Scene; }, [&] { return ObjectsInScene().size() > before.size(); });
    if (Menu() && ObjectsInScene().size() > before.size() && Chance.Toss()) {  // he believes that it did not go
      PressDone(*Menu()->Placement);
      ASSERT_TRUE(Await([&] { return Main->CurrentState() == State::Scene; }));
    }
    object.IsNewestKnown = Main->CurrentState() == State::Scene;
    for (const std::string& id : ObjectsInScene())
      if (!before.contains(id)) object.Id = id;
    _objects.push_back(object);
    if (!object.IsNewestKnown) Raise(Event::CloseDataCollectionRequested, State::Scene);
  }
  std::vector<TemplatePtr> Templates() {
    const auto loading = AsTask(SingletonOf<TemplatesCacheProvider>().GetTemplatesForCompany("acme", "north"));
    RunCoroutine(loading, *Main);
    EXPECT_TRUE(Await([&] { return loading.IsCompleted(); }));
    return loading.Result();
  }

  static MobileInfocardController* Card() { return FindComponent<MobileInfocardController>(); }
  void OpenCard(const PlacemarkRefPtr& thing) {
    SingletonOf<IPlacemarkSelector>().SelectPlacemark(thing);
    ASSERT_TRUE(Await([] { return Card() != nullptr; }));
    Pass(2);
  }
  void OpenForm() {
    const auto isOpen = [] { return Card()->CurrentState() == MobileInfocardController::State::Adjustment; };
    for (int tries = 0; tries < 4 && !isOpen(); ++tries) {  // a busy machine is slow to answer
      Card()->Preview->EditButton->Click();
      Await(isOpen, 70);
    }
    ASSERT_TRUE(isOpen());
  }

  void CorrectObject() {
    const auto known = std::ranges::find_if(
        _objects, [](const Object& one) { return !one.Id.empty() && ObjectsInScene().contains(one.Id); });
    if (known == _objects.end()) return;
    for (const PlacemarkRefPtr& one : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (one->PlacemarkViewModel->Id == known->Id) {
        OpenCard(one);
        break;
      }
    if (Any(4) == 0) return DeleteObject(*known);
    OpenForm();
    bool isFirst = true;
    const auto send = [&] {
      if (!std::exchange(isFirst, false) && Chance.Toss()) {  // he looks at the card, and goes on
        PressAndConfirm(*Card()->CancelButton, *Card()->Placement);
        Pass(Any(5));
        if (!Card()) return;
        OpenForm();
      }
      known->Names.push_back(NewName());
      Write(*Card()->Placement, known->Names.back());
      PressDone(*Card()->Placement);
    };
    Insist(
        "/attributes?", send, [] { return Card() && Card()->Placement->Object().IsActive(); }, [] { return !Card(); },
        [] { return false; });
    known->IsNewestKnown = !Card();
    if (Card()) SingletonOf<IPlacemarkSelector>().DeselectPlacemark();
    Pass(1);
  }

  void DeleteObject(Object& object) {
    Insist(
        "/deletions", [] { Card()->DeletePlacemark(); }, [] { return Card() && Card()->Preview->Object().IsActive(); },
        [] { return !Card(); }, [] { return false; });
    ASSERT_FALSE(Card());
    object.IsDeleted = true;
    object.Id.clear();
    Pass(1);
  }

  // The present names of all that have come on record today.
  std::vector<std::string> Recorded() {
    std::vector<std::string> names;
    const CompaniesApiClient client(Server.Url(), SessionProperties());
    for (int number = _recordsBefore + 1; number <= Stored("/placemarks?", ""); ++number) {
      const auto reading = AsTask(client.GetPlacemark("acme", "north", "water", Format("water-new-{0}", number)));
      RunCoroutine(reading, *Main);
      EXPECT_TRUE(Await([&] { return reading.IsCompleted(); }));
      if (reading.IsFaulted()) continue;  // it was deleted
      names.push_back(FindIn(reading.Result()->DynamicProperties, "Serial")->value_or(""));
    }
    return names;
  }
  void CheckObjects() {
    const std::vector<std::string> recorded = Recorded();
    for (const Object& object : _objects) {
      std::vector<std::string> found;
      for (const std::string& name : recorded)
        if (std::ranges::count(object.Names, name) > 0) found.push_back(name);
      ASSERT_EQ(found.size(), object.IsDeleted ? 0u : 1u) << object.Names.front();
      EXPECT_TRUE(object.IsDeleted || !object.IsNewestKnown || found.front() == object.Names.back()) << found.front();
    }
  }

  // ---- pipes on record ----

  using Corners = std::vector<Vector2>;  // metres to the east and north of the street's origin

  Vector2 OnStreet(double latitude, double longitude) const {
    const GeoCoordinate& site = Phone->Walk->Site();
    const Enu place =
        GpsUtils::GeodeticToEnu(latitude, longitude, site.Altitude, site.Latitude, site.Longitude, site.Altitude);
    return {place.East, place.North};
  }
  // None of what is no pipe.
  Corners CornersOnRecord(const PlacemarkBaseDataViewModel& thing) {
    const auto answer = Server.Ask("GET", Format("/api/companies/acme/teams/north/datasources/{0}/placemarks/{1}",
                                                 thing.DataSourceSlug, thing.Id));
    const auto record = FromJson<PlacemarkFullDataViewModel>(answer.Body);
    if (record.ObjectType != ObjectType::Line) return {};
    Corners corners;
    for (const PointGeometry& corner : PointsOf(record.Geometry))
      corners.push_back(OnStreet(corner.Latitude, corner.Longitude));
    return corners;
  }
  Vector2 Feet() const {
    const Vector3 phone = Phone->Walk->Now().Position;
    return {phone.x, phone.z};
  }
  // As well as the scene knows it.
  Vector2 KnownPlace() const {
    const GeoCoordinate place = SingletonOf<UserLocationManager>().GetUserLocation();
    return OnStreet(place.Latitude, place.Longitude);
  }
  bool IsInReach(const Vector2& place) const { return glm::distance(place, Feet()) < 18; }
  PlacemarkRefPtr AnyPipeInReach() {
    std::vector<PlacemarkRefPtr> lines = SingletonOf<PlacemarksManager>().GetAllPlacemasks();
    std::erase_if(lines, [](const auto& one) { return one->PlacemarkViewModel->ObjectType != ObjectType::Line; });
    for (int tries = 0; tries < 50 && !lines.empty(); ++tries) {
      const PlacemarkRefPtr& line = Chance.OneOf(lines);
      for (const Vector2& corner : CornersOnRecord(*line->PlacemarkViewModel))
        if (IsInReach(corner)) return line;
    }
    return nullptr;
  }

  // How much longer a pipe gets by a corner that comes before that one, or behind the last.
  static float Detour(const Corners& pipe, std::size_t index, const Vector2& corner) {
    if (index == 0) return glm::distance(corner, pipe.front());
    if (index == pipe.size()) return glm::distance(corner, pipe.back());
    const Vector2 &before = pipe[index - 1], &after = pipe[index];
    return glm::distance(before, corner) + glm::distance(corner, after) - glm::distance(before, after);
  }
  // Nobody who sees it there takes it for a corner of another stretch.
  static bool BelongsThere(const Corners& pipe, std::size_t index, const Vector2& corner) {
    constexpr float CLEARLY = 1;  // metres
    for (std::size_t other = 0; other <= pipe.size(); ++other)
      if (other != index && Detour(pipe, other, corner) < Detour(pipe, index, corner) + CLEARLY) return false;
    return true;
  }
  static bool IsFarFromOthers(const Corners& pipe, std::size_t own, const Vector2& corner) {
    constexpr float FAR = 5;  // metres
    for (std::size_t other = 0; other < pipe.size(); ++other)
      if (other != own && glm::distance(pipe[other], corner) < FAR) return false;
    return true;
  }
  Vector2 AnyWay(double shortest, double longest) {
    const double direction = Chance.Between(0, 2 * std::numbers::pi), metres = Chance.Between(shortest, longest);
    return {metres * std::cos(direction), metres * std::sin(direction)};
  }

  // At a run.
  void WalkTo(const Vector2& place) {
    constexpr float STEP = 0.3f;  // metres a frame
    TruePose pose = Phone->Walk->Now();
    pose.PitchDegrees = 40;
    for (float metres = glm::distance(place, Feet()); metres > 0; metres = glm::distance(place, Feet())) {
      const Vector2 way = place - Feet(), next = metres > STEP ? Feet() + way * (STEP / metres) : place;
      pose.HeadingDegrees = glm::degrees(std::atan2(way.x, way.y));
      pose.Position.x = next.x;
      pose.Position.z = next.y;
      Phone->Walk->Place(pose);
      Rig->RunFrames(1, FRAME);
    }
  }

  static SceneObject& Markers() { return *FindComponent<TemplateLineRenderer>()->PointsContainer; }
  static std::vector<Vector3> ShownCorners() {
    std::vector<Vector3> places;
    for (const SceneObject* marker : Markers().Children()) places.push_back(marker->LocalPosition());
    return places;
  }
  // He turns to it first.
  void TapCorner(std::size_t index) {
    const Vector3 corner = Markers().Children().at(index)->Position();
    const Vector3 way = TrueSceneTransform(*Phone->Walk).ToStreet(corner - MainCamera().Position());
    TruePose pose = Phone->Walk->Now();
    pose.HeadingDegrees = glm::degrees(std::atan2(way.x, way.z));
    pose.PitchDegrees = glm::degrees(std::atan2(-way.y, std::hypot(way.x, way.z)));
    Phone->Walk->Place(pose);
    Rig->RunFrames(3, FRAME);
    const Vector2 pixel(Camera::Main()->WorldToScreen(Markers().Children().at(index)->Position()));
    for (const TouchPhase phase : {TouchPhase::Began, TouchPhase::Ended}) {
      Phone->Touches->Put(0, phase, pixel);
      Rig->RunFrames(1, FRAME);
    }
  }
  static PlacemarkCreationMenuController& Form() { return Card() ? *Card()->Placement : *Menu()->Placement; }
  enum class Edit : std::uint8_t { Add, Move, Delete };  // in the order of their buttons
  // Tells whether the pipe has changed.
  static bool Press(Edit edit) {
    const auto& placement = Form();
    const std::vector<Vector3> before = ShownCorners();
    if (edit != Edit::Add && !placement.Menu->ButtonsContainer->IsActive()) placement.Menu->OpenButton->Click();
    PressAndConfirm(*placement.LineButtons[static_cast<std::size_t>(edit)], placement);
    return ShownCorners() != before;
  }
  // Some tap a corner first, others once they see that nothing has changed.
  void EditCorner(Edit edit, std::size_t corner, const Vector2& from, bool isTappedFirst) {
    if (isTappedFirst) TapCorner(corner);
    WalkTo(from);
    if (Press(edit)) return;
    TapCorner(corner);
    EXPECT_TRUE(Press(edit)) << "though he has tapped it";
  }
  // The pointer lies somewhere else when he goes on.
  void PlayWithPointer() {
    const auto& placement = *Card()->Placement;
    if (Chance.Toss()) return placement.GnssButton->Click();
    for (int i = 0; i < 2; ++i) {
      placement.AimButton->OnClickButtons();
      Pass(Chance.Between(0, 2));
    }
  }

  // Does something to a corner, and to the pipe as it should be on record. Tells what; empty: there was nothing to do.
  std::string CorrectCorner(Corners& pipe, bool isNewestChosen) {
    const int corners = static_cast<int>(pipe.size());
    const auto edit = Chance.OneOf<Edit>({Edit::Add, Edit::Add, Edit::Move, Edit::Delete});
    const auto index = static_cast<std::size_t>(Any(edit == Edit::Add ? corners + 1 : corners));
    const auto at = pipe.begin() + static_cast<std::ptrdiff_t>(index);
    if (edit == Edit::Add) {
      const bool isEnd = index == 0 || at == pipe.end();
      const Vector2 place = isEnd ? (index == 0 ? pipe.front() : pipe.back()) + AnyWay(5, 8)
                                  : glm::mix(*(at - 1), *at, static_cast<float>(Chance.Between(0, 1))) + AnyWay(0, 3);
      if (!IsInReach(place) || !IsFarFromOthers(pipe, pipe.size(), place)) return "";
      if (glm::distance(place, Feet()) > 2 && Any(3) == 0) PlayWithPointer();
      WalkTo(place);
      if (!BelongsThere(pipe, index, KnownPlace())) return "";
      Press(edit);
      pipe.insert(at, KnownPlace());
      return Format("added {0}", index);
    }
    const bool isTappedFirst = (isNewestChosen && edit == Edit::Move) || Chance.Toss();
    const Vector2 place = *at + (edit == Edit::Move ? AnyWay(0.5, 4) : AnyWay(0, 1));
    if (!IsInReach(*at) || !IsFarFromOthers(pipe, index, place) || (edit == Edit::Delete && corners < 3)) return "";
    EditCorner(edit, index, place, isTappedFirst);
    if (edit == Edit::Move)
      *at = KnownPlace();
    else
      pipe.erase(at);
    return Format("{0} {1}, {2}", edit == Edit::Move ? "moved" : "deleted", index,
                  isTappedFirst ? "tapped" : "not tapped");
  }

  void ExpectCorners(const PlacemarkBaseDataViewModel& pipe, const Corners& meant, const std::string& story) {
    constexpr float SAME_PLACE = 0.1f;  // metres
    const Corners recorded = CornersOnRecord(pipe);
    ASSERT_EQ(recorded.size(), meant.size()) << story;
    for (std::size_t i = 0; i < meant.size(); ++i)
      EXPECT_LT(glm::distance(recorded[i], meant[i]), SAME_PLACE) << story << ": corner " << i;
  }

  void CorrectPipe() {
    const PlacemarkRefPtr standing = AnyPipeInReach();
    if (!standing) return;
    const PlacemarkPtr pipe = standing->PlacemarkViewModel;
    const Vector2 van = Feet();
    OpenCard(standing);
    OpenForm();
    Corners meant = CornersOnRecord(*pipe);
    std::string story = pipe->Title, last;
    for (int edits = 1 + Any(3); edits > 0 && !HasFailure();) {
      const std::string edit = CorrectCorner(meant, last.starts_with("added"));
      if (edit.empty()) continue;
      last = edit;
      story += "; " + edit;
      --edits;
    }
    Insist(
        "/position", [] { PressDone(*Card()->Placement); },
        [] { return Card() && Card()->Placement->Object().IsActive(); }, [] { return !Card(); }, [] { return false; });
    ASSERT_FALSE(Card()) << story;
    ExpectCorners(*pipe, meant, story);
    WalkTo(van);  // all that he has made lies round it
  }

  // ---- new pipes ----

  static bool GoesOnTo(const Corners& pipe, const Vector2& place) {
    return pipe.size() < 2 || BelongsThere(pipe, pipe.size(), place);
  }
  static bool CanGoOnTo(const Corners& pipe, const Vector2& place) {
    return IsFarFromOthers(pipe, pipe.size(), place) && GoesOnTo(pipe, place);
  }
  // From where he stands, a few steps away.
  void AimAt(const Vector2& place) {
    TruePose pose = Phone->Walk->Now();
    const Vector2 way = place - Feet();
    pose.HeadingDegrees = glm::degrees(std::atan2(way.x, way.y));
    pose.PitchDegrees = glm::degrees(std::atan2(pose.Position.y, glm::length(way)));
    Phone->Walk->Place(pose);
    Pass(2);
  }
  // Too early, which he sees on the way: he takes it back, moves it or deletes it.
  void PlaceTwice(std::size_t corner, const Vector2& wrong, const Vector2& place) {
    WalkTo(wrong);
    Press(Edit::Add);
    const int mending = Any(3);
    if (mending == 2) return EditCorner(Edit::Move, corner, place, false);
    mending == 0 ? Form().UndoRedo->UndoButton->Click() : void(Press(Edit::Delete));
    WalkTo(place);
    EXPECT_TRUE(Press(Edit::Add)) << mending;
  }
  // The next corner of a new pipe. Where it has to be on record.
  Vector2 PlaceCorner(const Corners& pipe, const Vector2& place, std::string& story) {
    const int way = Any(6);
    if (way == 0 && !pipe.empty()) {  // it lies under a hedge
      WalkTo(place - glm::normalize(place - Feet()) * 3.0f);
      Form().AimButton->OnClickButtons();
      AimAt(place);
      Press(Edit::Add);
      story += "; aimed at one";
      const Vector3 pointer = FindComponent<TemplatePointer>()->Position();
      Form().AimButton->OnClickButtons();
      const GeoCoordinate there = DataCollectionUtils::GetCoordinates(pointer);
      const Vector2 aimed = KnownPlace() + place - Feet();  // the scene may stand a little aside
      EXPECT_LT(glm::distance(OnStreet(there.Latitude, there.Longitude), aimed), 0.5f) << story;
      return OnStreet(there.Latitude, there.Longitude);
    }
    const Vector2 before = glm::mix(Feet(), place, static_cast<float>(Chance.Between(0.6, 0.8)));
    if (way == 1 && GoesOnTo(pipe, before)) {
      PlaceTwice(pipe.size(), before, place);
      story += "; one twice";
    } else {
      WalkTo(place);
      Press(Edit::Add);
      story += "; one";
    }
    return KnownPlace();
  }
  void LayPipe() {
    const Vector2 van = Feet();
    OpenTemplate("Service pipe");
    Corners meant;
    std::string story = "a new pipe";
    const std::size_t corners = 2 + static_cast<std::size_t>(Any(4));
    for (int tries = 0; tries < 200 && meant.size() < corners && !HasFailure(); ++tries) {
      const Vector2 place = (meant.empty() ? van : meant.back()) + AnyWay(4, 8);
      if (!CanGoOnTo(meant, place)) continue;
      meant.push_back(PlaceCorner(meant, place, story));
      if (meant.size() < 3 || Any(3) > 0) continue;
      const auto wrong = static_cast<std::size_t>(Any(static_cast<int>(meant.size())));
      const Vector2 right = meant[wrong] + AnyWay(0.5, 2);
      if (!IsFarFromOthers(meant, wrong, right)) continue;
      EditCorner(Edit::Move, wrong, right, Chance.Toss());
      meant[wrong] = KnownPlace();
      story += Format("; moved {0}", static_cast<int>(wrong));
    }
    SendObject();
    for (const PlacemarkRefPtr& one : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (one->PlacemarkViewModel->Id == _objects.back().Id) {
        ExpectCorners(*one->PlacemarkViewModel, meant, story);
        break;
      }
    WalkTo(van);
  }

  // ---- tags and notes ----

  void PutTag() {
    Main->TriggerEvent(Event::TagCreationRequested);
    const auto tag = [] { return FindComponent<TagCreationController>(); };
    ASSERT_TRUE(Await([&] { return tag() != nullptr; }));
    Pass(1);
    tag()->PositionTranslationScreen->NextButton->Click();
    const auto isOpen = [&] { return tag() && tag()->CurrentState() == TagCreationState::ContentEditing; };
    ASSERT_TRUE(Await(isOpen));
    const std::string text = NewName();
    tag()->Content->TextNoteInputField->SetText(text);
    Insist(
        "/teams/north/tags", [&] { tag()->Content->SubmitButton->Click(); }, isOpen, [&] { return !tag(); },
        [&] {
          const auto standing = FindComponents<TagPreviewController>();
          return std::ranges::any_of(standing,
                                     [&](auto* one) { return one->TagModel && one->TagModel->Comment == text; });
        });
    _sent.emplace_back(text, "/teams/north/tags");
    if (!tag()) return;
    Main->TriggerEvent(Event::CloseTagCreationRequested);
    ASSERT_TRUE(Await([&] { return !tag(); }));
  }

  void WriteNote() {
    Raise(Event::ReportRequested, State::Reporting);
    const auto note = [] { return FindComponent<ReportCreationController>(); };
    const auto isIn = [&](ReportState state) { return [=] { return note() && note()->State() == state; }; };
    const auto isAtCamera = [&] { return note() && note()->CapturingScreen->IsActive(); };
    ASSERT_TRUE(Await(isAtCamera));
    note()->MakePhotoButtonPressed();
    ASSERT_TRUE(Await(isIn(ReportState::ReportEditing)));
    if (Chance.Toss()) {  // it will do after all
      note()->RetakePhotoRequested();
      ASSERT_TRUE(Await(isAtCamera));
      note()->CancelButtonPressed();
      ASSERT_TRUE(Await(isIn(ReportState::ReportEditing)));
    }
    const std::string text = NewName();
    note()->CommentScreen->TextNoteInputField->SetText(text);
    if (Any(4) == 0) {  // a call
      Engine::Current().NotifyPause(true);
      Pass(60);
      Engine::Current().NotifyPause(false);
    }
    Insist(
        "/api/reports", [&] { note()->SubmitButtonPressed(); }, isIn(ReportState::ReportEditing),
        [&] { return Main->CurrentState() == State::Scene; },
        [&] { return Stored("/api/reports", text) > 0; });  // he calls the office
    _sent.emplace_back(text, "/api/reports");
    if (Main->CurrentState() == State::Reporting) Raise(Event::ExitReport, State::Scene);
  }

  // ---- films ----

  static IRealityCapturesUploadHistory& Uploads() { return *SingletonOf<RealityCaptureScreens>().Uploads(); }

  void Film() {
    Raise(Event::RealityCaptureRequested, State::RealityCapture);
    const auto menu = [] { return FindComponent<RealityCaptureMenuController>(); };
    const auto isIn = [&](RealityCaptureState state) { return [=] { return menu() && menu()->State() == state; }; };
    ASSERT_TRUE(Await(isIn(RealityCaptureState::StartScreen)));
    Pass(0.5);
    _recorder->Content = NewName();
    _recorder->IsCutOff = false;
    menu()->StartVideoRecord();
    ASSERT_TRUE(Await(isIn(RealityCaptureState::RecordVideo)));
    Pass(0.5);
    const int end = Any(5);
    if (end < 2) {  // a call, and the phone needs the memory
      _recorder->IsCutOff = end == 0;
      Engine::Current().NotifyPause(true);
      if (end == 1) _films.push_back(_recorder->Content);
      ClearShownToasts();
      Begin();
      Pass(3);
      EXPECT_EQ(WasToastShown("RealityCapture/recording_lost"), end == 0);
      return;
    }
    _films.push_back(_recorder->Content);
    const std::filesystem::path full = Folder.Path / "videos_history.json.new";
    if (end == 2) {
      std::filesystem::create_directory(full);
      ReplaceFile(full / "x", "x");
    }
    menu()->StopVideoRecord();
    Pass(Any(20));
    if (end == 2) {  // he makes room
      std::filesystem::remove_all(full);
      Pass(6);
    }
    if (Chance.Toss()) return Begin();
    menu()->CloseMenu();
    ASSERT_TRUE(Await([&] { return Main->CurrentState() == State::Scene; }));
  }

  static void SendAll() {
    for (const CapturePtr& capture : Uploads().GetHistory())
      if (!capture->MayBeStored && capture->UploadingState != UploadingState::Queued)
        Uploads().StartVideoUploading(capture);
  }
  void SendFilms() {
    InjectRandomFault(Chance.Toss() ? "/api/media/Quorv" : "reality-captures");
    SendAll();
    Pass(Chance.Between(0, 3));
    const int meanwhile = Any(4);
    if (meanwhile == 0) return Begin();
    if (meanwhile == 1) {
      Phone->Links->LinkReceived.Invoke(Link("demo"));
      Pass(10);
      ASSERT_TRUE(Await([&] { return Main->CurrentState() == State::Scene && !IsClear(); }));
    }
    Pass(Any(60));
  }

  // What he has just sent arrives by itself, whoever takes the phone over meanwhile.
  void HandOver() {
    RestoreServices();
    SendAll();
    Pass(Chance.Between(0, 1));
    const auto isIn = [&](const char* team) {
      return [this, team] {
        return ExecutionContext::Instance().ActiveCompany()->TeamSlug == team && Main->Allows(Activity::Leaving);
      };
    };
    if (Chance.Toss()) Raise(Event::SignOutRequested, State::Authentication);
    Phone->Links->LinkReceived.Invoke(Link("field"));
    ASSERT_TRUE(Await(isIn("field")));
    Pass(Any(20));
    Phone->Links->LinkReceived.Invoke(Link("demo"));
    ASSERT_TRUE(Await(isIn("north")));
    EXPECT_TRUE(Await([] {
      return std::ranges::all_of(Uploads().GetHistory(), [](const CapturePtr& one) { return one->MayBeStored; });
    }));
    Begin();
  }

  bool IsRegistered(const std::string& fileName) const { return Stored("reality-captures", fileName) > 0; }

  // What may be stored he asks the office about.
  void SendWhatIsLeft() {
    for (int i = 0; i < 5 && Uploads().RealityCapturesCount() > 0; ++i) {
      for (const CapturePtr& capture : Uploads().GetHistory()) {
        if (capture->UploadingState == UploadingState::Queued || capture->UploadingState == UploadingState::InProgress)
          continue;
        const bool isThere = capture->MayBeStored && IsRegistered(capture->FileName());
        isThere ? Uploads().RemoveVideoFromHistory(capture) : Uploads().StartVideoUploading(capture);
      }
      Await([] { return Uploads().RealityCapturesCount() == 0; }, 60);
    }
    EXPECT_EQ(Uploads().RealityCapturesCount(), 0);
  }

  std::string Download(const std::string& url) {
    const auto call = SendHttp({.Url = url});
    EXPECT_TRUE(Await([&] { return call->IsDone(); }));
    return call->Response().Body;
  }
  void CheckFilms() {
    std::vector<std::string> arrived;
    for (const DemoServer::Request& request : Server.Requests() | std::views::drop(_requestsBefore)) {
      if (request.Target.find("reality-captures") == std::string::npos || request.Status != 200) continue;
      const JsonDocument body(request.Body);
      const std::string film = Download(PercentDecode(std::string(body.Root().Required("FileUrl").AsText())));
      arrived.push_back(film);
    }
    std::ranges::sort(arrived);
    std::ranges::sort(_films);
    EXPECT_EQ(arrived, _films);
  }

  const std::shared_ptr<Recorder> _recorder = std::make_shared<Recorder>();
  std::string _name;
  int _number = 0, _recordsBefore = 0;
  std::size_t _requestsBefore = 0;
  std::vector<Object> _objects;
  std::vector<std::pair<std::string, std::string>> _sent;  // the texts of tags and notes, and where they went
  std::vector<std::string> _films;
};

TEST_F(CaptureDayTest, TheOrganisationHasWhatTheUserWasToldItHas) {
  LiveDays([this](std::uint64_t seed) { Live(seed); });
}

}  // namespace
}  // namespace plom
