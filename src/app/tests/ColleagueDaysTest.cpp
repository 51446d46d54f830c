// Days on which a colleague writes, moves, deletes and resolves the things that the user works on, also while a form is
// open or a change under way, and answers are lost. In the end the organisation has what each of them was told, and the
// phone shows what is on record.
#include "CaptureRig.h"
#include "GpsUtils.h"
#include "MobileInfocardController.h"
#include "PlacemarkSelector.h"
#include "TagEditingController.h"
#include "TagMenuController.h"
#include "Templates.h"

namespace plom {
namespace {

constexpr const char* OBJECTS = "/companies/acme/teams/north/sources/water/layer/";
constexpr const char* TAGS = "/api/companies/acme/teams/north/tags";

// By name, what is on record of a thing; none when it is not there. ANY is what the test cannot know.
using Record = std::optional<std::map<std::string, std::string>>;
constexpr const char *PLACE = "place", *ANY = "?";

class ColleagueDayTest : public CaptureRig {
 protected:
  void Live(std::uint64_t seed) {
    Chance = Dice(seed);
    _name = Format("day {0}", static_cast<int>(seed));
    for (const Thing& thing : _things) Remove(thing);
    _things.clear();
    Rig.reset();
    std::filesystem::remove_all(Folder.Path);
    std::filesystem::create_directory(Folder.Path);
    for (int i = 0; i < 4; ++i) PutObject();
    for (int i = 0; i < 4; ++i) PutTag();
    Restart(Link("demo"));
    for (int i = 0; i < 12 && !HasFailure(); ++i) {
      RestoreServices();
      _underWay = nullptr;
      _isColleagueAtWork = true;
      Thing& thing = AnyThing();
      SCOPED_TRACE(Format("step {0}, {1}", i, thing.Id));
      thing.IsTag ? WorkOnTag(thing) : WorkOnObject(thing);
      if (!HasFailure()) Pass(Any(20));
    }
    if (HasFailure()) return;
    _isColleagueAtWork = false;
    RestoreServices();
    Pass(120);
    for (const Thing& thing : _things) {
      SCOPED_TRACE("two minutes later");
      CheckRecord(thing);
      if (thing.IsTouchedLast) CheckPhone(thing);
    }
    WalkTo(-50);
    WalkTo(45);
    Pass(30);
    for (const Thing& thing : _things) CheckPhone(thing);
  }

 private:
  struct Claim {
    std::string Value;
    bool IsCertain;  // somebody was told that it is on record
  };
  struct Thing {
    std::string Id;
    bool IsTag = false;
    std::map<std::string, std::vector<Claim>> Claims;  // the newest at the end
    std::vector<Claim> Existence{{"", true}};          // ANY: gone
    bool IsTouchedLast = false;                        // by the user, not by the colleague
    std::string Story;                                 // for whoever reads a failure
  };

  void Tell(Thing& thing, const std::string& event) { thing.Story += Format("\n{0:F1} s: {1}", Now(), event); }
  std::string NewText() { return Format("{0} no. {1}", _name, ++_number); }
  Thing& AnyThing() { return _things[static_cast<std::size_t>(Any(static_cast<int>(_things.size())))]; }

  // ---- the organisation, as it sees itself ----

