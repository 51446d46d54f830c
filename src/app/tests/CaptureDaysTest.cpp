// Days of capture in the whole application. Gateways give up after storing, services are silent or refuse, calls come,
// the phone ends the application, its disk is full, links are tapped and others use the phone meanwhile. The user
// believes what he is told. In the end the organisation has all of it as he knows it, and nothing twice.
#include <ranges>

#include "CaptureRig.h"
#include "DataCollectionMenuController.h"
#include "Files.h"
#include "MainThread.h"
#include "Media.h"
#include "MobileInfocardController.h"
#include "Phone.h"
#include "PlacemarkSelector.h"
#include "RealityCaptureMenuController.h"
#include "Recordings.h"
#include "ReportCreationController.h"
#include "TagCreationController.h"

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
    Calm();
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
      tries < 6 ? Brew(path) : Calm();  // no trouble lasts for ever
      ForgetWhatWasTold();
      send();
      Rig->RunFrames(2, FRAME);
      ASSERT_TRUE(Await([&] { return isGone() || isOpen(); })) << path;
      Pass(1);  // to read what he is told
      if (isGone()) return;
      if (!IsInDoubt()) continue;
      if (Chance.Toss()) Pass(Any(20));
      if (isGone() || Await([&] { return isGone() || isFound(); }, 70)) return;
    }
  }

  void SomethingIsMade() {
    switch (Any(8)) {
      case 0:
      case 1: return PutObject();
      case 2: return CorrectObject();
      case 3: return PutTag();
      case 4: return WriteNote();
      case 5: return Film();
      case 6: return HandOver();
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

  void PutObject() {
    Raise(Event::DataCollectionRequested, State::DataCollection);
    const auto menu = [] { return FindComponent<DataCollectionMenuController>(); };
    ASSERT_TRUE(Await([&] { return menu() != nullptr; }));
    Pass(1);
    for (const TemplatePtr& entry : Templates())
      if (entry->FeatureLayerName == "Hydrant") menu()->Selection->TemplateSelected.Invoke(entry, nullptr);
    Pass(0.5);
    const std::set<std::string> before = ObjectsInScene();
    Object object;
    const auto send = [&] {
      if (object.Names.empty() || Chance.Toss()) object.Names.push_back(NewName());
      Write(*menu()->Placement, object.Names.back());
      menu()->Placement->DoneButton->Click();
    };
    Insist(
        "/placemarks?", send, [&] { return menu() && menu()->Placement->Object().IsActive(); },
        [&] { return Main->CurrentState() == State::Scene; }, [&] { return ObjectsInScene().size() > before.size(); });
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

  void CorrectObject() {
    const auto known = std::ranges::find_if(
        _objects, [](const Object& one) { return !one.Id.empty() && ObjectsInScene().contains(one.Id); });
    if (known == _objects.end()) return;
    const auto card = [] { return FindComponent<MobileInfocardController>(); };
    for (const PlacemarkRefPtr& one : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (one->PlacemarkViewModel->Id == known->Id) SingletonOf<IPlacemarkSelector>().SelectPlacemark(one);
    ASSERT_TRUE(Await([&] { return card() != nullptr; }));
    Pass(2);
    const auto edit = [&] {
      const auto isOpen = [&] { return card()->CurrentState() == MobileInfocardController::State::Adjustment; };
      for (int tries = 0; tries < 4 && !isOpen(); ++tries) {  // a busy machine is slow to answer
        card()->Preview->EditButton->Click();
        Await(isOpen, 70);
      }
      ASSERT_TRUE(isOpen());
    };
    if (Any(4) == 0) return DeleteObject(*known);
    edit();
    bool isFirst = true;
    const auto send = [&] {
      if (!std::exchange(isFirst, false) && Chance.Toss()) {  // he looks at the card, and goes on
        card()->CancelButton->Click();
        Pass(Any(5));
        if (!card()) return;
        edit();
      }
      known->Names.push_back(NewName());
      Write(*card()->Placement, known->Names.back());
      card()->Placement->DoneButton->Click();
    };
    Insist(
        "/attributes?", send, [&] { return card() && card()->Placement->Object().IsActive(); }, [&] { return !card(); },
        [] { return false; });
    known->IsNewestKnown = !card();
    if (card()) SingletonOf<IPlacemarkSelector>().DeselectPlacemark();
    Pass(1);
  }

  void DeleteObject(Object& object) {
    const auto card = [] { return FindComponent<MobileInfocardController>(); };
    Insist(
        "/deletions", [&] { card()->DeletePlacemark(); },
        [&] { return card() && card()->Preview->Object().IsActive(); }, [&] { return !card(); }, [] { return false; });
    ASSERT_FALSE(card());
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
    Insist(
        "/api/reports", [&] { note()->SubmitButtonPressed(); }, isIn(ReportState::ReportEditing),
        [&] { return Main->CurrentState() == State::Scene; },
        [&] { return Stored("/api/reports", text) > 0; });  // he calls the office
    _sent.emplace_back(text, "/api/reports");
    if (Main->CurrentState() == State::Reporting) Raise(Event::ExitReport, State::Scene);
  }

  // ---- films ----

  static IRealityCapturesUploadHistory& Uploads() { return *SingletonOf<Recordings>().Uploads(); }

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
      return Begin();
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
    Brew(Chance.Toss() ? "/api/media/Quorv" : "reality-captures");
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
    Calm();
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