  std::string PathOf(const Thing& thing) const {
    return thing.IsTag ? Format("{0}/{1}", TAGS, thing.Id) : Format("{0}{1}/placemarks/{2}", OBJECTS, _layer, thing.Id);
  }
  std::optional<TagViewModel> TagOf(const Thing& thing) {
    const std::string near =
        Format("{0}/inradius?latitude={1}&longitude={2}&radiusInMeters=1000", TAGS, _site.Latitude, _site.Longitude);
    for (const TagViewModel& tag : FromJson<std::vector<TagViewModel>>(Server.Ask("GET", near).Body))
      if (tag.Id.Text() == thing.Id) return tag;
    return {};
  }
  static std::string At(double latitude, double longitude) { return Format("{0:F7} {1:F7}", latitude, longitude); }
  static std::map<std::string, std::string> Told(const TagViewModel& tag) {
    return {{"Comment", tag.Comment},
            {"Type", ToText(tag.Type)},
            {PLACE, At(tag.GeoLocation.Latitude, tag.GeoLocation.Longitude)}};
  }
  static std::map<std::string, std::string> Told(const PlacemarkFullDataViewModel& object) {
    std::map<std::string, std::string> told{{PLACE, At(object.Latitude, object.Longitude)}};
    for (const char* name : {"Serial", "Owner"}) told[name] = FindIn(object.DynamicProperties, name)->value_or("");
    return told;
  }
  Record Recorded(const Thing& thing) {
    if (thing.IsTag) {
      const auto tag = TagOf(thing);
      return tag ? Record(Told(*tag)) : Record();
    }
    const auto answer = Server.Ask("GET", "/api/companies/acme/teams/north/datasources/water/placemarks/" + thing.Id);
    return answer.Status == 200 ? Record(Told(FromJson<PlacemarkFullDataViewModel>(answer.Body))) : Record();
  }

  // ---- the colleague ----

  void BeforeEachFrame() override {
    if (_isColleagueAtWork && Any(80) == 0) ColleagueActs(AnyThing());
  }

  // Where the user's walk ends.
  GeoCoordinate AnyPlace() {
    constexpr double METRES_A_DEGREE = 111320;
    const double north = Chance.Between(0, 15), east = Chance.Between(35, 55);
    return {_site.Latitude + north / METRES_A_DEGREE,
            _site.Longitude + east / METRES_A_DEGREE / std::cos(glm::radians(_site.Latitude)), 0};
  }
  CompanyViewModel Company() {
    return FromJson<CompanyViewModel>(Server.Ask("GET", "/api/companies/acme?teamSlug=north").Body);
  }
  void PutObject() {
    if (_layer.empty())
      for (const auto& entry : FromJson<std::vector<PlacemarkCreationTemplateViewModel>>(
               Server.Ask("GET", "/companies/acme/teams/north/placemarktemplates").Body))
        if (entry.FeatureLayerName == "Hydrant") _layer = entry.FeatureLayerConfigurationId.Text();
    const GeoCoordinate place = AnyPlace();
    const NewPlacemarkCreateViewModel request{
        std::make_shared<PointDto>(NewPosition{place.Latitude, place.Longitude, 46}), {{"Serial", NewText()}}};
    const auto answer = Server.Ask("POST", Format("{0}{1}/placemarks", OBJECTS, _layer), ToJson(request));
    _things.push_back({.Id = FromJson<ValueViewModel<std::string>>(answer.Body).Data});
    Begin(_things.back());
  }
  void PutTag() {
    TagCreateViewModel request;
    request.GeoLocation = AnyPlace();
    request.Comment = NewText();
    const auto tag = FromJson<TagViewModel>(Server.Ask("POST", TAGS, ToJson(request)).Body);
    _things.push_back({.Id = tag.Id.Text(), .IsTag = true});
    Begin(_things.back());
  }
  void Begin(Thing& thing) {
    const Record record = Recorded(thing);
    for (const auto& [name, value] : *record) thing.Claims[name] = {{value, true}};
  }
  void Remove(const Thing& thing) {
    thing.IsTag ? Server.Ask("DELETE", PathOf(thing)) : Server.Ask("POST", PathOf(thing) + "/deletions", "{}");
  }

  void ColleagueActs(Thing& thing) {
    const Record before = Recorded(thing);
    if (!before) return;
    const bool isCertain = _underWay != &thing;  // else nobody knows which of both is the last
    thing.IsTouchedLast = false;
    const int act = Any(8);
    if (act == 0) {
      Remove(thing);
      Tell(thing, "the colleague removes it");
      return thing.Existence.push_back({ANY, isCertain});
    }
    const GeoCoordinate place = AnyPlace();
    std::string path = PathOf(thing), change;
    if (thing.IsTag) {
      const TagViewModel tag = *TagOf(thing);
      TagCreateViewModel now;
      now.GeoLocation = act < 3 ? place : tag.GeoLocation.ToGeoCoordinate();
      now.Type = act == 3 ? Chance.OneOf<TagType>({TagType::Warning, TagType::Critical}) : tag.Type;
      now.Comment = act > 3 ? NewText() : tag.Comment;
      Server.Ask("PUT", path, ToJson(now));
    } else if (act < 3) {
      const EditPositionViewModel now{std::make_shared<PointDto>(NewPosition{place.Latitude, place.Longitude, 46})};
      Server.Ask("POST", path + "/position", ToJson(now));
    } else {
      const EditAttributeViewModel now{{{act < 6 ? "Owner" : "Serial", NewText()}}};
      Server.Ask("POST", path + "/attributes", ToJson(now));
    }
    const Record after = Recorded(thing);
    for (const auto& [name, value] : *after)
      if (value != before->at(name)) {
        thing.Claims[name].push_back({value, isCertain});
        Tell(thing, Format("the colleague says {0} {1}{2}", name, value, isCertain ? "" : ", in between"));
      }
  }

  // ---- the user ----

  void WalkTo(float east) {
    constexpr float STEP = 0.3f;  // metres a frame
    TruePose pose = Phone->Walk->Now();
    pose.HeadingDegrees = east < pose.Position.x ? -90 : 90;
    while (std::abs(pose.Position.x - east) > STEP) {
      pose.Position.x += east < pose.Position.x ? -STEP : STEP;
      Phone->Walk->Place(pose);
      Rig->RunFrames(1, FRAME);
    }
  }
  void Says(Thing& thing, const char* name, const std::string& value, bool isCertain) {
    std::vector<Claim>& claims = thing.Claims[name];
    claims.push_back({value, isCertain && claims.back().IsCertain});  // else the colleague spoke in between
  }
  // Sends until the form is gone, or he has had enough. Tells whether it has gone as it should.
  bool Insists(Thing& thing, const std::string& path, const std::function<void()>& send,
               const std::function<bool()>& isOpen, const std::function<bool()>& isGone) {
    bool isStored = false;
    for (int tries = 0; tries < 3 && !isStored && !HasFailure(); ++tries) {
      InjectRandomFault(path);
      ClearShownToasts();
      _underWay = &thing;
      Tell(thing, "the user sends to " + path);
      thing.IsTouchedLast = true;
      send();
      Rig->RunFrames(2, FRAME);
      EXPECT_TRUE(Await([&] { return isGone() || isOpen(); })) << path;
      Pass(1);
      isStored = isGone() && !WasToastShown("SystemMessages/gone_from_record");
      Tell(thing, isStored ? "stored" : isGone() ? "gone" : IsOutcomeUnknown() ? "in doubt" : "refused");
      if (isGone()) break;
    }
    if (isStored) _underWay = nullptr;
    return isStored;
  }

  void Drag(const Vector2& way) {
    const Vector2 from(200, 500);
    const std::pair<TouchPhase, Vector2> touches[] = {
        {TouchPhase::Began, from},       {TouchPhase::Ended, from},
        {TouchPhase::Began, from},       {TouchPhase::Moved, from + way / 2.0f},
        {TouchPhase::Moved, from + way}, {TouchPhase::Ended, from + way}};
    for (const auto& [phase, place] : touches) {
      Phone->Touches->Put(0, phase, place);
      Rig->RunFrames(1, FRAME);
    }
  }

  PlacemarkRefPtr Standing(const Thing& thing) const {
    for (const PlacemarkRefPtr& one : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (one->PlacemarkViewModel->Id == thing.Id) return one;
    return nullptr;
  }
  TagPreviewController* Marker(const Thing& thing) const {
    for (TagPreviewController* marker : FindComponents<TagPreviewController>())
      if (marker->TagModel && marker->TagModel->Id.Text() == thing.Id) return marker;
    return nullptr;
  }

  void WorkOnObject(Thing& thing) {
    const PlacemarkRefPtr standing = Standing(thing);
    if (!standing) return;
    using Card = MobileInfocardController;
    const auto card = [] { return FindComponent<Card>(); };
    const auto isAdjusting = [&] { return card() && card()->CurrentState() == Card::State::Adjustment; };
    SingletonOf<IPlacemarkSelector>().SelectPlacemark(standing);
    Await([&] { return card() != nullptr; }, 10);
    Pass(1 + Any(5));
    if (!card()) return;
    if (Any(5) == 0) {
      const bool isDeleted = Insists(
          thing, "/deletions",
          [&] {
            if (card()) card()->DeletePlacemark();
          },
          [&] { return card() && card()->Preview->Object().IsActive(); }, [&] { return !card(); });
      thing.Existence.push_back({ANY, isDeleted});
    } else {
      card()->Preview->EditButton->Click();
      Await([&] { return !card() || isAdjusting(); }, 70);
      if (isAdjusting()) {
        const bool isMoved = Any(3) == 0;
        const std::string text = NewText();
        const auto& attributes = *card()->Placement->Attributes->FieldsContainer;
        isMoved ? Drag({0, 200}) : attributes.FindChild("Serial")->GetInChildren<InputField>(true)->SetText(text);
        Pass(Any(10));
        const bool isStored = Insists(
            thing, isMoved ? "/position" : "/attributes?",
            [&] {
              if (card()) PressDone(*card()->Placement);
            },
            [&] { return card() && card()->Placement->Object().IsActive(); }, [&] { return !card(); });
        isMoved ? Says(thing, PLACE, ANY, isStored) : Says(thing, "Serial", text, isStored);
      }
    }
    if (isAdjusting()) PressAndConfirm(*card()->CancelButton, *card()->Placement);
    Pass(1);
    if (card()) card()->CloseInfocardRequested.Invoke();
    EXPECT_TRUE(Await([&] { return !card(); })) << thing.Story;
  }

  void WorkOnTag(Thing& thing) {
    TagPreviewController* marker = Marker(thing);
    if (!marker) return;
    const auto menu = [] { return FindComponent<TagMenuController>(); };
    const auto form = [] { return FindComponent<TagEditingController>(); };
    SingletonOf<SceneManager>().OnTagSelected.Invoke(marker->TagModel);
    ASSERT_TRUE(Await([&] { return menu() != nullptr; }, 10));
    Pass(1 + Any(5));
    const int act = Any(5);
    if (act == 0) return Resolve(thing);
    const bool isMoved = act == 1;
    if (menu()) Main->TriggerEvent(isMoved ? Event::TagPlacementRequested : Event::TagUpdateRequested);
    const auto state = isMoved ? TagCreationState::PositionTranslation : TagCreationState::ContentEditing;
    const auto isOpen = [&] { return form() && form()->CurrentState() == state; };
    if (!Await(isOpen, 10)) return Main->TriggerEvent(Event::CloseTagPreviewRequested);
    Pass(1);
    const std::string text = NewText();
    const bool isWritten = !isMoved && Chance.Toss();
    if (isWritten) form()->Content->TextNoteInputField->SetText(text);
    TagType type{};
    if (!isMoved && !isWritten)
      for (const TagToggle& one : form()->Toggles)
        if (!one.Toggle->IsOn()) type = one.TagType;
    for (const TagToggle& one : form()->Toggles)
      if (!isMoved && !isWritten && one.TagType == type) one.Toggle->SetOn(true);
    Pass(Any(10));
    const bool isStored = Insists(
        thing, TAGS,
        [&] {
          if (!form()) return;
          (isMoved ? form()->PositionTranslationScreen->NextButton : form()->Content->SubmitButton)->Click();
        },
        isOpen, [&] { return !form(); });
    if (isMoved)
      Says(thing, PLACE, ANY, isStored);
    else
      Says(thing, isWritten ? "Comment" : "Type", isWritten ? text : ToText(type), isStored);
    if (form()) Main->TriggerEvent(Event::CloseTagCreationRequested);
    EXPECT_TRUE(Await([&] { return !form() && Main->CurrentState() == State::Scene; }));
  }

  void Resolve(Thing& thing) {
    InjectRandomFault(TAGS);
    ClearShownToasts();
    _underWay = &thing;
    Tell(thing, "the user resolves it");
    thing.IsTouchedLast = true;
    SingletonOf<SceneManager>().RemoveTag(*Guid::Parse(thing.Id));
    Main->TriggerEvent(Event::CloseTagPreviewRequested);
    const char *stored = "SystemMessages/tag_resolved_message", *refused = "SystemMessages/tag_deletion_failed";
    EXPECT_TRUE(Await([&] { return WasToastShown(stored) || WasToastShown(refused) || IsOutcomeUnknown(); }));
    Tell(thing, WasToastShown(stored) ? "resolved" : WasToastShown(refused) ? "refused" : "in doubt");
    thing.Existence.push_back({ANY, WasToastShown(stored)});
  }

  // ---- what must hold ----

  static bool Allows(const std::vector<Claim>& claims, const std::string& value) {
    for (auto claim = claims.rbegin(); claim != claims.rend(); ++claim) {
      if (claim->Value == value || claim->Value == ANY) return true;
      if (claim->IsCertain) return false;
    }
    return false;
  }
  void CheckRecord(const Thing& thing) {
    const Record record = Recorded(thing);
    const bool isGoneForSure = thing.Existence.back().IsCertain && thing.Existence.back().Value == ANY;
    if (record) {
      EXPECT_FALSE(isGoneForSure) << thing.Id << " is back on record" << thing.Story;
      for (const auto& [name, value] : *record)
        EXPECT_TRUE(Allows(thing.Claims.at(name), value))
            << thing.Id << " has the old " << name << " " << value << thing.Story;
    } else {
      EXPECT_TRUE(Allows(thing.Existence, ANY)) << thing.Id << " is gone" << thing.Story;
    }
  }
  void CheckPhone(const Thing& thing) {
    const Record record = Recorded(thing);
    Record shown;
    if (thing.IsTag) {
      if (const auto* marker = Marker(thing)) shown = Told(*marker->TagModel);
    } else if (const PlacemarkRefPtr standing = Standing(thing)) {
      const auto reading = AsTask(
          SingletonOf<PlacemarkApiFacade>().GetPlacemark("acme", "north", "water", standing->PlacemarkViewModel->Id));
      RunCoroutine(reading, *Main);
      ASSERT_TRUE(Await([&] { return reading.IsCompleted(); }));
      shown = reading.IsFaulted() ? std::map<std::string, std::string>() : Told(*reading.Result());
      (*shown)[PLACE] = At(standing->PlacemarkViewModel->Latitude, standing->PlacemarkViewModel->Longitude);
    }
    EXPECT_EQ(shown, record) << thing.Id << thing.Story << Format("\n{0:F1} s: looked at", Now());
  }

  const GeoCoordinate _site{Company().DefaultLatitude, Company().DefaultLongitude};
  std::string _name, _layer;
  int _number = 0;
  std::vector<Thing> _things;
  const Thing* _underWay = nullptr;  // what the user has sent of it may still come on record
  bool _isColleagueAtWork = false;
};

TEST_F(ColleagueDayTest, WhatEachWasToldIsOnRecordAndThePhoneShowsIt) {
  LiveDays([this](std::uint64_t seed) { Live(seed); });
}

}  // namespace
}  // namespace plom
